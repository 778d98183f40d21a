/*
 * Runs the PDF tools on a lease in a temporary folder, first as a plain file and then with a small
 * server that answers as the app would. `toolsOn` writes the folder and returns the means to call
 * a tool by name and to read the file back. Comparing those bytes with the original shows whether
 * a call appended a version or, after a refusal or a stop, left the file alone.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  addForm,
  addTotal,
  alteredLease,
  unopened,
  versionsAdded,
} from "@kyr/pagewell-viewer/testing/fixtures.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { LiveHost } from "../app/live-host.ts";
import { OpenDocuments } from "../app/open-documents.ts";
import { PdfAccess } from "../app/pdf-access.ts";
import { confinedFiles, textFromTool } from "../testing/document-tools.ts";
import { serveLiveHost } from "../testing/live-host-server.ts";
import { pdfTools } from "./pdf-tools.ts";

/** The tools of a job whose folder holds lease.pdf. */
async function toolsOn(host?: LiveHost, alter = addForm) {
  const root = temporaryFolder();
  const original = await alteredLease(alter);
  writeFileSync(join(root, "lease.pdf"), original);
  // Lets a test name a file that exists but is no PDF.
  writeFileSync(join(root, "notes.md"), "");
  const pdfs = new PdfAccess(host, new OpenDocuments(host));
  const tools = pdfTools(confinedFiles(root), pdfs, "AI - anna@example.com");
  return {
    original,
    pdfs,
    file: { path: join(root, "lease.pdf"), name: "lease.pdf" },
    // Reads the disk at every call, so a test sees the file as the last tool left it.
    onDisk: () => new Uint8Array(readFileSync(join(root, "lease.pdf"))),
    // The given arguments are spread last, so a test can replace the path, as the refusals of
    // `notes.md` and `../other.pdf` do.
    use: (name: string, args: object) => textFromTool(tools, name, { path: "lease.pdf", ...args }),
  };
}

test("without the app, each call appends one version to the file", async () => {
  const { use, original, onDisk } = await toolsOn();
  const added = await use("annotate_pdf", {
    highlights: [{ page: 2, quote: "the", occurrence: 2, comment: "Which?" }],
    texts: [{ page: 1, text: "Copy", left: 400, top: 30 }],
  });
  // Ids are listed with highlights before texts, so the first belongs to the highlight and the
  // second to the free text.
  const [, highlight, text] = /ids (\w+), (\w+)\. lease\.pdf is saved\.$/.exec(added)!;
  await use("revise_pdf_annotations", { remove: [text] });
  await use("revise_pdf_annotations", { changes: [{ id: highlight, comment: "This one" }] });
  await use("fill_pdf_form", { fields: [{ name: "agree", value: true }] });
  // Four calls change the file: one annotates, one removes, one rewrites a comment and one fills a
  // field. The first adds two annotations and still counts as one version.
  expect(versionsAdded(original, onDisk())).toBe(4);
  expect(await use("inspect_pdf", { page: 2 })).toMatch(
    /^Annotations: 1\n\{"page":2,.*"comment":"This one".*"author":"AI - anna@example.com"\}\nForm fields: 0$/,
  );
  // The checkbox is missing from the list for page 2 above, since fields are filtered by page, and
  // shows up once no page is given.
  expect(await use("inspect_pdf", {})).toContain('"name":"agree","type":"checkbox","value":true');
  expect(await use("inspect_pdf", { find: "Section 3" })).toMatch(
    /^Matches: 1\n\{"page":3,"rects"/,
  );
});

test("the agent learns which totals it has to fill in, as long as it hasn't", async () => {
  const { use } = await toolsOn(undefined, (pdf) => {
    addForm(pdf);
    addTotal(pdf);
  });
  const fill = (name: string) => use("fill_pdf_form", { fields: [{ name, value: "900" }] });
  expect(await use("inspect_pdf", {})).toMatch(/"calculated":true}\n.* fill them in: "total"\.$/);
  // Filling another field leaves the reminder in place; it goes when the call itself sets `total`.
  expect(await fill("surname")).toContain('fill them in: "total"');
  expect(await fill("total")).toBe("Filled in. lease.pdf is saved.");
});

test.each([
  ["annotate_pdf", { highlights: [{ page: 1, quote: "sixty days" }] }, "on page 1 0 times"],
  ["annotate_pdf", { highlights: [{ page: 1, quote: "the" }] }, "name one of these occurrences"],
  ["annotate_pdf", { highlights: [{ page: 9, quote: "the" }] }, "There is no page 9"],
  ["annotate_pdf", { path: "notes.md" }, "notes.md is no PDF."],
  ["annotate_pdf", { path: "../other.pdf" }, "can't be changed"],
  ["revise_pdf_annotations", {}, "either changes or remove"],
])("%s refuses %j", async (name, args, message) => {
  const { use, original, onDisk } = await toolsOn();
  await expect(use(name, args)).rejects.toThrow(message);
  // A refusal must leave the file byte for byte as it was, without even an empty version appended.
  expect(onDisk()).toEqual(original);
});

test("a change in a viewer that cannot be saved says that it must not be repeated", async () => {
  const viewer = unopened(await alteredLease(addForm));
  const record = { sessionId: "viewer:1:lease.pdf", docPath: "" };
  // The record in the snapshot sends the change to an open viewer instead of the file. Requests
  // other than the three named here carry the source of a function, which is built and run against
  // the viewer in this process, so the edit really takes place before `save` fails.
  const server = await serveLiveHost((method, params) => {
    if (method === "pdfSnapshot") return { record };
    if (method === "liveDocument") return record;
    if (method === "save") throw new Error("The file has changed on disk.");
    const { source, arg } = params as { source: string; arg: unknown };
    return new Function(`return ${source}`)()({ instance: viewer }, arg);
  });
  onTestFinished(server.close);
  const { use, file } = await toolsOn(new LiveHost(server.path, "token"));
  // The folder exists only after `toolsOn`, which needs the server's path first. The server
  // returns this same object, so setting the path now changes its later answers.
  record.docPath = file.path;
  await expect(use("fill_pdf_form", { fields: [{ name: "city", value: "Graz" }] })).rejects.toThrow(
    "do not repeat it, but it is not saved: The file has changed on disk.",
  );
  // The edit stays in the viewer although saving failed, which is why the message warns against
  // repeating it.
  expect((await viewer.listFields()).at(-1)?.value).toBe("Graz");
});

test.each<[string, (bytes: number[]) => object | null]>([
  ["a file", () => null],
  ["a file that the app saves", (bytes) => ({ snapshot: { path: "lease.pdf", hash: "", bytes } })],
  ["an open viewer", () => ({ record: { sessionId: "viewer:1:lease.pdf" } })],
])("a change of %s that is stopped before it begins is not made", async (_, held) => {
  const bytes = [...(await alteredLease(addForm))];
  const server = await serveLiveHost(() => held(bytes));
  onTestFinished(server.close);
  const { pdfs, file, original, onDisk } = await toolsOn(new LiveHost(server.path, "token"));
  // The signal never aborts, so the stop can come from `beginChange` alone.
  const stopped = {
    signal: new AbortController().signal,
    beginChange() {
      throw new Error("Stopped.");
    },
  };
  // The search comes first because reading may go ahead before a change begins; the stop has to
  // strike at `setFields`.
  const change = pdfs.change(file, stopped, async (call) => {
    await call("findText", "deposit");
    return call("setFields", { city: "Graz" });
  });
  await expect(change).rejects.toThrow("Stopped.");
  // Scripts that read may reach the app, but a request to save may not, and no request may mention
  // `setFields`.
  expect(server.calls.every(([method]) => /^(pdfSnapshot|evaluate)$/.test(method))).toBe(true);
  expect(JSON.stringify(server.calls)).not.toContain("setFields");
  expect(onDisk()).toEqual(original);
});

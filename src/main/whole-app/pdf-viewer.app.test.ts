/*
 * Follows a PDF through the built app: citations that open it at their words, saves that append
 * versions, changes by the agent, a hidden or hanging viewer and the reasons why a file can't be
 * shown. Most tests start with sitDownWith, which puts one lease.pdf into a fresh folder. They
 * then drive the app with prompts whose lines the scripted model carries out. What counts as saved
 * is read back from the disk, and what counts as shown is read from the viewer's frame.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { enumeratePdfRevisions } from "@kyr/docbundle/pdf-revisions.ts";
import { blockId } from "@kyr/harness-program/documents/block-index.ts";
import type { Fault } from "@kyr/local-services/server/faults.ts";
import {
  addForm,
  alteredLease,
  encryptedLease,
  leasePdf,
  unopened,
  versionsAdded,
} from "@kyr/pagewell-viewer/testing/fixtures.ts";
import { dragAcross } from "@kyr/pagewell-viewer/testing/viewer-browser.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import type { Person } from "../testing/person.ts";
import { sitDownSignedIn } from "../testing/shared-person.ts";

/** A signed-in person whose folder holds lease.pdf, with a model that does what the prompt says. */
async function sitDownWith(original: Uint8Array) {
  const folder = temporaryFolder();
  const file = join(folder, "lease.pdf");
  writeFileSync(file, original);
  const person = await sitDownSignedIn(folder);
  const model = await person.connectScriptedModel();
  // Reads the file anew on each call, so polling sees the latest save.
  const onDisk = () => new Uint8Array(readFileSync(file));
  /** Waits until the file is the untouched original followed by this many versions. */
  const expectVersions = (count: number) =>
    eventually(() => {
      expect(versionsAdded(original, onDisk())).toBe(count);
      // The original counts as a revision itself, so two added versions make three.
      expect(enumeratePdfRevisions(onDisk())).toHaveLength(count + 1);
    });
  return { person, model, onDisk, expectVersions };
}

/**
 * Builds one line of a scripted prompt for lease.pdf: call("read", { from: 9, to: 9 }) gives call
 * read {"path":"lease.pdf","from":9,"to":9}.
 */
function call(tool: string, args: object): string {
  return `call ${tool} ${JSON.stringify({ path: "lease.pdf", ...args })}`;
}

test("a citation opens the PDF at its words, and two saves append two versions", async () => {
  const { person, onDisk, expectVersions } = await sitDownWith(await leasePdf(12));
  const { window } = person.app;
  await person.startJob(`${call("read", { from: 9, to: 9 })}\ncite deposit`);
  await person.citation("lease.pdf · p.9").click();

  const viewer = await pdfViewer(person);
  // Page numbers in the viewer start at 1, while listAnnotations below counts from 0, so page 9 is
  // index 8 there.
  const ninth = viewer.locator('.page[data-page-number="9"]');
  const words = ninth.getByText("The deposit is paid back in full.");
  await eventually(async () => {
    const mark = await ninth.locator('[data-kyr-citation-mark="active"]').boundingBox();
    const [line, view] = [await words.boundingBox(), await viewer.locator("body").boundingBox()];
    // The mark has to cover the line itself, so its position and its size are both compared, with
    // 5 pixels to spare.
    for (const edge of ["x", "y", "width", "height"] as const) {
      expect(Math.abs(mark![edge] - line![edge])).toBeLessThan(5);
    }
    // A mark at the right words is of no use if the viewer didn't scroll there, so its top has to
    // lie within the visible part.
    expect(mark!.y > view!.y && mark!.y < view!.y + view!.height).toBe(true);
  });
  await person.look("pdf-citation");

  await viewer.getByRole("button", { name: "Highlight", exact: true }).click();
  await ninth.locator(".highlightEditing").waitFor();
  await dragAcross(window, words);
  await window.keyboard.press("Control+s");
  await expectVersions(1);
  await dragAcross(window, ninth.getByText("The notice period"));
  // No shortcut is pressed after the second drag, so this version has to be saved without one.
  await expectVersions(2);
  expect(await unopened(onDisk()).listAnnotations(8)).toMatchObject([
    { type: "highlight" },
    { type: "highlight" },
  ]);
  expect(await ninth.locator(".highlightEditor").count()).toBe(2);
  await person.look("pdf-highlights");

  await ninth.locator(".highlightEditor .internal").last().click();
  await viewer.getByRole("button", { name: "Add comment" }).click();
  await viewer.getByRole("textbox", { name: "Comment" }).pressSequentially("How");
  const comments = async () =>
    (await unopened(onDisk()).listAnnotations(8)).map(({ comment }) => comment);
  await expect.poll(comments).toContain("How");
  // Typed after the first part has reached the disk and followed by a reload at once, so these
  // letters are most likely still unsaved when the page goes away.
  await window.keyboard.type(" long");
  // The wait begins before the key is pressed, because the event could otherwise pass unheard.
  const reloaded = window.waitForEvent("framenavigated", (frame) => frame === person.app.page);
  await window.keyboard.press("Control+r");
  await expect.poll(comments).toContain("How long");
  await reloaded;
});

test("the agent changes a PDF before it is open and while it is, one version each", async () => {
  const { person, onDisk, expectVersions } = await sitDownWith(await alteredLease(addForm));
  // The order of the lines is the point: the annotation is made while the document is still
  // closed, and only then is it opened.
  await person.startJob(
    [
      call("annotate_pdf", { highlights: [{ page: 1, quote: "ninety days", comment: "Long" }] }),
      call("open_document", {}),
      "say Opened.",
    ].join("\n"),
  );
  await expectVersions(1);
  const viewer = await pdfViewer(person);
  await viewer.locator(".highlightAnnotation").waitFor({ state: "attached" });
  await person.chat().getByText("Opened.", { exact: true }).waitFor();

  // This change meets an open document, so it has to reach both the file and the field on screen.
  await person.ask(call("fill_pdf_form", { fields: [{ name: "surname", value: "Okafor" }] }));
  await expectVersions(2);
  await expect.poll(() => viewer.locator('[name="surname"]').inputValue()).toBe("Okafor");
  expect(await unopened(onDisk()).listAnnotations()).toMatchObject([
    { comment: "Long", author: "AI - anna@example.com" },
  ]);
  await person.look("pdf-agent");
});

test("a script that loops in an open PDF locks nobody out, and the PDF is shown again", async () => {
  const { person } = await sitDownWith(await leasePdf());
  await person.startJob(`${call("open_document", {})}\nsay Opened.`);
  await person.chat().getByText("Opened.", { exact: true }).waitFor();
  // The viewer's frame sits inside a page of the app's own, whose address identifies the view
  // below.
  const view = (await pdfViewer(person)).parentFrame()!.url();
  // The loop never gives control back, so the script can't be ended from within its page. The
  // limit of one second keeps the test short.
  const loop = call("run_in_document", { script: "() => { for (;;); }", timeoutMs: 1_000 });
  await person.ask(`${loop}\nsay Gave up.`);
  // The rest of the test goes through the connection returned here, which has to be closed
  // separately.
  const app = await person.app.withoutDriver(new URL(view).host, () => {});
  onTestFinished(() => app.disconnect());
  await app.page.getByText("Gave up.", { exact: true }).waitFor();
  const chat = await app.page.evaluate(async () => {
    const [job] = await kyrIpc.listAgents();
    return JSON.stringify(await kyrIpc.getChat(job!.id));
  });
  // The agent has to learn that the viewer was ended, so the sentence is looked for in the stored
  // chat.
  expect(chat).toContain("the viewer was ended and loads the document again");
  await pdfViewer({ app });
  // The rest of the window must still react, which opening a new task shows.
  await app.page.getByRole("button", { name: "New task" }).first().click();
  await app.page.getByRole("button", { name: /^Open a folder/ }).waitFor();
});

test("a covered view mounts, takes a citation and exports, and shows the place afterwards", async () => {
  const { person } = await sitDownWith(await leasePdf(12));
  await person.startJob("say Ready.");
  const { page } = person.app;
  const whileHidden = await page.evaluate(async () => {
    const [job] = await kyrIpc.listAgents();
    await kyrIpc.setViewerBounds(0, { x: 700, y: 100, width: 600, height: 500 });
    // Covers the view before anything is mounted, so that mounting, citing and saving all happen
    // while it can't be seen.
    await kyrIpc.setViewerCovered(true);
    await kyrIpc.mountViewerDocument(0, job!.id, "lease.pdf", "first");
    // Mounts the same document once more under another last argument, right after the first. The
    // citation has to work in what the second call leaves.
    await kyrIpc.mountViewerDocument(0, job!.id, "lease.pdf", "fresh");
    const rects = [{ left: 72, top: 700, width: 100, height: 12 }];
    await kyrIpc.showViewerCitation({ pageIndex: 6, rects });
    return [await kyrIpc.saveOpenDocument(), await kyrIpc.viewerPage(0)];
  });
  // Index 6 is the seventh of twelve pages. Nothing was edited, so the save reports no change.
  expect(whileHidden).toMatchObject([{ status: "unchanged" }, { pageIndex: 6, pageCount: 12 }]);
  await page.evaluate(() => kyrIpc.setViewerCovered(false));
  const mark = (await pdfViewer(person)).locator("[data-kyr-citation-mark]");
  // The distance between the mark's top and the middle of the frame: in a frame 500 high, a mark
  // at 230 is 20 away.
  const offCentre = () =>
    mark.evaluate((node) => Math.abs(node.getBoundingClientRect().top - innerHeight / 2));
  await expect.poll(offCentre).toBeLessThan(40);
});

test("a reload of the window's page hides the viewer and withdraws its document", async () => {
  const { person } = await sitDownWith(await leasePdf());
  await person.startJob(call("open_document", {}));
  const view = await (await pdfViewer(person)).parentFrame()!.frameElement();
  const { page } = person.app;
  const onScreen = () => page.evaluate(() => kyrIpc.openDocumentDirty());
  await expect.poll(onScreen).toMatchObject({ docPath: "lease.pdf", dirty: false });
  await page.evaluate(() => location.reload());
  await eventually(async () =>
    expect([await view.isVisible(), await onScreen()]).toEqual([false, null]),
  );
});

test("selections and strokes end also if the viewer never hears of the mouse's release", async () => {
  const { person } = await sitDownWith(await leasePdf());
  await person.startJob(call("open_document", {}));
  const viewer = await pdfViewer(person);
  const line = viewer.getByText("The deposit is paid back in full.").first();
  const selected = () => line.evaluate(() => String(getSelection()));
  const { x, y, width, height } = (await line.boundingBox())!;
  const { mouse } = person.app.window;
  const moveTo = (right: number) => mouse.move(right, y + height / 2);
  // Starts 5 pixels beyond the line's end and drags to 1 pixel inside its start, which selects the
  // whole line.
  await moveTo(x + width + 5);
  await mouse.down();
  await moveTo(x + 1);
  expect(await selected()).toBe(await line.textContent());
  // Here, unlike on a screen, each event goes to the frame below the mouse.
  await moveTo(x - 300);
  await mouse.up();
  await moveTo(x + width / 2);
  // If the viewer still took the button for pressed, the move back to the middle would have cut
  // the selection to about half the line.
  expect(await selected()).toBe(await line.textContent());

  await viewer.getByRole("button", { name: "Highlight", exact: true }).click();
  await viewer.locator(".textLayer.highlighting").first().waitFor();
  await moveTo(x + width + 50);
  await mouse.down();
  await mouse.move(x + width + 50, y + 100);
  await moveTo(x - 300);
  await mouse.up();
  // The pointer comes back with no button down. From that the viewer has to conclude that the
  // stroke is over and create the highlight.
  await moveTo(x + width + 50);
  await viewer.locator(".highlightEditor").waitFor();
});

/**
 * Without this header a page of another origin couldn't read the status, and a refusal would look
 * like a failed connection.
 */
function refusal(status: number): Fault {
  return { kind: "refuse", status, headers: { "access-control-allow-origin": "*" } };
}

/**
 * Returns a function because the fault is planned on a person's own services, which don't exist
 * yet when the table of cases is built.
 */
function failHandshake(fault: Fault) {
  return ({ services }: Person) => services.faults.plan("POST /i/viewer/standalone/auth", fault);
}

// Each case gives a sentence the person must see, the file, and what to prepare. Two fail because
// of the file alone, four in the handshake of the viewer's service, and the last because of the
// enabled packages.
test.each<[string, () => Promise<Uint8Array>, (person: Person) => void]>([
  ["protected by a password", () => encryptedLease({ userPassword: "view" }), () => {}],
  ["This PDF is damaged", async () => (await leasePdf()).subarray(0, 600), () => {}],
  ["Your PDF viewer quota is used up.", leasePdf, failHandshake(refusal(402))],
  ["refused to open a viewer", leasePdf, failHandshake(refusal(403))],
  ["service could not be reached", leasePdf, failHandshake({ kind: "drop", afterBytes: 0 })],
  ["could not be reached, so this", leasePdf, failHandshake({ kind: "delay", ms: 60_000 })],
  [
    "so nothing can show a document",
    leasePdf,
    ({ app }) => {
      const config = join(app.userData, "harness", "config");
      mkdirSync(config, { recursive: true });
      const selection = join(config, "enabled-packages.json");
      // The selection names a single package, so whatever would show a PDF is not enabled.
      writeFileSync(selection, '{"enabled": ["authoring"]}');
      // The file lies in the app's user data, not in the test's folder, so it would stay behind
      // for later tests.
      onTestFinished(() => rmSync(selection));
    },
  ],
])("a PDF that cannot be shown says why: %s", async (sentence, make, prepare) => {
  const { person } = await sitDownWith(await make());
  // Has to come before the job starts, because opening the document is what runs into the fault.
  prepare(person);
  await person.startJob(call("open_document", {}));
  await person.app.page.getByText(sentence).first().waitFor();
  // The sentence's length names the picture. It differs in all seven cases, from 19 to 33
  // characters.
  await person.look(`pdf-failure-${sentence.length}`);
});

test("a citation is still resolved and graded after a highlight was saved", async () => {
  const text = "The deposit is paid back in full.";
  // The cited sentence is on the second page, which both the highlight and the link below refer
  // to.
  const original = await samplePdf([paragraph(100, "Lease"), paragraph(100, text)]);
  const { person, model, expectVersions } = await sitDownWith(original);
  // The model cites what it read before it changed the file, so the stored blocks are out of date.
  model.answer(
    "Mark the deposit.",
    call("read", {}),
    call("annotate_pdf", { highlights: [{ page: 2, quote: "paid back" }] }),
    `say “${text}” [1](lease.pdf#page=2&block=${blockId(text, 0)})`,
  );
  await person.startJob("Mark the deposit.");
  // The citation is checked only after the highlight is in the file, so it is resolved against a
  // file that has changed since it was read.
  await expectVersions(1);
  await person.citation("lease.pdf · p.2 — supported").hover();
  await person.app.page.getByRole("tooltip").getByText(text).last().waitFor();
});

/*
 * Opens PDFs that break the format in small ways, an XML form and an encrypted file in one
 * session. The files are all written before the person sits down. The flawed ones and the form are
 * opened through a citation, whose mark must appear once and whose click must give the viewer the
 * focus. The encrypted one must end in a single message instead.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { PDFDocument } from "@cantoo/pdf-lib";
import { encryptedLease, xfaForm } from "@kyr/pagewell-viewer/testing/fixtures.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import { sitDown } from "../testing/person.ts";

/** Files that every reader opens in spite of a flaw, and what the toolbar says of their versions. */
const FLAWS: [name: string, version: string, damage: (pdf: string) => string][] = [
  [
    "offset",
    "Current",
    (pdf) => pdf.replace(/(startxref\s+)(\d+)/, (_, word, at) => word + (at - 7)),
  ],
  ["line", "Current", (pdf) => `\n${pdf}`],
  ["order", "Current", (pdf) => `\xef\xbb\xbf${pdf}`],
  ["lost", "History unavailable", (pdf) => pdf.replace(/startxref\s+\d+/, "startxref\noops")],
];

test("a citation opens PDFs with flaws that readers forgive, and forms that are made of XML", async () => {
  const folder = temporaryFolder();
  for (const [name, , damage] of FLAWS) {
    // The name of the flaw is part of the sentence, so it serves as the words to cite and tells
    // the documents apart.
    const text = `The rent of the ${name} house is paid in advance.`;
    const pdf = await PDFDocument.load(await samplePdf([paragraph(100, text)]));
    // Without object streams the file gets a plain cross-reference table at its end.
    const bytes = Buffer.from(await pdf.save({ useObjectStreams: false }));
    // Latin-1 maps each byte to one character and back, so a damage function can edit the file as
    // a string and leave the other bytes as they were. For "offset", a startxref of 900 becomes
    // 893.
    writeFileSync(join(folder, `${name}.pdf`), damage(bytes.toString("latin1")), "latin1");
  }
  writeFileSync(join(folder, "secret.pdf"), await encryptedLease({ userPassword: "view" }));
  writeFileSync(join(folder, "form.pdf"), await xfaForm());
  const person = await sitDown(folder);
  await person.signIn();
  await person.connectScriptedModel();
  await person.startJob("say Ready.");
  const { page } = person.app;
  const toolbar = page.getByTestId("version-toolbar");

  for (const [name, version] of FLAWS) {
    await person.ask(`call read {"path": "${name}.pdf"}\ncite ${name}`);
    await person.citation(`${name}.pdf · p.1`).click();
    await toolbar.getByRole("button", { name: version, exact: true }).waitFor();
    // Everything is checked again on each try, with a viewer looked up anew, since the previous
    // document may still be on screen at first.
    await eventually(async () => {
      const viewer = await pdfViewer(person);
      expect(await viewer.getByText(`The rent of the ${name} house`).count()).toBe(1);
      expect(await viewer.locator("[data-kyr-citation-mark]").count()).toBe(1);
      expect(await viewer.evaluate(() => document.hasFocus())).toBe(true);
    });
  }

  await person.ask('call read {"path": "form.pdf"}\ncite Surname');
  await person.citation("form.pdf · p.1").click();
  await eventually(async () => {
    const viewer = await pdfViewer(person);
    const form = viewer.locator(".page:has(.xfaLayer)");
    expect(await form.locator("[data-kyr-citation-mark]").count()).toBe(1);
    const mark = await form.locator("[data-kyr-citation-mark]").boundingBox();
    const input = await form.locator("input").boundingBox();
    // The cited label and its input stand in one row, so a mark at the right place is less than 5
    // pixels off in height.
    expect(Math.abs(mark!.y - input!.y)).toBeLessThan(5);
    expect(await viewer.evaluate(() => document.hasFocus())).toBe(true);
  });
  await person.look("pdf-xfa");

  await person.ask('call open_document {"path": "secret.pdf"}');
  const failure = page.getByRole("alert").getByText("protected by a password");
  await failure.waitFor();
  await person.look("pdf-password");
  // The failure must be told once, not by several alerts.
  expect(await failure.count()).toBe(1);
  expect(await toolbar.getByText("newest version").count()).toBe(0);
});

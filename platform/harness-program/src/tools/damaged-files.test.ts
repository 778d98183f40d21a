/*
 * Searches and reads a folder where whole PDFs lie among damaged ones, a linked folder and a log
 * that grows meanwhile. The generator makes 24 damaged variants of one long PDF, three at each of
 * eight places. That PDF is saved without object streams, because the generator looks for its page
 * tree as plain text in the bytes.
 */
import { appendFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { PDFDocument } from "@cantoo/pdf-lib";
import { longPdf, paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { folderOf } from "@kyr/test-kit/write-files.ts";
import { expect, onTestFinished, test } from "vitest";
import { toolsOn } from "../testing/document-tools.ts";

/** A PDF cut short, with a blank stretch, and with wrong bytes in its page tree and one of its pages. */
function* damaged(pdf: Buffer): Generator<Buffer> {
  const tree = pdf.indexOf("/Kids [");
  for (let step = 1; step <= 8; step++) {
    const place = Math.floor((pdf.length * step) / 9);
    yield pdf.subarray(0, place);
    yield Buffer.from(pdf).fill(" ", place, place + 500);
    const wrong = Buffer.from(pdf);
    // Replaces the generation number of a page reference, so that "12 0 R" becomes "12 6 R" and
    // leads nowhere. The growing offset moves on through the list.
    wrong.write("6", pdf.indexOf(" 0 R", tree + 10 * step) + 1);
    wrong.write("?", pdf.indexOf("]", pdf.indexOf("/Annots", place)));
    yield wrong;
  }
}

test("good files are found again and again, whatever lies beside them", async () => {
  const words = ["heron", "kestrel", "plover", "swift"];
  const good = await Promise.all(words.map((word) => samplePdf([paragraph(100, `The ${word}`)])));
  const long = await PDFDocument.load(await longPdf(12));
  const bytes = Buffer.from(await long.save({ useObjectStreams: false }));
  const bad = Array.from(damaged(bytes), (pdf, index) => [`${index} bad.pdf`, pdf] as const);
  const { root, use } = toolsOn({
    ...Object.fromEntries(bad),
    "1 good.pdf": good[0]!,
    "9 good.pdf": good[1]!,
    [`${"Übersicht".normalize("NFD")}.pdf`]: good[2]!,
  });
  symlinkSync(folderOf({ "far.pdf": good[3]! }), join(root, "Linked"));
  const addLine = () => appendFileSync(join(root, "server.log"), "a line of a log\n".repeat(100));
  addLine();
  // Changes the log's size while the searches below run.
  const logging = setInterval(addLine, 5);
  onTestFinished(() => clearInterval(logging));

  for (let round = 0; round < 3; round++) {
    // Three matches lie in the folder itself and the fourth behind the link.
    const found = await use("grep", { pattern: `the (${words.join("|")})$` });
    expect(found).toMatch(/^4 passages/);
  }
  expect(await use("read", { path: "Übersicht.pdf" })).toContain("The plover");
  expect(await use("read", { path: "Linked/far.pdf" })).toContain("The swift");
  expect(await use("grep", { pattern: "a line of a log" })).toMatch(/^\d+ passages/);
});

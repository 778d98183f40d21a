/*
 * Writes sample documents into one folder and measures the thumbnails that a single shared app
 * makes of them. The measuring happens inside the page, where the data URL is decoded and drawn on
 * a canvas. Two flags for ink, upper half and lower half, are enough to tell which page or which
 * content was drawn.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  docxOf,
  picture,
  paragraph as wordParagraph,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type RunningApp, startApp } from "../testing/running-app.ts";

const folder = temporaryFolder();
let app: RunningApp;

beforeAll(async () => {
  app = await startApp();
});
// If the start fails, app is still undefined, and the question mark keeps that error from being
// followed by a second one.
afterAll(() => app?.close());

/** Writes a file, and measures its thumbnail: the size, and whether the upper and lower half have ink. */
function thumbnailOf(name: string, bytes: Uint8Array) {
  // Using a name twice overwrites the file, which the test of a changed PDF relies on.
  writeFileSync(join(folder, name), bytes);
  return app.page.evaluate(
    async (path) => {
      await kyrIpc.checkDocuments([path]);
      const url = await kyrIpc.documentThumbnail(path);
      const image = await createImageBitmap(await (await fetch(url)).blob());
      const { width, height } = image;
      const context = new OffscreenCanvas(width, height).getContext("2d", {
        willReadFrequently: true,
      })!;
      context.drawImage(image, 0, 0);
      // With a height of 320 the halves start at rows 0 and 160. Any byte under 200 counts as ink,
      // alpha included, so a transparent half would count too.
      const ink = [0, height / 2].map((top) =>
        context.getImageData(0, top, width, height / 2).data.some((value) => value < 200),
      );
      // Of "data:image/png;base64,..." the part before the semicolon remains.
      return { type: url.slice(0, url.indexOf(";")), width, height, ink };
    },
    join(folder, name),
  );
}

/**
 * A y of 100 puts the text in the upper half and 700 in the lower. The second page has its text at
 * 400.
 */
const pdfWithTextAt = (y: number, turnedBy = 0) =>
  samplePdf([paragraph(y, "The first page"), paragraph(400, "The second page")], { turnedBy });

test("a PDF's thumbnail shows its first page, and follows the file", async () => {
  const portrait = { type: "data:image/png", width: 226, height: 320 };
  expect(await thumbnailOf("a.PDF", await pdfWithTextAt(100))).toEqual({
    ...portrait,
    ink: [true, false],
  });
  // Same path, new content: a thumbnail kept from the first call would still have its ink above.
  expect(await thumbnailOf("a.PDF", await pdfWithTextAt(700))).toEqual({
    ...portrait,
    ink: [false, true],
  });
  expect(await thumbnailOf("b.pdf", await pdfWithTextAt(100, 90))).toMatchObject({
    width: 320,
    height: 226,
  });
});

test("a Word file's thumbnail shows its first page", async () => {
  const page = { width: 248, height: 320 };
  const lines = (count: number) => Array(count).fill(wordParagraph("Rent is <due> & owed."));
  const nextPage = wordParagraph("Annex", "<w:pageBreakBefore/>");
  // Three lines leave the lower half empty. The 60 lines after the page break would fill it if
  // they ran on to the first page.
  const short = docxOf([...lines(3), nextPage, ...lines(60)]);
  expect(await thumbnailOf("a.docx", short)).toMatchObject({ ...page, ink: [true, false] });
  expect(await thumbnailOf("b.docx", docxOf(lines(60)))).toMatchObject({ ink: [true, true] });
  const logo = docxOf(wordParagraph(picture()));
  expect(await thumbnailOf("logo.docx", logo)).toMatchObject({ ink: [true, false] });
  // A docx is a zip archive with its directory at the end, so the first 200 bytes can't be read as
  // one.
  await expect(thumbnailOf("cut.docx", short.slice(0, 200))).rejects.toThrow("can't be opened");
});

test("a picture is scaled to the same size", async () => {
  const picture = await app.window.screenshot({ clip: { x: 0, y: 0, width: 40, height: 20 } });
  // The longer side becomes 320, so 40 by 20 grows eightfold to 320 by 160.
  expect(await thumbnailOf("scan.png", picture)).toMatchObject({ width: 320, height: 160 });
});

test("a damaged file has no thumbnail, and holds up no other", async () => {
  // All three are asked for at once, and the good file, with a line break in its name, comes last.
  const outcomes = await Promise.allSettled([
    thumbnailOf("damaged.pdf", Buffer.from("%PDF-1.7 and nothing more")),
    thumbnailOf("empty.png", new Uint8Array()),
    thumbnailOf("two\nlines.pdf", await pdfWithTextAt(100)),
  ]);
  expect(outcomes.map(({ status }) => status)).toEqual(["rejected", "rejected", "fulfilled"]);
});

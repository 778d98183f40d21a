/*
 * Swaps the picture of a small document for other bytes, exports the document in a browser and
 * searches the raw PDF for what got in. `pdfWith` does both steps for each test, so the tests
 * differ only in the picture and in the words they look for.
 */
import { unzipSync } from "fflate";
import { expect, onTestFinished, test, vi } from "vitest";
import { open } from "../testing/documents.ts";
import { docxOf, PIXEL_PNG, paragraph, picture, zipOf } from "../testing/docx-fixture.ts";

const GIF = "R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";

async function pdfWith(picture64: string): Promise<string> {
  const parts = unzipSync(docxOf(paragraph(["Signed: ", picture()])));
  const bytes = Uint8Array.fromBase64(picture64);
  // The later key wins, so the part keeps its .png name even when it holds GIF or JPEG bytes.
  const document = await open(zipOf({ ...parts, "word/media/pixel.png": bytes }));
  // This decoding gives one character for each byte, so compressed streams can't make it fail.
  return new TextDecoder("latin1").decode(await document.export({ format: "pdf" }));
}

test.each([
  ["GIF", GIF],
  ["WebP", "UklGRhoAAABXRUJQVlA4TA0AAAAvAAAAEAcQERGIiP4HAA=="],
  ["BMP", "Qk06AAAAAAAAADYAAAAoAAAAAQAAAAEAAAABABgAAAAAAAQAAAATCwAAEwsAAAAAAAAAAAAAgICAAA=="],
])("a PDF copy has a signature that the document holds as %s", async (_, signature) => {
  expect(await pdfWith(signature)).toContain("/Subtype /Image");
});

test.each([
  ["has no more dots than printers draw", 1200, 300],
  ["keeps the few dots that it has", 200, 200],
])("a photo in a PDF copy %s", async (_, width, kept) => {
  const canvas = new OffscreenCanvas(width, width / 2);
  canvas.getContext("2d")!.fillRect(0, 0, width / 2, width / 2);
  const photo = await (await canvas.convertToBlob({ type: "image/jpeg" })).bytes();
  expect(await pdfWith(photo.toBase64())).toContain(`/Width ${kept}\n/Height ${kept / 2}\n`);
});

test("a picture that is too large to be drawn doesn't keep one from a PDF copy", async () => {
  // As the browser does with 20,000 by 20,000 pixels, which a small file can have.
  const refusal = new DOMException("The size of the OffscreenCanvas is zero.", "IndexSizeError");
  const drawing = vi.spyOn(OffscreenCanvas.prototype, "convertToBlob").mockRejectedValue(refusal);
  onTestFinished(() => drawing.mockRestore());
  // The font belongs to "Signed: ", so the text got in without the picture.
  expect(await pdfWith(GIF)).toContain("/Font");
});

test("a PDF copy is finished though a picture claims more dots than anybody could draw", async () => {
  const claiming = PIXEL_PNG.slice();
  // Width and height are big-endian numbers at bytes 16 and 20 of a PNG. The slice keeps the
  // shared fixture unchanged.
  for (const side of [16, 20]) new DataView(claiming.buffer).setInt32(side, 2 ** 31 - 1);
  expect(await pdfWith(claiming.toBase64())).toContain("/Font");
});

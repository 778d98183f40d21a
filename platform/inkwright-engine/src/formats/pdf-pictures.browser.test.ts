import { unzipSync } from "fflate";
import { expect, test } from "vitest";
import { open } from "../testing/documents.ts";
import { docxOf, paragraph, picture, zipOf } from "../testing/docx-fixture.ts";

test.each([
  ["GIF", "R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7"],
  ["WebP", "UklGRhoAAABXRUJQVlA4TA0AAAAvAAAAEAcQERGIiP4HAA=="],
  ["BMP", "Qk06AAAAAAAAADYAAAAoAAAAAQAAAAEAAAABABgAAAAAAAQAAAATCwAAEwsAAAAAAAAAAAAAgICAAA=="],
])("a PDF copy has a signature that the document holds as %s", async (_, signature) => {
  const parts = unzipSync(docxOf(paragraph(picture())));
  const bytes = Uint8Array.fromBase64(signature);
  const document = await open(zipOf({ ...parts, "word/media/pixel.png": bytes }));
  const pdf = new TextDecoder("latin1").decode(await document.export({ format: "pdf" }));
  expect(pdf).toContain("/Subtype /Image");
});

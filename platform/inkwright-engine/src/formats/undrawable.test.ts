/*
 * Opens documents with one paragraph of text and some drawn content, and checks whether
 * `hasUndrawable` reports a gap for that content.
 */
import { expect, test } from "vitest";
import { storeOf } from "../document/document.ts";
import { open } from "../testing/documents.ts";
import { docxOf, paragraph, picture } from "../testing/docx-fixture.ts";
import { hasUndrawable } from "./undrawable.ts";

/**
 * The graphic is empty, since the verdict on a shape rests on the `uri` alone.
 */
const drawing = (kind: string) =>
  `<w:r><w:drawing><wp:inline><a:graphic><a:graphicData uri="${kind}"/></a:graphic></wp:inline></w:drawing></w:r>`;

// The third case swaps the picture's relationship id, so that no image can be read for it.
test.each([
  ["a photo", picture(), false],
  ["an arrow", drawing("http://schemas.microsoft.com/office/word/2010/wordprocessingShape"), false],
  [
    "a picture of an unknown format",
    picture().replace('r:embed="picture"', 'r:embed="styles"'),
    true,
  ],
  ["a chart", drawing("http://schemas.openxmlformats.org/drawingml/2006/chart"), true],
  ["an embedded table", "<w:r><w:object/></w:r>", true],
])("in a PDF copy, %s leaves a gap or not", async (_, content, expected) => {
  const document = await open(docxOf(paragraph(["See: ", content])));
  expect(hasUndrawable(storeOf(document).state)).toBe(expected);
});

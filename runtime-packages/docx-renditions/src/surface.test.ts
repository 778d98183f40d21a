/*
 * Checks the text and the landing paragraphs that `textSurfaces` gives for a pointer, with one
 * shared model for all tests. Its table has a cell of two paragraphs, an empty cell and a cell
 * with a nested table.
 */
import { BODY_ELEMENTS } from "@kyr/docx-model/pointers.ts";
import { modelOf } from "@kyr/docx-model/testing/model-of.ts";
import {
  inserted,
  note,
  noteReference,
  paragraph,
  table,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { expect, test } from "vitest";
import { textSurfaces } from "./surface.ts";

const at = (path: string) => `${BODY_ELEMENTS}/${path}`;

const model = await modelOf(
  [
    paragraph(["a ", inserted("new", { id: 1, author: "Ann" }), noteReference(2)]),
    table([[paragraph("x") + paragraph("y"), "", table([["a", "", "b"]]) + paragraph()]]),
  ],
  { footnotes: note(2, "Aside") },
);

// The note has its own text but lands on paragraph 0, which references it.
test.each([
  ["0", "paragraph", "a new[^1]", ["0"]],
  ["0#footnote1/elements/0", "paragraph", "Aside", ["0"]],
  ["1/rows/0/cells/0", "cell", "x\ny", [0, 1].map((k) => `1/rows/0/cells/0/elements/${k}`)],
  ["1/rows/0/cells/0/elements/1", "paragraph", "y", ["1/rows/0/cells/0/elements/1"]],
])("the surface of %s", (path, kind, text, paragraphs) => {
  expect(textSurfaces(model).get(at(path))).toMatchObject({
    kind,
    text,
    paragraphs: paragraphs.map((each) => ({ pointer: at(each) })),
  });
});

// In the nested table the empty cell keeps its separators, so "b" still reads as the third column.
test("a table leaves its empty cells out, unless it stands inside a cell", () => {
  expect(textSurfaces(model).get(at("1"))?.text).toBe("x\ny\t[table: a |  | b]");
});

test("a note without its paragraph is an error", () => {
  // Without the body, the note's anchor has no surface to land on.
  expect(() => textSurfaces({ ...model, body: [] })).toThrow(
    `note footnote 1 references ${at("0")}, which the body does not hold`,
  );
});

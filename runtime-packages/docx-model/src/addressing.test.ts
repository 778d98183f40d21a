/*
 * Builds small documents, reads them into a model and checks which blocks get ids, in what order
 * and with what text.
 */
import {
  attributed,
  inserted,
  note,
  noteReference,
  paragraph,
  picture,
  table,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { expect, test } from "vitest";
import { addressElements, textOfElement } from "./addressing.ts";
import { BODY_ELEMENTS } from "./pointers.ts";
import { modelOf } from "./testing/model-of.ts";

const ann = { id: 1, author: "Ann" };

test("an id is the digest of a block's text and of how often that text came before", async () => {
  const { elements } = addressElements(
    await modelOf([paragraph("abc"), paragraph(), table([["", "abc"]])]),
  );
  // The second "abc" is hashed with occurrence 1 instead of 0, hence its other id. The blank
  // paragraph gets no id but keeps its index, so the table is at 2.
  expect(elements).toMatchObject([
    { id: "9742b8e461ae30f6", text: "abc" },
    {
      pointer: `${BODY_ELEMENTS}/2`,
      cells: [{ id: "9a271f2a916b0b6e" }, { id: "c60f2cbf179e5501" }],
    },
  ]);
});

test("tracked blocks, images and notes are addressed; blank paragraphs are not", async () => {
  const { elements, ids } = addressElements(
    await modelOf(
      [
        paragraph([], `<w:rPr><w:ins ${attributed({ ...ann, id: 2 })}/></w:rPr>`),
        paragraph("  "),
        paragraph([inserted("word", ann), picture(612, 79.25), noteReference(2)]),
        table([[paragraph("x") + table([["a", "", "b"]]) + paragraph(), "y"]]),
      ],
      { footnotes: note(2, "Aside") },
    ),
  );
  // The first paragraph is empty but its mark is a tracked insertion, so it stays. Notes come
  // after the body.
  expect(elements.map(textOfElement)).toEqual([
    "",
    "{++word++}[Image 1: 612×79.3 pt][^1]",
    "x\n[table: a |  | b]\ty",
    "Aside",
  ]);
  expect(ids.get(`${BODY_ELEMENTS}/2#image1`)).toMatch(/^[0-9a-f]{16}$/);
});

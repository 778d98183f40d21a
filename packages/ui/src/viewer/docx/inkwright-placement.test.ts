/*
 * Checks where a citation lands when its pointer, its quoted text or both no longer fit the
 * document. A small model is turned into text surfaces keyed by pointer, and placeCitation is
 * asked for the block and the range to mark. The table of cases shares one document, so its
 * expectations depend on the order of the blocks; the last test builds its own table.
 */
import { BODY_ELEMENTS } from "@kyr/docx-model/pointers.ts";
import { modelOf } from "@kyr/docx-model/testing/model-of.ts";
import { textSurfaces } from "@kyr/docx-renditions/surface.ts";
import {
  note,
  noteReference,
  paragraph,
  table,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { expect, test } from "vitest";
import { placeCitation } from "./inkwright-placement.ts";

/**
 * The last paragraph repeats the text of the table's cell, so a cell's pointer has a wrong match
 * to avoid.
 */
const surfaces = textSurfaces(
  await modelOf(
    [
      paragraph("Twice."),
      paragraph("Between."),
      paragraph("Twice."),
      paragraph(),
      paragraph(["Noted.", noteReference(1)]),
      table([["", "Rent"]]),
      paragraph("Rent"),
    ],
    { footnotes: note(1, "Small print.") },
  ),
);
const at = (path: string | number) => `${BODY_ELEMENTS}/${path}`;
const CELL = at("5/rows/0/cells/1");
const IN_CELL = `${CELL}/elements/0`;
/**
 * The note's surface comes after those of the body.
 */
const FOOTNOTE = [...surfaces.keys()].at(-1);

// From block 1, both "Twice." paragraphs are one step away and the later wins; from block 4, block
// 2 is nearer than block 0. The last column is the length of the landing text, where the note's
// reference counts as one character: "Noted." gives 7.
test.each<[string, string | undefined, string | undefined, string | undefined, number?]>([
  ["its own block, whatever the case and markup", at(0), " {++TWICE++}. ", at(0), 6],
  ["the block that has moved", at(0), "Between.", at(1), 8],
  ["the later of two that are equally far", at(1), "Twice.", at(2), 6],
  ["the nearer of two", at(4), "Twice.", at(2), 6],
  ["the first match without a pointer", undefined, "Twice.", at(0), 6],
  ["the first match when the pointer is gone", at(99), "Twice.", at(0), 6],
  ["its pointer when the text is gone", at(1), "Reworded.", at(1), 8],
  ["its pointer when the text is only markup", at(1), "{++ ++}", at(1), 8],
  ["a cell, for a cell's pointer", at("9/rows/0/cells/0"), "Rent", IN_CELL, 4],
  ["no paragraph, for a cell's pointer", at("9/rows/0/cells/0"), "Twice.", undefined],
  ["the first text of a table", at(5), "Other words", IN_CELL, 4],
  ["the paragraph that refers to a note", FOOTNOTE, undefined, at(4), 7],
  ["an empty paragraph, without a range", at(3), undefined, at(3)],
  ["the block in which more was written", undefined, "small", at(4), 7],
  ["the first part of a divided block", undefined, "Twice. Between.", at(0), 6],
  ["nothing", at(99), "Reworded.", undefined],
])("a citation lands on %s", (_, pointer, blockText, landing, end) => {
  // Without an end the expected range is undefined, which toEqual treats like a missing one.
  expect(placeCitation(surfaces, { pointer, blockText })).toEqual(
    landing && { pointer: landing, range: end && { begin: 0, end } },
  );
});

test("a table's cell is found in its own row when rows were added above it", async () => {
  const rows = [
    ["Goole", "20 cm", "20 cm"],
    ["Selby", "20 cm", "20 cm"],
  ];
  const now = textSurfaces(await modelOf([table([["Site", "Depth", "Depth"], ...rows])]));
  const pointer = at("0/rows/1/cells/2");
  // "20 cm" stands in four cells, so only the row's text can tell them apart.
  const landing = (row?: string) =>
    placeCitation(now, { pointer, blockText: "20 cm", row })?.pointer;
  expect(landing("Selby | 20 cm | 20 cm")).toBe(at("0/rows/2/cells/2/elements/0"));
  expect(landing("Goole | 20 cm | 20 cm")).toBe(at("0/rows/1/cells/2/elements/0"));
  // No row reads like this any more, so the cell at the pointer's own position is taken.
  expect(landing("Selby | 20 cm | 35 cm")).toBe(at("0/rows/1/cells/2/elements/0"));
});

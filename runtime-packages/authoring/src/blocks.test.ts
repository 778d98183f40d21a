/*
 * Checks how a full or shortened id is resolved to a body block or cell, and which ids are
 * refused. Both lists of cases run against one shared set of elements, whose ids and texts are
 * chosen so that some prefixes and some wordings collide.
 */
import type { AddressedElement } from "@kyr/docx-model/addressing.ts";
import { BODY_ELEMENTS } from "@kyr/docx-model/pointers.ts";
import { expect, test } from "vitest";
import { resolveId } from "./blocks.ts";

const paragraph = (index: number, id: string, text: string) =>
  ({ kind: "paragraph", id, pointer: `${BODY_ELEMENTS}/${index}`, story: "body", text }) as const;

function table(index: number, id: string, cells: Record<string, string>): AddressedElement {
  const pointer = `${BODY_ELEMENTS}/${index}`;
  return {
    kind: "table",
    id,
    pointer,
    story: "body",
    cells: Object.entries(cells).map(([id, text], at) => ({
      id,
      pointer: `${pointer}/rows/0/cells/${at}`,
      text,
    })),
  };
}

/**
 * "Rent" also stands in a footnote, which doesn't make the body's "Rent" ambiguous. "Alone" is
 * both a table's whole text and its only cell's, and neither counts as a copy of the other.
 */
const ELEMENTS: AddressedElement[] = [
  paragraph(0, "abcdef1200000000", "Rent"),
  paragraph(2, "b000000000000000", "Total"),
  table(3, "c000000000000001", { c000000000000002: "Total", d000000000000000: "12" }),
  table(4, "e000000000000000", { f000000000000000: "Alone" }),
  { ...paragraph(0, "a000000000000000", "Rent"), story: "footnote" },
];

test.each([
  [" ABCDEF12 ", { kind: "paragraph", id: "abcdef1200000000", path: { index: 0, row: null } }],
  ["d0000000", { kind: "cell", text: "12", path: { index: 3, row: 0, cell: 1 } }],
  ["c000000000000001", { kind: "table", text: "Total\t12" }],
  ["e0000000", { kind: "table", text: "Alone" }],
  ["f0000000", { kind: "cell", text: "Alone" }],
])("resolves %j", (id, target) => {
  expect(resolveId(ELEMENTS, id)).toMatchObject(target);
});

// The third id has 17 digits, one more than the block's own, so no id begins with it. c0000000
// begins both a table's id and its cell's.
test.each([
  ["abcdef1", '"abcdef1" is not a block id'],
  ["abcdefgh", "is not a block id"],
  ["abcdef12000000000", "no block has the id"],
  ["c0000000", "c0000000 names 2 blocks"],
  ["a0000000", "a0000000 is in a footnote"],
  ["b0000000", 'is one of 2 blocks reading "Total"'],
  ["c000000000000002", "is one of 2 blocks"],
])("refuses %j", (id, message) => {
  expect(() => resolveId(ELEMENTS, id)).toThrow(message);
});

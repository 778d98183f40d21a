/*
 * Checks where a hover card is placed, using plain numbers instead of a browser window.
 */
import { expect, test } from "vitest";
import { cardPosition } from "./use-hover-card.ts";

// In the third case 150 pixels remain below, which is cramped, but only 100 lie above, so the card
// stays below with 150 - 16 = 134.
test.each([
  [100, 700, 1000, 800, { left: 8, width: 340, bottom: 108, maxHeight: 684 }],
  [980, 100, 1000, 800, { left: 652, width: 340, top: 124, maxHeight: 668 }],
  [490, 100, 1000, 266, { left: 330, width: 340, top: 124, maxHeight: 134 }],
  [280, 100, 300, 800, { left: 8, width: 284, top: 124, maxHeight: 668 }],
])("a mark at %i, %i in a window of %i × %i", (left, top, innerWidth, innerHeight, placement) => {
  const mark = { left, width: 20, top, bottom: top + 16 };
  expect(cardPosition(mark, { innerWidth, innerHeight })).toEqual(placement);
});

test("a card goes above what it would hide, if it fits there", () => {
  const viewport = { innerWidth: 1000, innerHeight: 800 };
  const isAbove = (top: number, hides: boolean) =>
    "bottom" in
    cardPosition({ left: 100, width: 20, top, bottom: top + 16 }, viewport, () => hides);
  // The last mark has only 100 pixels above it, fewer than the 180 required.
  expect([isAbove(300, false), isAbove(300, true), isAbove(100, true)]).toEqual([
    false,
    true,
    false,
  ]);
});

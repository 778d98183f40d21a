import { expect, test } from "vitest";
import { textInReadingOrder } from "./reading-order.ts";

/** The texts as they stand on the page, each to the right of the one before. */
const drawnFromTheLeft = (...texts: string[]) => texts.map((text, x) => ({ text, x }));

test.each([
  ["the usual way", drawnFromTheLeft("Rent", " ", "of 2026"), "Rent of 2026"],
  ["whole words from the right", drawnFromTheLeft("עולם", " ", "שלום").reverse(), "שלום עולם"],
  ["letters from the left", drawnFromTheLeft(..."םלוע םולש"), "שלום עולם"],
  [
    "spaces that come with the letters",
    drawnFromTheLeft("ם", "ו", "י ", "90 ", "ך", "ו", "ת"),
    "תוך 90 יום",
  ],
  [
    "brackets and a full stop",
    drawnFromTheLeft(".90 ", "תוך ", "(", "B[1]", ") ", "סעיף"),
    "סעיף (B[1]) תוך 90.",
  ],
  ["with a number", drawnFromTheLeft(..."םוי 90 ךות"), "תוך 90 יום"],
  [
    "within other text",
    drawnFromTheLeft("The word ", ..."םולש", " is a greeting."),
    "The word שלום is a greeting.",
  ],
  ["letter shapes", drawnFromTheLeft("\uFEAA", "\uFED8", "\uFECB"), "عقد"],
])("text is read as people do: %s", (_, runs, text) => {
  expect(textInReadingOrder(runs)).toBe(text);
});

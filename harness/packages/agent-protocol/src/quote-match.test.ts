/*
 * Pins that markers go first, then case is lowered, and that white space is collapsed and trimmed
 * last.
 */
import { expect, test } from "vitest";
import { normaliseForQuote } from "./quote-match.ts";

test.each([
  ["A {++new++}\n\n  Text", "a new text"],
  ["\u00a0a\u2003\u3000b{--c--}\ufeff", "a bc"],
  ["{+{++++}", "{+"],
  ["ΟΔΟΣ ÉCOLE", "οδοσ école"],
  [" \n", ""],
])("%j is looked for as %j", (value, expected) => {
  expect(normaliseForQuote(value)).toBe(expected);
});

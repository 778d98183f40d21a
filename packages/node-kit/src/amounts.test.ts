/*
 * Checks that figures are found in running text and reduced to one plain decimal number, with and
 * without a language to settle them.
 */
import { expect, test } from "vitest";
import { amountOf, FIGURES, valuesOf } from "./amounts.ts";

test.each([
  [
    "1663.4",
    ["1,663.40", "1.663,40", "1 663,40", "1\u202f663.40", "1'663.40", "1663,40", "1663.4"],
  ],
  ["4.10", ["4.10"]],
  ["1663", ["1,663", "1.663", "1’663", "1 663.00", "1663"]],
  ["0.125", ["0,125"]],
  [undefined, ["31.12.2026", "12.2026", "4.2.1", "030 123 456"]],
])("%s may be written in many ways", (amount, spellings) => {
  for (const spelling of spellings) {
    // The sentence's full stop must stay out of the match, and a figure cut in two would give two
    // entries.
    expect(`EUR ${spelling}.`.match(FIGURES)).toEqual([spelling]);
    expect(amountOf(spelling), spelling).toBe(amount);
  }
});

test.each([
  ["1.125", ["1.125", "1125"], ["1125", "1.125"]],
  ["1,250", ["1250", "1.250"], ["1.250", "1250"]],
  ["1.000.000,50", ["1000000.50"], ["1000000.50"]],
  ["1'850", ["1850"], ["1850"]],
  ["4.2.1", ["4.2.1"], ["4.2.1"]],
])("%s in English and in German", (figure, english, german) => {
  // Order counts: the likeliest reading comes first.
  expect([valuesOf(figure, "en"), valuesOf(figure, "de")]).toEqual([english, german]);
});

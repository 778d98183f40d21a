import { expect, test } from "vitest";
import { amountOf, FIGURES } from "./amounts.ts";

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
    expect(`EUR ${spelling}.`.match(FIGURES)).toEqual([spelling]);
    expect(amountOf(spelling), spelling).toBe(amount);
  }
});

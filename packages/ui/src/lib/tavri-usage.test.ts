/*
 * Pins the edges of both allowance displays: where a credit counter starts and stops being low,
 * and how the dollar meter's label, share and state all follow from whole cents.
 */
import { expect, test } from "vitest";
import { describeSharedAllowance, hasLowCreditAllowance } from "./tavri-usage.ts";

test.each([
  [{ used: 80, total: 100, unit: "credits" }, false],
  [{ used: 81, total: 100, unit: "credits" }, true],
  [{ used: 100, total: 100, unit: "credits" }, false],
  [{ used: 81, total: 100, unit: "pages" }, false],
  [{ used: 81, unit: "credits" }, false],
])("the counter %j is low: %s", (usage, low) => {
  expect(hasLowCreditAllowance(usage)).toBe(low);
});

// Using 8.01 of 10 leaves 1000 - 801 = 199 cents, and 5 * 199 = 995 is below 1000, hence low;
// 9.996 rounds to 1000 cents, so nothing is left.
test.each([
  [8, 10, { label: "$2.00 of $10.00 left", fraction: 0.2, state: "ok" }],
  [8.01, 10, { label: "$1.99 of $10.00 left", fraction: 0.199, state: "low" }],
  [9.996, 10, { label: "Allowance used", fraction: 0, state: "out" }],
  [0, 0.001, { label: "Allowance used", fraction: 0, state: "out" }],
  [0, 1234.5, { label: "$1,234.50 of $1,234.50 left", fraction: 1, state: "ok" }],
  [-1, 10, undefined],
  [1, 0, undefined],
  [Number.NaN, 10, undefined],
])("the meter of $%d used of $%d follows the cents that it shows", (used, total, meter) => {
  expect(describeSharedAllowance({ used, total })).toEqual(meter);
});

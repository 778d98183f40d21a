/*
 * Checks the wording of ages on both sides of each change of unit.
 */
import { expect, test } from "vitest";
import { relativeTime } from "./relative-time.ts";

// A negative age lies in the future.
test.each([
  [-5_000_000, "just now"],
  [59_999, "just now"],
  [60_000, "1m ago"],
  [3_599_999, "59m ago"],
  [3_600_000, "1h ago"],
  [86_399_999, "23h ago"],
  [86_400_000, "1d ago"],
])("an age of %i ms reads %s", (age, text) => {
  expect(relativeTime(1e12 - age, 1e12)).toBe(text);
});

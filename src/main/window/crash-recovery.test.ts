/*
 * Sets off crashes under a fake clock and records which callback each one leads to.
 */
import { afterEach, expect, test, vi } from "vitest";
import { recoverFromCrashes } from "./crash-recovery.ts";

vi.useFakeTimers();
afterEach(() => vi.useRealTimers());

test("a page is loaded again after each crash, unless the last one was less than a minute ago", () => {
  let crash = () => {};
  const page = { on: (_: string, listener: never) => (crash = listener) };
  const steps: string[] = [];
  recoverFromCrashes(page as never, {
    load: async () => void steps.push("load"),
    giveUp: () => void steps.push("give up"),
  });
  // The pause before each crash. After 59 s it gives up, but that crash counts as the last one
  // too, so the next is measured from it.
  for (const pause of [0, 61_000, 59_000, 61_000]) {
    vi.advanceTimersByTime(pause);
    crash();
  }
  expect(steps).toEqual(["load", "load", "give up", "load"]);
});

/*
 * Checks the reading of CSS times and the two ways to wait until a layout rests, all on simulated
 * clocks.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createSettledSizeTracker, cssTimeMs, settledWindowRect } from "./settled-layout.ts";

test("CSS times are read as milliseconds", () => {
  expect([" 240ms ", ".24s", "1.5s"].map(cssTimeMs)).toEqual([240, 240, 1500]);
  for (const value of ["240", "-1s", "1.s"]) {
    expect(() => cssTimeMs(value)).toThrow(`Not a CSS time: "${value}"`);
  }
});

test("a burst of sizes is reported once, as its last", () => {
  vi.useFakeTimers();
  // Timers called through `window` are then the faked ones too.
  vi.stubGlobal("window", globalThis);
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals());
  const settled: number[] = [];
  const tracker = createSettledSizeTracker((size: number) => settled.push(size));
  for (const size of [1, 2, 3]) {
    tracker.push(size);
    // One millisecond short of the 50 that a size must stand, so 1 and 2 are replaced before they
    // are reported.
    vi.advanceTimersByTime(49);
  }
  vi.advanceTimersByTime(1);
  tracker.push(4);
  // Drops the 4 that is still waiting, so running all timers adds nothing.
  tracker.cancel();
  vi.runAllTimers();
  expect(settled).toEqual([3]);
});

// A rectangle that stops at 100 ms is taken after 50 ms of rest, at 150. One that never stops is
// taken at a time limit, which is later with a minimum wait.
test.each([
  { movesUntil: 100, minWaitMs: 0, endsAt: 150 },
  { movesUntil: 0, minWaitMs: 400, endsAt: 400 },
  { movesUntil: Infinity, minWaitMs: 0, endsAt: 500 },
  { movesUntil: Infinity, minWaitMs: 400, endsAt: 650 },
])("the wait for a rectangle ends in time: %o", async ({ movesUntil, minWaitMs, endsAt }) => {
  let time = 0;
  const left = () => Math.min(time, movesUntil);
  const element = {
    getBoundingClientRect: () => ({ left: left(), top: 2, width: 3, height: 4 }) as DOMRect,
  };
  // Each frame moves the clock by 10 ms and runs at once, so even endless movement takes no real
  // time.
  const requestFrame = (callback: () => void) => {
    time += 10;
    callback();
  };
  const rect = await settledWindowRect(element, { minWaitMs, requestFrame, now: () => time });
  expect({ time, rect }).toEqual({ time: endsAt, rect: { x: left(), y: 2, width: 3, height: 4 } });
});

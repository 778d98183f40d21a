/*
 * Replays call times on a fake clock and compares when the work ran, without real waiting.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { atEdgesOfBurst } from "./burst.ts";

/** The times at which the work is done when calls come at these times, in milliseconds. */
function runsFor(calls: number[]): number[] {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const runs: number[] = [];
  const call = atEdgesOfBurst(() => runs.push(Date.now()));
  for (const time of calls) {
    // Times count from the start, so only the difference is advanced; timers due by then fire
    // before this call.
    vi.advanceTimersByTime(time - Date.now());
    call(false);
  }
  vi.runAllTimers();
  return runs;
}

const drag = (frame: number) => Array.from({ length: 20 }, (_, index) => frame * index);

test.each([
  ["a drag is followed at its start and soon after its end", drag(16), [0, 304 + 120]],
  ["a second change within a second is followed soon", [0, 700], [0, 820]],
])("%s", (_, calls, runs) => {
  expect(runsFor(calls)).toEqual(runs);
});

test("the slow frames of a busy machine are not each followed", () => {
  // The pause doubles from 120 to 240 to 480, which outlasts the 400 ms frames, so work runs at 0,
  // 520, 1040 and 8080.
  const runs = runsFor(drag(400));
  expect(runs.length).toBeLessThan(6);
  expect(runs.at(-1)).toBeGreaterThan(19 * 400);
});

import { onTestFinished, vi } from "vitest";

/**
 * Keeps timeouts from firing until the test ends or runs them, so that a slow machine can't let a
 * toast expire or a pause pass between two steps. Animation frames go on. An accessibility check
 * needs its timeouts: call `vi.useRealTimers()` before it.
 */
export function stopTimers(): void {
  stop(["setTimeout", "clearTimeout"]);
}

/** Holds `performance.now()` where it is, until the test ends or advances it. */
export function stopClock(): void {
  stop(["performance"]);
}

function stop(toFake: ("setTimeout" | "clearTimeout" | "performance")[]): void {
  vi.useFakeTimers({ toFake });
  // Vitest advances the fake timers that it knows of in step with real time, for as long as a click,
  // a hover or a polled assertion takes.
  const isFakeTimers = vi.spyOn(vi, "isFakeTimers").mockReturnValue(false);
  onTestFinished(() => {
    isFakeTimers.mockRestore();
    vi.useRealTimers();
  });
}

/** Stops `performance.now()` in a page of the running app, given what runs scripts there. */
export async function stopPageClock(runScript: (script: string) => Promise<unknown>) {
  await runScript(`{
    globalThis.stoppedAt = Math.ceil(performance.now());
    performance.now = () => stoppedAt;
    0;
  }`);
  return {
    advance: (ms: number) => runScript(`stoppedAt += ${ms}`),
    goOn: () => runScript("delete performance.now"),
  };
}

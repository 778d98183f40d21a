import { onTestFinished, vi } from "vitest";

/**
 * Keeps timeouts from firing until the test ends or runs them, so that a slow machine can't let a
 * toast expire or a pause pass between two steps. Animation frames go on.
 */
export function stopTimers(): void {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
}

import { onTestFinished, vi } from "vitest";

/**
 * Draws long texts as a whole, until the running test ends. Polling keeps a page too busy for what is
 * otherwise drawn when it has time.
 */
export function drawWithoutDelay(): void {
  vi.stubGlobal("requestIdleCallback", (run: () => void) => setTimeout(run));
  vi.stubGlobal("cancelIdleCallback", clearTimeout);
  onTestFinished(() => void vi.unstubAllGlobals());
}

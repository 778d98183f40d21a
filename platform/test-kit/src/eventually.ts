import { vi } from "vitest";

/** How long a busy machine may take over what a free one does at once. */
const PATIENCE = { timeout: 30_000, interval: 20 };

/** Waits until `check` passes, and returns its result. The last failure is the test's own. */
export function eventually<T>(check: () => T | Promise<T>): Promise<T> {
  return vi.waitFor(check, PATIENCE);
}

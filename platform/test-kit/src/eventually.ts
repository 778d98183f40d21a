import { vi } from "vitest";

/** A generous time limit, for a machine under load. */
const PATIENCE = { timeout: 30_000, interval: 20 };

/** Waits until `check` passes, and returns its result. The last failure is the test's own. */
export function eventually<T>(check: () => T | Promise<T>): Promise<T> {
  return vi.waitFor(check, PATIENCE);
}

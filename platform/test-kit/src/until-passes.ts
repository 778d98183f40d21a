import { setTimeout as pause } from "node:timers/promises";

/** A generous time limit, for a machine under load. */
const PATIENCE_MS = 30_000;

/** Like `eventually`, for code that benches use too: it needs no test runner. */
export async function untilPasses<T>(
  check: () => T | Promise<T>,
  patienceMs = PATIENCE_MS,
): Promise<T> {
  const end = Date.now() + patienceMs;
  for (; ; await pause(50)) {
    try {
      return await check();
    } catch (error) {
      if (Date.now() > end) throw error;
    }
  }
}

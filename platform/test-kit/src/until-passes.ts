import { setTimeout as pause } from "node:timers/promises";

/** How long a busy machine may take over what a free one does at once. */
const PATIENCE_MS = 30_000;

/** Like `eventually`, for code that benches use too: it needs no test runner. */
export async function untilPasses<T>(check: () => T | Promise<T>): Promise<T> {
  const end = Date.now() + PATIENCE_MS;
  for (; ; await pause(50)) {
    try {
      return await check();
    } catch (error) {
      if (Date.now() > end) throw error;
    }
  }
}

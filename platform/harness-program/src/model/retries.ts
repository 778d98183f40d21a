import { setTimeout as delay } from "node:timers/promises";
import {
  type AssistantMessage,
  isRetryableAssistantError,
  retryDelayMs,
} from "@earendil-works/pi-ai";

/** The number and timing of retries after a transient failure. */
const RETRIES = { maxRetries: 5, baseDelayMs: 2000 };

/** Whether it may help to ask again after so many failures in a row. */
export function isWorthRetrying(reply: AssistantMessage, failures: number): boolean {
  return isRetryableAssistantError(reply) && failures <= RETRIES.maxRetries;
}

/** Waits before a retry, longer after each failure. Ends early when the signal aborts. */
export async function waitBeforeRetry(failures: number, signal: AbortSignal): Promise<void> {
  await delay(retryDelayMs(RETRIES, failures), undefined, { signal }).catch(() => {});
}

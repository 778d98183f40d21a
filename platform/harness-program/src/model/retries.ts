import { setTimeout as delay } from "node:timers/promises";
import {
  type AssistantMessage,
  isRetryableAssistantError,
  retryDelayMs,
} from "@earendil-works/pi-ai";

/** How often a reply that failed for a passing reason is asked for again, and how soon. */
const RETRIES = { maxRetries: 5, baseDelayMs: 2000 };

/** Whether it may help to ask again after so many failures in a row. */
export function isWorthRetrying(reply: AssistantMessage, failures: number): boolean {
  return isRetryableAssistantError(reply) && failures <= RETRIES.maxRetries;
}

/** Waits the longer, the more failures there were; no longer than until the signal fires. */
export async function waitBeforeRetry(failures: number, signal: AbortSignal): Promise<void> {
  await delay(retryDelayMs(RETRIES, failures), undefined, { signal }).catch(() => {});
}

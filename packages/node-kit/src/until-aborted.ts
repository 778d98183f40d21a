import { withinTime } from "./within-time.ts";

/** The result of the work, or a failure as soon as the signal fires; the work itself may go on. */
export function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  const { promise: aborted, reject } = Promise.withResolvers<never>();
  const stop = () => reject(signal.reason);
  if (signal.aborted) stop();
  signal.addEventListener("abort", stop, { once: true });
  return Promise.race([work, aborted]).finally(() => signal.removeEventListener("abort", stop));
}

/** Passed to work that can be stopped up to the moment at which it begins to change something. */
export interface Stoppable {
  signal: AbortSignal;
  /** Throws when the work has been stopped. Otherwise stopping waits for its result from now on. */
  beginChange: () => void;
}

/** How long a change that has begun may hold up a stop. */
const CHANGE_GRACE_MS = 5000;

/**
 * Like `untilAborted`, but when the signal fires during a change, the result is that of the change, so
 * that nobody takes it for undone and makes it again.
 */
export async function untilStopped<T>(
  work: (stoppable: Stoppable) => Promise<T>,
  signal: AbortSignal,
): Promise<T> {
  let isChanging = false;
  const beginChange = () => {
    signal.throwIfAborted();
    isChanging = true;
  };
  const running = work({ signal, beginChange });
  try {
    return await untilAborted(running, signal);
  } catch (error) {
    if (!isChanging || !signal.aborted) throw error;
    return withinTime(
      running,
      CHANGE_GRACE_MS,
      "This was stopped while the change was being made. Look whether it is there before you make it again.",
    );
  }
}

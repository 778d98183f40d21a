/** What `valueWithin` returns when the time ran out first. */
export const TIMED_OUT = Symbol("timed out");

/** The result of the work, or `TIMED_OUT` once its time is over. The work itself may go on. */
export async function valueWithin<T>(
  work: Promise<T>,
  milliseconds: number,
): Promise<T | typeof TIMED_OUT> {
  const overrun = Promise.withResolvers<typeof TIMED_OUT>();
  const timer = setTimeout(() => overrun.resolve(TIMED_OUT), milliseconds);
  try {
    return await Promise.race([work, overrun.promise]);
  } finally {
    clearTimeout(timer);
  }
}

/** Like `valueWithin`, but throws an error with the message `late` once the time is over. */
export async function withinTime<T>(
  work: Promise<T>,
  milliseconds: number,
  late: string,
): Promise<T> {
  const value = await valueWithin(work, milliseconds);
  if (value === TIMED_OUT) throw new Error(late);
  return value;
}

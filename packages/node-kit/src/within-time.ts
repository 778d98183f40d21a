/**
 * The result of the work, or a failure with the message `late` once its time is over. The work itself
 * may go on.
 */
export async function withinTime<T>(
  work: Promise<T>,
  milliseconds: number,
  late: string,
): Promise<T> {
  const overrun = Promise.withResolvers<never>();
  const timer = setTimeout(() => overrun.reject(new Error(late)), milliseconds);
  try {
    return await Promise.race([work, overrun.promise]);
  } finally {
    clearTimeout(timer);
  }
}

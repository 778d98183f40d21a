/**
 * Awaits work that runs in the frame. Its failure becomes an `Error` of this page, and it fails when
 * the viewer is unloaded, since the promises of a removed frame never settle.
 */
export async function fromFrame<T>(unloaded: AbortSignal, work: () => T | Promise<T>): Promise<T> {
  unloaded.throwIfAborted();
  const ended = Promise.withResolvers<never>();
  const end = () => ended.reject(unloaded.reason);
  unloaded.addEventListener("abort", end);
  try {
    return await Promise.race([work(), ended.promise]);
  } catch (failure) {
    throw ownError(failure);
  } finally {
    unloaded.removeEventListener("abort", end);
  }
}

/** Recreates an error from the frame, because it fails `instanceof Error` outside it. */
export function ownError(failure: unknown): Error {
  if (failure instanceof Error) return failure;
  return new Error((failure as Error | undefined)?.message ?? String(failure), { cause: failure });
}

/**
 * Some page loads are started and not awaited: when one fails, the rejection that nobody handles ends
 * the app. The mark tells the crash report which load it was, without changing the error.
 */
const origins = new WeakMap<object, string>();

/** The origin labels of page loads. */
export const PAGE_LOAD_ORIGINS = [
  "main-window.loadURL",
  "chat-overlay.loadURL",
  "viewer.loadURL",
] as const;

type PageLoadOrigin = (typeof PAGE_LOAD_ORIGINS)[number];

/** Labels the promise's rejection reason with its origin. */
export function withRejectionOrigin<T>(promise: Promise<T>, origin: PageLoadOrigin): Promise<T> {
  return promise.catch((reason: unknown) => {
    if (typeof reason === "object" && reason !== null) origins.set(reason, origin);
    throw reason;
  });
}

/** The label that `withRejectionOrigin` has put on a reason. */
export function rejectionOriginOf(reason: unknown): string | undefined {
  return typeof reason === "object" && reason !== null ? origins.get(reason) : undefined;
}

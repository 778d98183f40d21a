/**
 * Reports the origin of frames that flood this document with messages, which any frame of the window
 * may send to any other. Removing the listeners would not help: the browser's work on each message is
 * what takes the time.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function startFloodGuard({ messagesPerSecond }: { messagesPerSecond: number }): void {
  // Documents that pages embed are of no concern to the app.
  if (window.parent !== window.top) return;
  const counts = new Map<string, number>();

  function count({ origin }: MessageEvent): void {
    if (origin === location.origin) return;
    // A timer that is due waits behind the messages that were sent before.
    if (counts.size === 0) setTimeout(() => counts.clear(), 1000);
    const sent = (counts.get(origin) ?? 0) + 1;
    counts.set(origin, sent);
    if (sent === messagesPerSecond) kyrPost(`~${origin}`);
  }

  addEventListener("message", count, true);
}

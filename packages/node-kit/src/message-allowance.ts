/**
 * Limits how many messages a sender may post. The returned function takes one off the allowance, and
 * returns whether it was covered. Everything that was sent during a standstill of the receiver arrives
 * when it ends, so the allowance grows with the seconds since it was last renewed.
 *
 * Also injected into pages as source text: it must not refer to anything outside itself.
 */
export function createMessageAllowance(messagesPerSecond: number): () => boolean {
  const MOST_SECONDS = 60;
  let renewedAt: number | undefined;
  let left = messagesPerSecond;
  return () => {
    const now = performance.now();
    renewedAt ??= now;
    const seconds = Math.floor((now - renewedAt) / 1000);
    if (seconds > 0) {
      renewedAt = now;
      left = messagesPerSecond * Math.min(seconds, MOST_SECONDS);
    }
    return --left >= 0;
  };
}

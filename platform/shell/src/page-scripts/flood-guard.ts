import type { createMessageAllowance } from "@kyr/node-kit/message-allowance.ts";

interface FloodGuardOptions {
  messagesPerSecond: number;
  createMessageAllowance: typeof createMessageAllowance;
}

/**
 * Reports the origin of frames that flood this document with messages, which any frame of the window
 * may send to any other. Removing the listeners would not help: the browser's work on each message is
 * what takes the time.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function startFloodGuard(options: FloodGuardOptions): void {
  // Documents that pages embed are of no concern to the app.
  if (window.parent !== window.top) return;
  const allowances = new Map<string, () => boolean>();

  function count({ origin }: MessageEvent): void {
    if (origin === location.origin) return;
    const takesMessage =
      allowances.get(origin) ?? options.createMessageAllowance(options.messagesPerSecond);
    allowances.set(origin, takesMessage);
    if (takesMessage()) return;
    allowances.delete(origin);
    kyrPost(`~${origin}`);
  }

  addEventListener("message", count, true);
}

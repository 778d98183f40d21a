import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";

/**
 * The pause between two states of a growing message, which is sent whole each time: ten times as long
 * as the page took for the last one, within these bounds.
 */
const SHORTEST_PAUSE_MS = 50;
const LONGEST_PAUSE_MS = 100;

type Send = (event: DesktopEvent) => Promise<unknown>;

/**
 * Sends one page its events in their order. Of a message that keeps changing, the page gets the
 * latest state only, and no further one before it has taken the last.
 */
export class EventOutbox {
  readonly #send: Send;
  /** The changed messages that wait, by job and message. */
  readonly #updates = new Map<string, DesktopEvent>();
  #sendings = 0;

  constructor(send: Send) {
    this.#send = send;
  }

  add(event: DesktopEvent): void {
    if (event.type === "chat-updated") {
      this.#updates.set(JSON.stringify([event.agentId, event.messageId]), event);
      if (this.#sendings === 0) void this.#sendUpdates();
      return;
    }
    // What follows may build on the changes, or undo them.
    void this.#sendUpdates();
    void this.#send(event);
  }

  async #sendUpdates(): Promise<void> {
    if (this.#updates.size === 0) return;
    const updates = [...this.#updates.values()];
    this.#updates.clear();
    this.#sendings++;
    const start = performance.now();
    await Promise.all(updates.map(this.#send));
    const pause = Math.max(SHORTEST_PAUSE_MS, 10 * (performance.now() - start));
    await new Promise((resolve) => setTimeout(resolve, Math.min(pause, LONGEST_PAUSE_MS)));
    this.#sendings--;
    if (this.#sendings === 0) void this.#sendUpdates();
  }
}

/*
 * Links pages to the main process by channel name. A call goes to its channel's one handler and
 * yields a result, while a sent value goes to the listeners and yields none.
 */
import { EventHub } from "../event-hub.ts";
import type { ShellPage } from "../page.ts";
import type { CallHandler, PageMessages } from "../page-messages.ts";

/** Routes the messages of pages to the handler and the listeners of their channel. */
export class MessageRouter implements PageMessages {
  readonly #handlers = new Map<string, CallHandler>();
  readonly #values = new EventHub<Record<string, { sender: ShellPage; value: unknown }>>();

  handle(channel: string, handler: CallHandler): void {
    // A later handler for the same channel replaces the earlier one.
    this.#handlers.set(channel, handler);
  }

  on(channel: string, listener: (sender: ShellPage, value: unknown) => void): () => void {
    return this.#values.on(channel, (sent) => listener(sent.sender, sent.value));
  }

  async answer(sender: ShellPage, channel: string, values: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    // Rejects the promise, which PageChannel reports to the page as a failure.
    if (!handler) throw new Error(`Nothing answers calls on "${channel}".`);
    return await handler(sender, ...values);
  }

  deliver(sender: ShellPage, channel: string, value: unknown): void {
    this.#values.emit(channel, { sender, value });
  }
}

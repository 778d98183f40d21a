import type { ShellPage } from "./page.ts";

/**
 * The main process's end of the messages between it and its pages. Values are copied as by a
 * structured clone; sending one that can't be, such as a function, throws. Messages arrive in
 * order.
 *
 * To send to a page, see `ShellPage.send`.
 */
export interface PageMessages {
  /**
   * Sets the handler for pages' calls on a channel, replacing an earlier one. If it throws, the
   * page's call rejects with the same message.
   */
  handle(channel: string, handler: CallHandler): void;
  /** Calls the listener with every value that a page sends on a channel. */
  on(channel: string, listener: (sender: ShellPage, value: unknown) => void): () => void;
}

export type CallHandler = (sender: ShellPage, ...values: unknown[]) => unknown;

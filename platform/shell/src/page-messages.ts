import type { ShellPage } from "./page.ts";

/**
 * The main process's end of the messages between it and its pages. Values are copied whole: records,
 * arrays, texts, numbers, booleans, null, absent values and byte arrays. What can't be copied, such
 * as a function, is refused where it is sent. Messages arrive in the order in which they were sent.
 *
 * To send to a page, see `ShellPage.send`.
 */
export interface PageMessages {
  /**
   * Answers the calls that pages make on a channel. What the handler throws rejects the page's call
   * with the same message. A later handler replaces an earlier one.
   */
  handle(channel: string, handler: CallHandler): void;
  /** Told of every value that a page sends on a channel. */
  on(channel: string, listener: (sender: ShellPage, value: unknown) => void): () => void;
}

export type CallHandler = (sender: ShellPage, ...values: unknown[]) => unknown;

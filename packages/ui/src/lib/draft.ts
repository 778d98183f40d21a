import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

/**
 * The unsent text of a composer. It lives outside React, so that typing renders the composer alone
 * and the text can outlast the chat window that shows it.
 */
export interface Draft {
  read(): string;
  subscribe(listener: () => void): () => void;
  set(text: string): void;
  /** Puts back a prompt that could not be sent, unless something has been typed since. */
  restore(text: string): void;
}

/** Makes an empty draft. */
export function createDraft(): Draft {
  let text = "";
  const listeners = new HandlerSet<[]>();
  const set = (next: string) => {
    text = next;
    listeners.call();
  };
  return {
    read: () => text,
    subscribe: (listener) => listeners.add(listener),
    set,
    restore(unsent) {
      if (text.trim() === "") set(unsent);
    },
  };
}

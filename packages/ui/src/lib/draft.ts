import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

/**
 * What a person is writing in one field. It lives outside React, so that typing renders that field
 * alone and the text can outlast the screen that shows it.
 */
export interface Draft {
  read(): string;
  subscribe(listener: () => void): () => void;
  set(text: string): void;
}

/** The drafts of one chat by field (see `typed-words.ts`). Each is the same object at every call. */
export type Drafts = (field: string) => Draft;

/** Makes an empty draft. */
export function createDraft(): Draft {
  let text = "";
  const listeners = new HandlerSet<[]>();
  return {
    read: () => text,
    subscribe: (listener) => listeners.add(listener),
    set(next) {
      text = next;
      listeners.call();
    },
  };
}

/** Makes drafts that last as long as whoever holds them. */
export function createDrafts(): Drafts {
  const drafts = new Map<string, Draft>();
  return (field) => {
    const draft = drafts.get(field) ?? createDraft();
    drafts.set(field, draft);
    return draft;
  };
}

import type { Draft } from "../../lib/draft.ts";

/**
 * The edit of a sent message. It is the text of a draft, so that it lasts as long as one: the first
 * line is the message's id, and the new words follow once the person has typed some.
 */
export interface MessageEdit {
  readonly messageId: string;
  readonly words?: string;
}

/** Undefined while no message is being edited. */
export function readEdit(draft: Draft): MessageEdit | undefined {
  const [messageId, ...lines] = draft.read().split("\n");
  if (!messageId) return undefined;
  return lines.length > 0 ? { messageId, words: lines.join("\n") } : { messageId };
}

/** Notes the edit; `undefined` ends it. */
export function noteEdit(draft: Draft, edit: MessageEdit | undefined): void {
  const { messageId = "", words } = edit ?? {};
  draft.set(words === undefined ? messageId : `${messageId}\n${words}`);
}

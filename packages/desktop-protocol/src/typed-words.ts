import { z } from "zod";

/**
 * Words that a person types for an agent. The main process keeps them by owner and field, and every
 * page that shows a field follows it there. Both sides exchange changes, because a text can be long.
 */

/** Owns the words on the new-task screen. All other owners are jobs, by their ids. */
export const NEW_TASK = "new-task";

/** The composer of a job or of the new task. Words whose own field has gone come here. */
export const MESSAGE_FIELD = "message";

const [EDIT, ANSWER, PAGE] = ["edit ", "answer ", "page "];

/** The field in which a sent message is edited. */
export const editField = (messageId: string): string => EDIT + messageId;

/** The field in which a question of the agent is answered. */
export const answerField = (requestId: string): string => ANSWER + requestId;

/** The forms on a page of the agent, by the hash of its HTML. */
export const pageField = (contentHash: string): string => PAGE + contentHash;

/** What an edit or an answer is for; nothing for other fields. */
export function subjectOf(
  field: string,
): { messageId: string } | { requestId: string } | undefined {
  if (field.startsWith(EDIT)) return { messageId: field.slice(EDIT.length) };
  if (field.startsWith(ANSWER)) return { requestId: field.slice(ANSWER.length) };
  return undefined;
}

/** A text with the number of changes that led to it, and who made the last one. */
export interface KeptText {
  text: string;
  revision: number;
  /** A page's own id, or "" for the main process. */
  writer: string;
}

export const NO_TEXT: KeptText = { text: "", revision: 0, writer: "" };

const TextChangeSchema = z.object({
  at: z.int().min(0),
  /** How many characters the new ones replace. */
  removed: z.int().min(0),
  inserted: z.string(),
});
export type TextChange = z.infer<typeof TextChangeSchema>;

export const FieldChangeSchema = z.object({
  owner: z.string(),
  field: z.string(),
  /** The revision that the change leads to. */
  revision: z.int().min(1),
  writer: z.string(),
  /** Who made the revision before. A page doesn't wait to hear whether its last change was taken. */
  follows: z.string(),
  change: TextChangeSchema,
});
export type FieldChange = z.infer<typeof FieldChangeSchema>;

/** The smallest change that makes one text of the other. */
export function changeBetween(before: string, after: string): TextChange {
  const shorter = Math.min(before.length, after.length);
  let at = 0;
  while (at < shorter && before[at] === after[at]) at++;
  let tail = 0;
  while (tail < shorter - at && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  return { at, removed: before.length - at - tail, inserted: after.slice(at, after.length - tail) };
}

export function withChange(text: string, { at, removed, inserted }: TextChange): string {
  return text.slice(0, at) + inserted + text.slice(at + removed);
}

/** Joins two texts that were written apart. */
export function joinedWords(first: string, second: string): string {
  return [first, second].filter((words) => words.trim() !== "").join("\n\n");
}

/** Joins what two writers made of one text, so that the words of neither are lost. */
export function mergedText(base: string, mine: string, theirs: string): string {
  if (mine === theirs || theirs === base) return mine;
  if (mine === base) return theirs;
  if (base === "") return joinedWords(theirs, mine);
  const [own, other] = [changeBetween(base, mine), changeBetween(base, theirs)];
  const [ownEnd, otherEnd] = [own.at + own.removed, other.at + other.removed];
  if (own.at < other.at && ownEnd <= other.at) return withChange(theirs, own);
  if (otherEnd <= own.at) {
    return withChange(theirs, { ...own, at: own.at - other.removed + other.inserted.length });
  }
  const at = Math.min(own.at, other.at);
  const removed = Math.max(ownEnd, otherEnd) - at;
  return withChange(base, { at, removed, inserted: other.inserted + own.inserted });
}

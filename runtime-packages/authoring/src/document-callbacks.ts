// These run in the editor as source text, so they may use nothing from outside their own bodies.
import type { Draft } from "@kyr/docx-model/draft.ts";
import type { BlockPath } from "./blocks.ts";
import type { FormattedPiece } from "./emphasis.ts";

/** What to replace: one of `find` and `regex` is set. With `regex`, the replacement may name groups. */
export interface ReplaceArg {
  find: string | null;
  regex: { source: string; flags: string } | null;
  replacement: string;
}

/** Where to reply: one of `index` (from 1) and `match` (a piece of the first comment) is set. */
export interface ReplyArg {
  index: number | null;
  match: string | null;
  text: string;
}

/** What to format, in which paragraph or cell. */
export interface FormatArg {
  path: BlockPath;
  pieces: FormattedPiece[];
}

/** The text of the comment that was replied to, and the author recorded for the reply. */
export interface ReplyResult {
  thread: string;
  author: string | null;
}

/** Replaces text throughout the document, and returns how many matches changed. */
export function replaceCallback(draft: Draft, { find, regex, replacement }: ReplaceArg) {
  if (!regex) return draft.replaceText(find!, replacement);
  const once = regex.flags.replace("g", "");
  return draft.replaceText(new RegExp(regex.source, `${once}g`), (matched) =>
    matched.replace(new RegExp(regex.source, once), replacement),
  );
}

/**
 * Replaces each of these texts by the one beside it, and returns how many matches changed. All at once, because
 * what one is replaced by may hold another.
 */
export function replaceEachCallback(draft: Draft, replacements: [find: string, by: string][]) {
  if (replacements.length === 0) return { count: 0 };
  const byText = new Map(replacements);
  const pattern = replacements.map(([find]) => RegExp.escape(find)).join("|");
  return draft.replaceText(new RegExp(pattern, "g"), (found) => byText.get(found)!);
}

/** Formats pieces of a paragraph, or of a cell with one, and returns how many; none if their text has changed. */
export function formatCallback(draft: Draft, { path, pieces }: FormatArg): number {
  const block = draft.body().content().blocklevels()[path.index];
  const cell = block?.type === "table" ? block.rows()[path.row!]?.cells()[path.cell!] : undefined;
  const paragraph = cell ? cell.blocklevels()[0] : block;
  if (paragraph?.type !== "paragraph") return 0;
  const view = paragraph.asTextView();
  const text = view.getPlainText();
  if (pieces.some(({ range, text: old }) => text.slice(range.begin, range.end) !== old)) return 0;
  for (const { range, formatting } of pieces) view.setFormatting(formatting, range);
  return pieces.length;
}

/** Adds a reply to one open comment thread. */
export function replyCallback(draft: Draft, { index, match, text }: ReplyArg): ReplyResult {
  const threads = draft.commentThreads().all({ status: "all" });

  function byNumber(number: number) {
    const found = threads[number - 1];
    if (found) return found;
    throw new Error(
      `there is no comment thread ${number}; the document has ${threads.length} (a thread given as digits is its number, not its text)`,
    );
  }

  function byText(piece: string) {
    const found = threads.filter(({ comment }) =>
      comment.text.toLowerCase().includes(piece.toLowerCase()),
    );
    if (found.length === 1) return found[0]!;
    const quoted = JSON.stringify(piece);
    throw new Error(
      found.length === 0
        ? `no comment thread's top-level comment contains ${quoted}`
        : `${found.length} comment threads contain ${quoted} — pass a longer substring or the thread's number`,
    );
  }

  const thread = index === null ? byText(match!) : byNumber(index);
  if (thread.resolved)
    throw new Error("that comment thread is resolved; a reply would add nothing");
  const reply = thread.reply(text);
  if (!reply) throw new Error("the engine refused the reply");
  return { thread: thread.comment.text, author: reply.author };
}

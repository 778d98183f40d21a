import type { Draft } from "@kyr/docx-model/draft.ts";
import type { EditCallback } from "./callback.ts";
import type { TransactionOptions } from "./engine-contract.ts";

/** Identifies the caller's own tracked changes for the guard. */
export interface EditRules {
  /** The name that the caller proposes under, without the prefix; null for a plain edit. */
  requested: string | null;
  host: string | null;
}

/** What crosses into the open editor with an edit. */
export interface EditorPayload {
  arg: unknown;
  options: TransactionOptions | null;
  rules: EditRules;
}

/**
 * Runs a callback, and throws when it has decided or altered another author's tracked change.
 * Runs in the editor as source text, so it may use nothing from outside its own body.
 */
export async function guardedEdit<Arg, Result>(
  draft: Draft,
  callback: EditCallback<Arg, Result>,
  arg: Arg,
  { requested, host }: EditRules,
): Promise<Result> {
  const own = host ?? (requested === null ? null : `AI - ${requested}`);

  // Some files reuse an id, so a change is identified by its id and its index among those that
  // share it.
  function snapshot() {
    const uses = new Map<string, number>();
    return draft
      .revisions()
      .all()
      .map(({ id, author, preview, anchors }) => {
        uses.set(id, (uses.get(id) ?? 0) + 1);
        const shown = anchors.reduce((sum, { text }) => sum + text.length, 0);
        return { key: `${uses.get(id)} ${id}`, id, author, preview, shown, pieces: anchors.length };
      });
  }

  const listed = (changes: ReturnType<typeof snapshot>) =>
    changes
      .map(({ author, id, preview }) => `${author ?? "an unnamed author"}'s ${id} ("${preview}")`)
      .join(", ");

  const before = snapshot();
  if (requested !== null) {
    const threads = draft.commentThreads().all();
    const comments = threads.flatMap(({ comment, replies }) => [comment, ...replies]);
    if ([...before, ...comments].some(({ author }) => author === requested)) {
      throw new Error(
        `propose(): "${requested}" already authors tracked changes or comments in this document, so a change under that name would read as theirs — nothing was changed. Pass a name of your own, such as "Document Assistant".`,
      );
    }
  }

  const result = await callback(draft, arg);

  const after = new Map(snapshot().map((change) => [change.key, change]));
  const theirs = before.filter(({ author }) => author === null || author !== own);
  const decided = theirs.filter(({ key }) => !after.has(key));
  if (decided.length > 0) {
    throw new Error(
      `this edit removes ${listed(decided)} — another author's tracked change, accepted, rejected or rewritten away — so nothing was changed. To counter it, leave it and propose your wording beside it: insert-block <doc> --after <id> <your clause> --propose <author>. Deciding their change is the person's call: only when they explicitly asked for it, run accept-revisions or reject-revisions with --include-others.`,
    );
  }
  const touched = theirs.filter(({ key, preview, shown, pieces }) => {
    const now = after.get(key)!;
    return now.preview !== preview || now.shown < shown || now.pieces > pieces;
  });
  if (touched.length > 0) {
    throw new Error(
      `this edit changes text inside ${listed(touched)} — another author's tracked change, so nothing was changed. Their wording stays theirs to accept or reject, so leave it and put yours beside it: insert-block <doc> --after <id> <your clause> --propose <author> for a counter-proposal, then reply in their comment thread: reply-comment <doc> <thread> <text> --propose <author>.`,
    );
  }
  return result;
}

/**
 * The script that runs a callback, guarded, on the open editor's document. It takes an
 * `EditorPayload`. Its variables have unusual names to avoid collisions with the callback's.
 */
export function editorTransactionSource(source: string): string {
  return `async (__context, __payload) => {
  const __callback = (${source});
  const __guard = (${guardedEdit});
  return __context.document.transaction(
    async ({ draft }) => ({
      commit: true,
      result: structuredClone(await __guard(draft, __callback, __payload.arg, __payload.rules)),
    }),
    __payload.options ?? undefined,
  );
}`;
}

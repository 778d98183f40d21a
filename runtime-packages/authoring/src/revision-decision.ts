import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { DecisionResult, Draft } from "@kyr/docx-model/draft.ts";
import { agentAuthor, hostAuthor } from "./author.ts";

/** What to do with tracked changes. */
export type Decision = "accept" | "reject";

/** Which tracked changes to decide; all when nothing is set. */
export interface RevisionFilter {
  ids?: readonly string[] | undefined;
  /** A recorded author, or the name that the caller proposed under. */
  author?: string | undefined;
}

/** `includeOthers` allows deciding changes that are not known to be the caller's. */
export interface DecisionOptions {
  includeOthers?: boolean | undefined;
}

interface DecisionRequest {
  decision: Decision;
  ids: readonly string[] | null;
  author: string | null;
  includeOthers: boolean;
  host: string | null;
  /** The label that `author` becomes as a name, or why it can't become one. */
  label: string | null;
  labelError: string | null;
}

/** The engine would not decide some of the changes, so none was decided. */
export class RevisionRefusedError extends Error {
  override readonly name = "RevisionRefusedError";
  readonly refusals: DecisionResult["refused"];

  constructor(decision: Decision, refusals: DecisionResult["refused"]) {
    const listed = refusals.map(({ id, reason }) => `"${id}" (${reason})`).join(", ");
    super(
      `${decision}Revisions(): the engine refused ${listed} — nothing was changed. Exclude them with a filter, or resolve them in the editor.`,
    );
    this.refusals = refusals;
  }
}

/** What crosses into the transaction for a decision. */
export function decisionRequest(
  decision: Decision,
  { ids, author }: RevisionFilter,
  { includeOthers }: DecisionOptions,
): DecisionRequest {
  const request: DecisionRequest = {
    decision,
    ids: ids ?? null,
    author: author ?? null,
    includeOthers: includeOthers === true,
    host: hostAuthor() ?? null,
    label: null,
    labelError: null,
  };
  if (request.host !== null) return request;
  try {
    return { ...request, label: agentAuthor(author) ?? null };
  } catch (error) {
    return { ...request, labelError: describeError(error) };
  }
}

/**
 * Accepts or rejects the requested changes, and throws when that would also decide another author's
 * change that was not requested. Runs in the editor as source text, so it may use nothing from
 * outside its own body.
 */
export function decideRevisions(draft: Draft, request: DecisionRequest): DecisionResult {
  const { decision, ids, host, label, labelError } = request;
  const changes = draft.revisions().all();
  const isAuthor = (name: string) => changes.some((change) => change.author === name);

  let { author } = request;
  let own = host;
  if (author !== null && !isAuthor(author)) {
    if (host === null && labelError !== null) throw new Error(labelError);
    if (host !== null || label === null || !isAuthor(label)) {
      throw new Error(
        `${decision}Revisions(): no pending tracked change is by "${author}" — nothing was changed. Yours are recorded as "${host ?? "AI - <the name you proposed under>"}".`,
      );
    }
    author = label;
    own = label;
  }

  const matching = new Set(
    changes
      .filter((change) => author === null || change.author === author)
      .map(({ id }) => id)
      .filter((id) => ids === null || ids.includes(id)),
  );
  // The engine decides by id, so another author's change that shares an id counts too.
  const theirs = changes.filter(
    (change) => matching.has(change.id) && (own === null || change.author !== own),
  );
  if (theirs.length > 0 && !request.includeOthers) {
    const listed = theirs.map((change) => `${change.author ?? "an unnamed author"}'s ${change.id}`);
    throw new Error(
      `${decision}Revisions(): ${listed.join(", ")} ${theirs.length === 1 ? "is" : "are"} not known to be yours — nothing was changed. To withdraw your own proposals, pass the name you proposed under as --author (filter.author). To counter another author's change, leave it and propose your wording beside it. Only when the person explicitly asked for another author's change to be ${decision}ed, pass --include-others ({ includeOthers: true }).`,
    );
  }
  const missing = (ids ?? []).filter((id) => !changes.some((change) => change.id === id));
  if (missing.length > 0) {
    throw new Error(
      `${decision}Revisions(): filter.ids named revision(s) not present in this document: ${missing.join(", ")} — nothing was changed. A silent no-op here would hide a stale or mistyped id.`,
    );
  }

  if (matching.size === 0) return { decided: [], refused: [] };
  const { decided, refused } = draft.revisions()[decision]({ ids: [...matching] });
  return { decided, refused: refused.map(({ id, reason }) => ({ id, reason })) };
}

/** The script that decides in the open editor. It commits only when the engine refused nothing. */
export const EDITOR_DECISION_SOURCE = `async (context, request) => {
  const decide = (${decideRevisions});
  return context.document.transaction(({ draft }) => {
    const result = decide(draft, request);
    return { commit: result.refused.length === 0, result };
  });
}`;

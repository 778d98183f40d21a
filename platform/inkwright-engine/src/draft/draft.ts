/*
 * Builds the object through which a transaction reads and edits a workspace: its text, fields,
 * tracked changes and comments. Reads compute their lists from the workspace's settled state at
 * the moment of the call, and turn paragraphs of the model into handles by way of
 * `workspace.refer`. Edits take the same state, have a function of the edits or model folders work
 * out a new one, and store it with `update` or `updateParagraph`. A list fetched earlier therefore
 * doesn't change with later edits and has to be fetched again.
 */
import { addReply } from "../edits/comments.ts";
import { type Decision, type DecisionResult, decideRevisions } from "../edits/decisions.ts";
import { globalPattern, replaceMatches } from "../edits/replace.ts";
import type { Anchor } from "../model/anchors.ts";
import { commentAnchorsOf, threadsOf } from "../model/comments.ts";
import { fieldsOf } from "../model/fields.ts";
import { bodyOf, storyPartsOf } from "../model/parts.ts";
import { plainTextOf } from "../model/pieces.ts";
import { type Revision, revisionsOf } from "../model/revisions.ts";
import { allParagraphsOf } from "../model/stories.ts";
import { containerHandle, paragraphHandle } from "./blocks.ts";
import type {
  AnchoredRange,
  CommentThread,
  Draft,
  DraftRevision,
  Revisions,
  ThreadStatus,
} from "./types.ts";
import type { Workspace } from "./workspace.ts";

/** The draft through which a transaction reads and changes a workspace. */
export function draftOf(workspace: Workspace): Draft {
  return {
    body: () => ({
      content: () => containerHandle(workspace, workspace.refer(bodyOf(workspace.structure))),
    }),
    headersAndFooters: () =>
      storyPartsOf(workspace.structure)
        .filter(({ kind }) => kind === "header" || kind === "footer")
        .map(({ root }) => containerHandle(workspace, workspace.refer(root))),
    revisions: () => revisionsHandle(workspace),
    commentThreads: () => ({ all: (filter) => threadHandles(workspace, filter?.status ?? "all") }),
    fields: () => ({
      all: () =>
        fieldsOf(workspace.settled()).map(({ type, instruction, isDeleted, anchors }) => ({
          definition: { type, instruction },
          isDeleted,
          anchor: { ranges: rangesOf(workspace, anchors) },
        })),
    }),
    replaceText(pattern, replacement) {
      const search = globalPattern(pattern);
      const replacementFor = typeof replacement === "function" ? replacement : () => replacement;
      // The count is gathered inside the callback and read after the loop, so `updateParagraph`
      // has to run that callback once and before it returns.
      let count = 0;
      for (const paragraph of allParagraphsOf(workspace.settled())) {
        workspace.updateParagraph(workspace.refer(paragraph), (old) => {
          const replaced = replaceMatches(old, search, replacementFor, workspace.editing);
          count += replaced.count;
          return replaced.paragraph;
        });
      }
      return { count };
    },
  };
}

function rangesOf(workspace: Workspace, anchors: readonly Anchor[]): AnchoredRange[] {
  // The offsets count characters of the paragraph's plain text and `end` is exclusive: 4 to 7 in
  // "one two" gives "two".
  return anchors.map(({ paragraph, begin, end }) => ({
    paragraph: paragraphHandle(workspace, workspace.refer(paragraph)),
    range: { begin, end },
    text: plainTextOf(paragraph).slice(begin, end),
  }));
}

function revisionsHandle(workspace: Workspace): Revisions {
  function decide(decision: Decision, ids: readonly string[]): DecisionResult {
    // The new state is split off and stored, so callers see only what was decided and refused. It
    // replaces the whole state, so nothing may edit the workspace between these two lines.
    const { state, ...result } = decideRevisions(workspace.settled(), decision, ids);
    workspace.update(() => state);
    return result;
  }
  return {
    all: () => revisionsOf(workspace.settled()).map((each) => revisionHandle(workspace, each)),
    accept: ({ ids }) => decide("accept", ids),
    reject: ({ ids }) => decide("reject", ids),
  };
}

function revisionHandle(workspace: Workspace, revision: Revision): DraftRevision {
  const { id, type, story, author, date, preview, anchors, scope, holder } = revision;
  // `holder` has three outcomes, and the order of the two spreads matters. A known holder wins
  // over the null set before it. Without one, the key is null for scopes other than a paragraph or
  // row, and left out for those two.
  return {
    id,
    type,
    story: { kind: story },
    author,
    date,
    preview,
    anchors: rangesOf(workspace, anchors),
    ...(scope !== "paragraph" && scope !== "row" && { holder: null }),
    ...(holder && {
      holder: {
        kind: holder.kind,
        paragraph: paragraphHandle(workspace, workspace.refer(holder.paragraph)),
      },
    }),
  };
}

function threadHandles(workspace: Workspace, status: ThreadStatus): CommentThread[] {
  // Checked at run time because the filter below would treat an unknown status as "open".
  if (!["all", "open", "resolved"].includes(status)) {
    throw new Error(
      `A thread's status is "all", "open" or "resolved", not ${JSON.stringify(status)}.`,
    );
  }
  const state = workspace.settled();
  const anchors = commentAnchorsOf(state);
  return threadsOf(state)
    .filter(({ resolved }) => status === "all" || resolved === (status === "resolved"))
    .map(({ comment, replies, resolved }) => ({
      id: comment.id,
      comment,
      replies: [...replies],
      resolved,
      anchor: { ranges: rangesOf(workspace, anchors.get(comment.id) ?? []) },
      // Blank text, or a thread that was resolved when it was listed, gives undefined and leaves
      // the workspace alone. The state is read anew for each reply, so several replies made from
      // one listing add up.
      reply(text) {
        if (resolved || text.trim() === "") return undefined;
        const content = { author: workspace.participant, text };
        const added = addReply(workspace.settled(), comment.id, content, workspace.editing);
        workspace.update(() => added.state);
        // The reply is looked up by its id in the new state, so the caller gets it in the same
        // form as a listed one.
        return threadsOf(added.state)
          .flatMap((thread) => thread.replies)
          .find(({ id }) => id === added.id);
      },
    }));
}

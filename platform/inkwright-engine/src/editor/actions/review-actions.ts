import {
  addComment,
  addReply,
  deleteComment,
  editComment,
  resolveThread,
} from "../../edits/comments.ts";
import { type Decision, decideRevisions } from "../../edits/decisions.ts";
import type { Comment, Thread } from "../../model/comments.ts";
import { plainTextOf } from "../../model/pieces.ts";
import { type Revision, revisionsOf } from "../../model/revisions.ts";
import type { PackageState } from "../../package/package.ts";
import { WORDS } from "../commands/deleting.ts";
import {
  caretAt,
  isCaret,
  isEverythingSelected,
  type Selection,
  selectedStretches,
} from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";
import type { Action, ActionContext, CommentChange, Question, Subject } from "./action.ts";
import {
  type Annotation,
  annotationsAt,
  annotationsOf,
  commentNow,
  revisionsAt,
} from "./annotations.ts";

/** The actions on comments and tracked changes. They work on what the selection touches. */
export const REVIEW_ACTIONS: Record<string, Action> = {
  "insert.comment": { label: "Add Comment", edits: true, run: askForComment },
  "comment.reply": threadAction("Reply to Comment", (context, thread) => {
    const subject = JSON.stringify(thread.comment);
    return askForText(context, "Reply", "Reply", subject, replyTo(context.session, thread));
  }),
  "comment.edit": threadAction("Edit Comment", (context, { comment }) =>
    askForEdit(context, comment),
  ),
  "comment.resolve": threadAction("Resolve Comment", ({ session }, thread) =>
    toggleResolved(session, thread),
  ),
  "comment.delete": threadAction("Delete Comment", ({ session }, { comment }) =>
    removeComment(session, comment),
  ),
  "revision.accept": revisionAction("Accept Change", "accept"),
  "revision.reject": revisionAction("Reject Change", "reject"),
};

/** Accepts or rejects tracked changes. Throws, and changes nothing, when one of them can't be decided. */
export function decide(session: Session, decision: Decision, revisions: readonly Revision[]): void {
  session.change((before) => {
    const { state, refused } = decideRevisions(
      before,
      decision,
      revisions.map(({ id }) => id),
    );
    if (refused[0]) throw new Error(`That change can't be ${decision}ed: ${refused[0].reason}.`);
    return state;
  });
}

/** Adds the person's reply to a thread, or a comment in its place if others have deleted it by then. */
export function replyTo(session: Session, { comment }: Thread): CommentChange {
  const commentInPlace = commentInPlaceOf(session, comment);
  return (state, editing, text) => {
    const now = commentNow(state, comment);
    return now
      ? addReply(state, now.id, { author: session.author, text }, editing).state
      : commentInPlace(state, editing, text);
  };
}

/** Resolves a thread, or opens a resolved one again. */
export function toggleResolved(session: Session, { comment, resolved }: Thread): void {
  session.change((state) => resolveThread(state, idNow(state, comment), !resolved));
}

/** Deletes a reply, or a comment with its replies. */
export function removeComment(session: Session, comment: Comment): void {
  session.change((state) => deleteComment(state, idNow(state, comment)));
}

/** Lets the person reword a comment or reply. It is written anew if others have deleted it by then. */
export function askForEdit(context: ActionContext, comment: Comment): Promise<void> {
  const commentInPlace = commentInPlaceOf(context.session, comment);
  const edit: CommentChange = (state, editing, text) => {
    if (text === comment.text) return state;
    const now = commentNow(state, comment);
    return now ? editComment(state, now.id, text) : commentInPlace(state, editing, text);
  };
  const subject = JSON.stringify(comment);
  return askForText(context, "Edit comment", "Save", subject, edit, comment.text);
}

function idNow(state: PackageState, comment: Comment): string {
  const now = commentNow(state, comment);
  if (!now) throw new Error("That comment is no longer in the document.");
  return now.id;
}

async function askForText(
  { controls, session }: ActionContext,
  title: string,
  submit: string,
  subject: Subject,
  change: CommentChange,
  value?: string,
): Promise<void> {
  const fields: Question["fields"] = [{ label: "Comment", kind: "lines", value }];
  const text = (await controls.ask({ title, submit, fields, subject, change }))?.[0]?.trim();
  if (!text) return;
  session.change((state, editing) => change(state, editing, text));
  // The words that the comment is about are still selected. Tab leads on to its card, and doesn't replace them.
  session.arrive();
}

/** Asks for a new comment on the selection. With an empty one, it is attached to the word at the caret. */
function askForComment(context: ActionContext): Promise<void> {
  const { session } = context;
  const selectionNow = session.holdSelection();
  const passageNow = () => selectedStretches({ ...session.snapshot, selection: selectionNow() });
  const change = commentOn(session, selectionNow);
  return askForText(context, "Add comment", "Comment", passageNow, change);
}

/** Adds a comment where another one stands now, also once that is gone. */
function commentInPlaceOf(session: Session, { id }: Comment): CommentChange {
  const { anchors = [] } =
    annotationsOf(session.snapshot.state).find(
      ({ thread }) => thread && [thread.comment, ...thread.replies].some((each) => each.id === id),
    ) ?? {};
  const [first, last] = [anchors[0], anchors.at(-1)];
  const passage = first && {
    anchor: { key: first.paragraph.key, offset: first.begin },
    head: { key: last!.paragraph.key, offset: last!.end },
  };
  return commentOn(session, session.holdSelection(passage));
}

/** Adds a comment on a selection. */
function commentOn(session: Session, selectionNow: () => Selection): CommentChange {
  return (state, editing, text) => {
    const stretches = selectedStretches({ ...session.snapshot, selection: selectionNow() });
    const [first, last] = [stretches[0], stretches.at(-1)];
    if (!first || !last) return state;
    const words = WORDS.segment(plainTextOf(first.paragraph));
    const word = isCaret(selectionNow())
      ? [first.begin, first.begin - 1]
          .map((at) => words.containing(at))
          .find((each) => each?.isWordLike)
      : undefined;
    const from = { key: first.paragraph.key, offset: word?.index ?? first.begin };
    const to = {
      key: last.paragraph.key,
      offset: word ? word.index + word.segment.length : last.end,
    };
    return addComment(state, from, to, { author: session.author, text }, editing).state;
  };
}

function threadAction(
  label: string,
  run: (context: ActionContext, thread: Thread) => unknown,
): Action {
  const threadAt = ({ session }: ActionContext) =>
    annotationsAt(session.snapshot).find(({ thread }) => thread && !thread.resolved)?.thread;
  return {
    label,
    edits: true,
    isAvailable: threadAt,
    run: (context) => run(context, threadAt(context)!),
  };
}

/**
 * An action on the narrowest change around the caret, on all changes that the selection touches, or
 * on all of the document, also those outside its text, when all text is selected.
 */
function revisionAction(label: string, decision: Decision): Action {
  const verb = label.split(" ")[0];
  const isAll = ({ session: { snapshot } }: ActionContext) => isEverythingSelected(snapshot);
  function changesAt(context: ActionContext): Annotation[] {
    const { snapshot } = context.session;
    const touched = isAll(context) ? annotationsOf(snapshot.state) : annotationsAt(snapshot);
    return touched
      .filter(({ changes }) => changes)
      .slice(0, isCaret(snapshot.selection) ? 1 : undefined);
  }
  return {
    label,
    edits: true,
    isAvailable: (context) => changesAt(context).length > 0,
    labelAt(context) {
      const { length } = changesAt(context);
      return length > 1 ? `${verb} ${isAll(context) ? "All" : length} Changes` : undefined;
    },
    run(context) {
      const { session } = context;
      const revisions = isAll(context)
        ? revisionsOf(session.snapshot.state)
        : changesAt(context).flatMap((each) => revisionsAt(session.snapshot, each));
      decide(session, decision, revisions);
      // The text was selected for its changes. What is typed next mustn't replace it.
      const { anchor } = session.snapshot.selection;
      session.select(caretAt(anchor.key, anchor.offset));
    },
  };
}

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
import type { Revision } from "../../model/revisions.ts";
import type { PackageState } from "../../package/package.ts";
import { WORDS } from "../commands/deleting.ts";
import { isCaret, isEverythingSelected, selectedStretches } from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";
import type { Action, ActionContext, Question, Subject } from "./action.ts";
import { type Annotation, annotationsAt, annotationsOf, commentNow } from "./annotations.ts";

/** The actions on comments and tracked changes. They work on what the selection touches. */
export const REVIEW_ACTIONS: Record<string, Action> = {
  "insert.comment": { label: "Add Comment", edits: true, run: askForComment },
  "comment.reply": threadAction("Reply to Comment", async (context, thread) => {
    const text = await askForText(context, "Reply", "Reply", JSON.stringify(thread.comment));
    if (text) reply(context.session, thread, text);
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

/** Adds the person's reply to a thread. */
export function reply(session: Session, { comment }: Thread, text: string): void {
  session.change(
    (state, editing) =>
      addReply(state, idNow(state, comment), { author: session.author, text }, editing).state,
  );
}

/** Resolves a thread, or opens a resolved one again. */
export function toggleResolved(session: Session, { comment, resolved }: Thread): void {
  session.change((state) => resolveThread(state, idNow(state, comment), !resolved));
}

/** Deletes a reply, or a comment with its replies. */
export function removeComment(session: Session, comment: Comment): void {
  session.change((state) => deleteComment(state, idNow(state, comment)));
}

/** Lets the person reword a comment or reply. */
export async function askForEdit(context: ActionContext, comment: Comment): Promise<void> {
  const subject = JSON.stringify(comment);
  const text = await askForText(context, "Edit comment", "Save", subject, comment.text);
  if (text && text !== comment.text)
    context.session.change((state) => editComment(state, idNow(state, comment), text));
}

function idNow(state: PackageState, comment: Comment): string {
  const now = commentNow(state, comment);
  if (!now) throw new Error("That comment is no longer in the document.");
  return now.id;
}

async function askForText(
  { controls }: ActionContext,
  title: string,
  submit: string,
  subject: Subject,
  value?: string,
) {
  const fields: Question["fields"] = [{ label: "Comment", kind: "lines", value }];
  return (await controls.ask({ title, submit, fields, subject }))?.[0]?.trim();
}

/** Asks for a new comment on the selection. With an empty one, it is attached to the word at the caret. */
async function askForComment(context: ActionContext): Promise<void> {
  const { session } = context;
  const selectionNow = session.holdSelection();
  const passageNow = () => selectedStretches({ ...session.snapshot, selection: selectionNow() });
  const text = await askForText(context, "Add comment", "Comment", passageNow);
  const stretches = passageNow();
  const [first, last] = [stretches[0], stretches.at(-1)];
  if (!text || !first || !last) return;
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
  session.change(
    (state, editing) =>
      addComment(state, from, to, { author: session.author, text }, editing).state,
  );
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
    run: (context) =>
      decide(
        context.session,
        decision,
        changesAt(context).flatMap(({ changes = [] }) =>
          changes.flatMap(({ revisions }) => revisions),
        ),
      ),
  };
}

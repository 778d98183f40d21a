/*
 * Builds the DOM of a review card, either for a comment thread with its replies or for a group of
 * tracked changes. Both kinds share one frame, a pin button followed by the content, and one
 * heading with author, date and buttons. Presses go through the context's `attempt` to the
 * session, so a card never edits the document itself. `Margin` compares signatures to decide when
 * a card must be drawn anew, and finds unsent replies by the text left in a card's textarea.
 */
import type { Comment, Thread } from "../../model/comments.ts";
import { deletionOf, OBJECT_CHARACTER, type Piece, piecesOf } from "../../model/pieces.ts";
import type { RevisionType } from "../../model/revisions.ts";
import { descendant } from "../../xml/tree.ts";
import type { ActionContext } from "../actions/action.ts";
import type { Annotation } from "../actions/annotations.ts";
import { type Change, newPlaceOf } from "../actions/changes.ts";
import {
  askForEdit,
  decide,
  removeComment,
  replyTo,
  toggleResolved,
} from "../actions/review-actions.ts";
import type { Attempt } from "../commands/session.ts";
import { create, icon, iconButton } from "./dom.ts";
import type { IconName } from "./icons.ts";
import { onSubmit } from "./popups.ts";

/** What a card needs to draw itself and to act. */
export interface CardContext extends ActionContext {
  colorOf(author: string | null): string | undefined;
  readonly attempt: Attempt;
  focusText(): void;
}

/**
 * Typed by `RevisionType`, so a new type doesn't compile until it has a verb here. Moves and style
 * changes are worded in `verbOf` instead.
 */
const VERBS: Record<RevisionType, string> = {
  insertion: "Inserted",
  deletion: "Deleted",
  "run-properties-change": "Formatted",
  "paragraph-properties-change": "Formatted paragraph",
  "numbering-change": "Changed numbering",
  "table-cell-insertion": "Inserted cell",
  "table-cell-deletion": "Deleted cell",
  "table-cell-merge": "Merged cells",
  "table-cell-properties-change": "Formatted cell",
  "table-properties-change": "Formatted table",
  "table-grid-change": "Changed columns",
  "section-properties-change": "Changed page setup",
};

/**
 * Other stories have no entry. The lookup then gives undefined, which `create` skips, so the
 * summary ends without a place.
 */
const STORY_NAMES: Record<string, string> = {
  header: " in the header",
  footer: " in the footer",
  textbox: " in a text box",
};
const QUOTE_LENGTH = 90;
/** The length of the words that tell a card from others of the same author. */
const NAME_LENGTH = 40;
const DATES = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

/** Text that changes exactly when an annotation's card has to be drawn anew. */
export function cardSignature(
  { thread, changes }: Annotation,
  { colorOf }: Pick<CardContext, "colorOf">,
): string {
  // `Margin` keeps the old element as long as this string is equal. Whatever a card shows must
  // therefore be reflected here, including colours, which can change while the document stays the
  // same.
  return JSON.stringify(
    thread
      ? [thread, ...[thread.comment, ...thread.replies].map(({ author }) => colorOf(author))]
      : changes.map(({ revisions, preview, scope, author }) => [
          revisions.map(({ id }) => id),
          preview,
          scope,
          colorOf(author),
        ]),
  );
}

/** The id of an annotation's card, by which the commented passage names it. */
export function cardId({ id }: Annotation): string {
  // `aria-details` takes a list of ids separated by spaces, so an id with a space would be read as
  // several. "a b" becomes "card-a-b".
  return `card-${id.replaceAll(" ", "-")}`;
}

/** Draws the card of a thread or a tracked change. */
export function drawCard(annotation: Annotation, context: CardContext): HTMLElement {
  const { thread, changes } = annotation;
  // Without a thread, an annotation must hold at least one change.
  const author = thread ? thread.comment.author : changes[0]!.author;
  const content = thread ? threadContent(thread, context) : changeContent(changes, context);
  // The last element of a change's content is its summary paragraph, so the label reads like the
  // visible text.
  const said = thread ? thread.comment.text : content.at(-1)!.textContent;
  const label = `${thread ? "Comment" : "Change"} by ${author ?? "an unnamed author"}: ${beginningOf(said)}`;
  const card = create(
    "article",
    {
      id: cardId(annotation),
      class: thread?.resolved ? "card resolved" : "card",
      "aria-label": label,
      style: `--author:${context.colorOf(author)}`,
    },
    create(
      "button",
      { type: "button", class: "pin", title: label, "aria-label": `Show ${label}` },
      icon(thread ? "comment" : "edit"),
    ),
    create("div", { class: "content" }, ...content),
  );
  // Screen readers say only "Accept" for each of these buttons. The description adds what would be accepted.
  for (const each of card.querySelectorAll(":is(header, footer) button"))
    each.ariaDescribedByElements = [each.closest("section, .content")!.querySelector("p")!];
  return card;
}

/**
 * Its press moves the focus to the text, where the key for undoing it works and Tab leads on to the next card. The
 * second press of a double click doesn't count, as the next card may have come under the pointer.
 */
function button(
  name: IconName,
  label: string,
  { session, attempt, focusText }: CardContext,
  work: () => unknown,
): HTMLElement {
  return iconButton(name, label, ({ detail }) => {
    // `detail` counts the clicks of a pointer and is 0 for a press by keyboard, which thus gets
    // through.
    if (detail > 1) return;
    // Comes before the work, so that work which sets the focus itself has the last word.
    focusText();
    attempt(work);
    session.arrive();
  });
}

function heading(
  author: string | null,
  date: string | null,
  context: CardContext,
  buttons: HTMLElement[],
): HTMLElement {
  // A missing date becomes an invalid one, whose time is NaN, and the heading then leaves out the
  // time.
  const time = new Date(date ?? "");
  const name = author ?? "Unnamed author";
  // Overrides the colour inherited from the card, which is that of the thread's first author, so
  // each reply shows its own author's.
  return create(
    "header",
    { style: `--author:${context.colorOf(author)}` },
    create(
      "div",
      {},
      create("b", { title: name }, name),
      !Number.isNaN(time.getTime()) && create("time", {}, DATES.format(time)),
    ),
    ...buttons,
  );
}

function changeContent(changes: readonly Change[], context: CardContext): HTMLElement[] {
  // Another author may have deleted all that was inserted.
  const isLeft = ({ preview, scope }: Change) => preview !== "" || scope !== "text";
  const moved = newPlaceOf(changes);
  // A move is told as one change. If nothing is left to show, the first change still gives the
  // words: an insertion with an empty preview reads "Inserted text".
  const [first = changes[0]!, second] = moved ? [moved] : changes.filter(isLeft);
  // Taken from all changes, also those that the summary passes over, so that Accept and Reject
  // settle the whole group.
  const revisions = changes.flatMap((change) => change.revisions);
  const buttons = [
    button("accept", "Accept", context, () => decide(context.session, "accept", revisions)),
    button("close", "Reject", context, () => decide(context.session, "reject", revisions)),
  ];
  const isSameText = second?.preview === first.preview;
  // With a blank preview nothing is quoted, as `verbOf` then names the thing itself.
  const what = second
    ? isSameText && holdsField(second)
      ? ["Redirected ", quote(second)]
      : ["Replaced ", quote(first), " with ", quote(second)]
    : [verbOf(first), first.preview.trim() ? quote(first) : ""];
  return [
    heading(first.author, revisions[0]!.date, context, buttons),
    create("p", { class: "summary" }, ...what, STORY_NAMES[revisions[0]!.story]),
  ];
}

/** A reference that leads elsewhere may read the same. */
function holdsField({ revisions }: Change): boolean {
  return revisions.some(({ marks }) => marks.some((mark) => descendant(mark, "w:instrText")));
}

function verbOf({ type, scope, preview, move }: Change): string {
  // The trailing space in some results below is for the quote that may follow. A blank insertion
  // or deletion gets a noun instead: a preview of " " gives "Inserted space".
  const verb = move === undefined ? VERBS[type] : "Moved";
  if (scope === "style") return "Changed style ";
  if (scope === "row") return `${verb} row `;
  if (scope === "control") return `${verb} content control`;
  if (preview.trim() !== "" || (type !== "insertion" && type !== "deletion")) return `${verb} `;
  return `${verb} ${scope === "paragraph" ? "paragraph break" : preview ? "space" : "text"}`;
}

function quote(change: Change): HTMLElement {
  const objects = objectsIn(change);
  // Each object character takes the next piece, so `objectsIn` must give them in the preview's
  // order. With a footnote between "a" and "b", the result is "a[footnote]b". Anything else, or no
  // piece at all, shows as a box.
  const words = change.preview.replaceAll(OBJECT_CHARACTER, () => {
    const type = objects.shift()?.type;
    return type === "footnote" || type === "endnote" ? `[${type}]` : "▣";
  });
  return create("q", {}, beginningOf(words, QUOTE_LENGTH));
}

/** The notes, pictures and shapes in a change's preview, in order. */
function objectsIn({ revisions, type }: Change): Piece[] {
  // Only pieces wholly inside an anchor count. Deleted pieces are left out of an insertion, or
  // they would be paired with the wrong characters of the preview.
  return revisions
    .flatMap(({ anchors }) => anchors)
    .flatMap(({ paragraph, begin, end }) =>
      piecesOf(paragraph).filter((piece) => piece.begin >= begin && piece.end <= end),
    )
    .filter((piece) => piece.text === OBJECT_CHARACTER)
    .filter((piece) => type !== "insertion" || !deletionOf(piece));
}

function beginningOf(words: string, length = NAME_LENGTH): string {
  // White space is collapsed before measuring, so line breaks and runs of spaces don't use up the
  // length. At the default of 40, a text of 41 characters keeps 40 and gains an ellipsis.
  const text = words.replace(/\s+/g, " ").trim();
  return text.length > length ? `${text.slice(0, length)}…` : text;
}

function threadContent(thread: Thread, context: CardContext): HTMLElement[] {
  const { session } = context;
  const reply = replyTo(session, thread);
  const input = create("textarea", {
    "aria-label": "Reply",
    placeholder: "Reply…",
    dir: "auto",
    rows: "1",
    required: true,
  });
  // A blank draft sends nothing. The field is emptied last, so a draft outlives a change that
  // throws.
  const sendReply = () => {
    const text = input.value.trim();
    if (text) session.change((state, editing) => reply(state, editing, text));
    input.value = "";
  };
  const resolve = button(
    thread.resolved ? "undo" : "accept",
    thread.resolved ? "Reopen" : "Resolve",
    context,
    () => {
      // Resolving also sends what has been typed, since a resolved card has no reply field. On
      // reopening, the field is empty and nothing is sent.
      sendReply();
      toggleResolved(session, thread);
    },
  );
  // Each comment has a section of its own, with its text in the only paragraph. The buttons'
  // descriptions and `counterpartIn` in the margin look the text up that way.
  const entry = (comment: Comment) =>
    create(
      "section",
      {},
      heading(
        comment.author,
        comment.createdAt,
        context,
        comment === thread.comment ? [resolve] : [],
      ),
      create("p", { dir: "auto" }, comment.text),
      create(
        "footer",
        {},
        button("edit", "Edit", context, () => askForEdit(context, comment)),
        button("delete", "Delete", context, () => {
          // Text in the field would make `Margin` keep the card although its thread is gone.
          if (comment === thread.comment) input.value = "";
          removeComment(session, comment);
        }),
      ),
    );
  const entries = [thread.comment, ...thread.replies].map(entry);
  if (thread.resolved) return entries;
  // The button has no type, so it submits the form.
  const form = create("form", {}, input, create("button", { class: "labelled primary" }, "Reply"));
  onSubmit(form, () => context.attempt(sendReply));
  return [...entries, form];
}

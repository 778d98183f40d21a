import { splitParagraph } from "../../edits/blocks.ts";
import type { Editing } from "../../edits/editing.ts";
import {
  formatParagraph,
  formatRange,
  formattingChange,
  hasOwnMark,
  lookOfText,
  type PropertiesChange,
  withMarkLike,
  withMissing,
  withValue,
} from "../../edits/formatting.ts";
import type { Content } from "../../edits/leaves.ts";
import { withoutOrphanedNotes } from "../../edits/notes.ts";
import { updateElement } from "../../edits/rewrite.ts";
import { type Edited, insertContent, insertText, replaceRange } from "../../edits/text.ts";
import type { Span } from "../../formats/outline.ts";
import { listReaderOf } from "../../model/numbering.ts";
import { piecesOf, plainTextOf } from "../../model/pieces.ts";
import { propertyValue } from "../../model/properties.ts";
import { styleIdOf, styleSheetOf } from "../../model/styles.ts";
import type { PackageState } from "../../package/package.ts";
import { without, type XmlElement } from "../../xml/tree.ts";
import { deleteSelection } from "./deleting.ts";
import { leaveList } from "./formatting.ts";
import {
  type Command,
  caretAt,
  isCaret,
  isHidden,
  type Snapshot,
  selectedStretches,
  storyAround,
} from "./selection.ts";

/** Types text over the selection. `formatting` is what the person chose at the caret before. */
export function typeText(text: string, formatting?: PropertiesChange): Command {
  return (snapshot, editing) => {
    const formatted = (edited: Edited) =>
      formatting
        ? { ...edited, paragraph: formatRange(edited.paragraph, edited.range, formatting, editing) }
        : edited;
    const [only, ...others] = selectedStretches(snapshot);
    if (!only || others.length > 0 || isCaret(snapshot.selection)) {
      return editAtCaret(snapshot, editing, (paragraph, offset) => {
        const inserted = insertText(paragraph, { offset, side: "after" }, text, editing);
        const look = lookFromAbove(snapshot.state, paragraph, editing);
        if (!look) return formatted(inserted);
        const takeOver: PropertiesChange = (properties) => withMissing(properties, look);
        const alike = formatRange(inserted.paragraph, inserted.range, takeOver, editing);
        return formatted({ ...inserted, paragraph: alike });
      });
    }
    const replaced = replaceRange(only.paragraph, only, text, editing);
    const { paragraph, range } = formatted(madeVisible(snapshot.state, replaced, editing));
    const state = withoutOrphanedNotes(
      snapshot.state,
      updateElement(snapshot.state, paragraph.key, () => paragraph),
    );
    return { state, selection: caretAt(paragraph.key, range.end) };
  };
}

/** Puts a break or a picture in the place of the selection. */
export function typeContent(content: Content): Command {
  return (snapshot, editing) =>
    editAtCaret(snapshot, editing, (paragraph, offset) =>
      insertContent(paragraph, { offset, side: "after" }, [content], editing),
    );
}

/** Splits the paragraph at the selection, and puts the caret at the start of the second half. */
export const splitAtCaret: Command = (snapshot, editing) => pasteLines([[], []])(snapshot, editing);

/**
 * Handles Enter. Ends a list on an empty item, and after a heading continues in the heading's
 * follow-on style.
 */
export const breakParagraph: Command = (snapshot, editing) => {
  const { state } = snapshot;
  const [caret] = selectedStretches(snapshot);
  if (!caret) return undefined;
  if (
    isCaret(snapshot.selection) &&
    plainTextOf(caret.paragraph) === "" &&
    listReaderOf(state)(caret.paragraph)
  ) {
    return leaveList(snapshot, editing);
  }
  const split = splitAtCaret(snapshot, editing);
  if (!split) return undefined;
  const before = piecesOf(caret.paragraph).filter(({ begin }) => begin < caret.begin);
  const restyle = (second: XmlElement) => {
    if (plainTextOf(second) !== "") return second;
    const restyled = inFollowingStyle(state, second, editing);
    const isUntracked = editing.author === null || hasOwnMark(second, editing);
    return restyled === second && isUntracked ? withMarkLike(second, before, editing) : restyled;
  };
  return { ...split, state: updateElement(split.state, split.selection.head.key, restyle) };
};

/**
 * What the first text of a paragraph takes over from the one that it was split from in review mode. Its
 * mark is the old one, and formatting that would be a tracked change of its own.
 */
function lookFromAbove(
  state: PackageState,
  paragraph: XmlElement,
  editing: Editing,
): XmlElement[] | undefined {
  if (editing.author === null || plainTextOf(paragraph) !== "") return undefined;
  const story = storyAround(state, paragraph.key);
  const above = story[story.indexOf(paragraph) - 1];
  const isSplit = above && hasOwnMark(above, editing) && styleIdOf(above) === styleIdOf(paragraph);
  return isSplit ? lookOfText(piecesOf(above)) : undefined;
}

/** Puts lines of text in the place of the selection, each but the last ending a paragraph. */
export function pasteLines(lines: readonly (readonly Span[])[]): Command {
  return (snapshot, editing) => {
    const cleared = deleteSelection(snapshot, editing);
    const [caret] = selectedStretches(cleared);
    if (!caret) return undefined;
    const finished: XmlElement[] = [];
    let current = caret.paragraph;
    let offset = caret.begin;
    lines.forEach((spans, index) => {
      if (index > 0) {
        const [first, second] = splitParagraph(current, offset, editing);
        finished.push(first);
        [current, offset] = [second, 0];
      }
      ({ paragraph: current, offset } = insertSpans(
        cleared.state,
        current,
        offset,
        spans,
        editing,
      ));
    });
    return {
      state: updateElement(cleared.state, caret.paragraph.key, () => [...finished, current]),
      selection: caretAt(current.key, offset),
    };
  };
}

/** All text goes in first, so that one span's emphasis doesn't pass on to the next. */
function insertSpans(
  state: PackageState,
  paragraph: XmlElement,
  offset: number,
  spans: readonly Span[],
  editing: Editing,
) {
  if (spans.length === 0) return { paragraph, offset };
  const text = spans.map((span) => span.text).join("");
  const inserted = madeVisible(
    state,
    insertText(paragraph, { offset, side: "after" }, text, editing),
    editing,
  );
  let formatted = inserted.paragraph;
  let { begin } = inserted.range;
  for (const { text, ...emphasis } of spans) {
    const end = Math.min(begin + text.length, inserted.range.end);
    formatted = formatRange(formatted, { begin, end }, formattingChange(emphasis), editing);
    begin = end;
  }
  return { paragraph: formatted, offset: inserted.range.end };
}

/** What makes new text visible if a style hides it: that of the text beside it, or the paragraph's. */
const UNHIDING: readonly PropertiesChange[] = [
  (properties) => without(properties, "w:rStyle"),
  (properties) => withValue(properties, "w:vanish", 0),
];

/** Takes from new text what would hide it from the person who types. */
function madeVisible(state: PackageState, edited: Edited, editing: Editing): Edited {
  if (editing.seesHiddenText) return edited;
  const { range } = edited;
  const isUnseen = (paragraph: XmlElement) =>
    piecesOf(paragraph).some(
      (piece) =>
        piece.begin < range.end && piece.end > range.begin && isHidden(state, paragraph, piece),
    );
  const paragraph = UNHIDING.reduce(
    (current, change) =>
      isUnseen(current) ? formatRange(current, range, change, editing) : current,
    edited.paragraph,
  );
  return { ...edited, paragraph };
}

function editAtCaret(
  snapshot: Snapshot,
  editing: Editing,
  edit: (paragraph: XmlElement, offset: number) => Edited,
): Snapshot | undefined {
  const cleared = deleteSelection(snapshot, editing);
  const [caret] = selectedStretches(cleared);
  if (!caret) return undefined;
  const edited = edit(caret.paragraph, caret.begin);
  const { paragraph, range } = madeVisible(cleared.state, edited, editing);
  return {
    state: updateElement(cleared.state, paragraph.key, () => paragraph),
    selection: caretAt(paragraph.key, range.end),
  };
}

function inFollowingStyle(
  state: PackageState,
  paragraph: XmlElement,
  editing: Editing,
): XmlElement {
  const styles = styleSheetOf(state);
  const style = styles.chain("paragraph", styleIdOf(paragraph)).at(-1);
  const usual = styles.chain("paragraph", undefined).at(-1)?.id;
  const next =
    propertyValue(style?.element, "w:next") ??
    (/^heading \d$/i.test(style?.name ?? "") ? usual : style?.id);
  if (next === style?.id) return paragraph;
  return formatParagraph(
    paragraph,
    (properties) => withValue(properties, "w:pStyle", next === usual ? null : (next ?? null)),
    editing,
  );
}

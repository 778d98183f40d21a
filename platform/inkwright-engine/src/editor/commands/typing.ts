import { containerOf, isGone, splitParagraph } from "../../edits/blocks.ts";
import { deleteContent, type Edited } from "../../edits/deletions.ts";
import type { Editing } from "../../edits/editing.ts";
import { showsPlaceholder } from "../../edits/enclosures.ts";
import {
  formatParagraph,
  formatRange,
  hasOwnMark,
  lookOfText,
  type PropertiesChange,
  withMarkLike,
  withMissing,
  withValue,
} from "../../edits/formatting.ts";
import { contentOfText } from "../../edits/leaves.ts";
import { withoutOrphanedNotes } from "../../edits/notes.ts";
import { updateElement } from "../../edits/rewrite.ts";
import { type FormattedContent, replaceContent } from "../../edits/text.ts";
import { blocksOf, paragraphsOf } from "../../model/blocks.ts";
import { listReaderOf } from "../../model/numbering.ts";
import { insertionOf, piecesOf, plainTextOf } from "../../model/pieces.ts";
import { markPropertiesOf, propertyValue, updateMark } from "../../model/properties.ts";
import { locate, mustLocate } from "../../model/stories.ts";
import { styleIdOf, styleSheetOf } from "../../model/styles.ts";
import type { PackageState } from "../../package/package.ts";
import { child, without, type XmlElement } from "../../xml/tree.ts";
import { deleteSelection } from "./deleting.ts";
import { indent, leaveList } from "./formatting.ts";
import {
  type Command,
  caretAt,
  isCaret,
  isHidden,
  type Snapshot,
  selectedStretches,
  withWholeChoices,
} from "./selection.ts";

/** Types text over the selection. `formatting` is what the person chose at the caret before. */
export function typeText(text: string, formatting?: PropertiesChange): Command {
  return typeContent(contentOfText(text), formatting);
}

/** Puts content, such as a break or a picture, in the place of the selection. */
export function typeContent(
  content: readonly FormattedContent[],
  formatting?: PropertiesChange,
): Command {
  return (snapshot, editing) => {
    const typed = replaceSelection(snapshot, editing, content, formatting);
    return (
      typed && { state: typed.state, selection: caretAt(typed.paragraph.key, typed.range.end) }
    );
  };
}

/** Splits the paragraph at the selection, and puts the caret at the start of the second half. */
export function splitAtCaret(
  snapshot: Snapshot,
  editing: Editing,
  isNewInFront?: boolean,
): Snapshot | undefined {
  const { state, selection } = deleteSelection(snapshot, editing);
  const [caret] = selectedStretches({ state, selection });
  if (!caret) return undefined;
  const halves = splitParagraph(caret.paragraph, caret.begin, editing, isNewInFront);
  return {
    state: updateElement(state, caret.paragraph.key, () => halves),
    selection: caretAt(halves[1].key, 0),
  };
}

/**
 * Handles Enter. An empty item goes up a level, and leaves the list from the top one. After a heading, the
 * text continues in the heading's follow-on style. `isNewInFront` says that all before the caret was written in
 * front of an older paragraph.
 */
export function breakParagraph(
  snapshot: Snapshot,
  editing: Editing,
  isNewInFront?: boolean,
): Snapshot | undefined {
  const { state } = snapshot;
  const [caret] = selectedStretches(snapshot);
  if (!caret) return undefined;
  const item = listReaderOf(state)(caret.paragraph);
  if (item && isCaret(snapshot.selection) && plainTextOf(caret.paragraph) === "") {
    const moved = item.level > 0 ? indent(-1)(snapshot, editing) : undefined;
    return moved && moved.state !== state ? moved : leaveList(snapshot, editing);
  }
  const split = splitAtCaret(snapshot, editing, isNewInFront);
  if (!split) return undefined;
  const before = piecesOf(caret.paragraph).filter(({ begin }) => begin < caret.begin);
  const restyle = (second: XmlElement) => {
    if (plainTextOf(second) !== "") return second;
    const restyled = inFollowingStyle(state, second, editing);
    const isUntracked = editing.author === null || hasOwnMark(second, editing);
    return restyled === second && isUntracked ? withMarkLike(second, before, editing) : restyled;
  };
  return { ...split, state: updateElement(split.state, split.selection.head.key, restyle) };
}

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
  const blocks = blocksOf(containerOf(state, paragraph.key));
  const above = blocks[blocks.indexOf(paragraph) - 1];
  const isSplit = above && hasOwnMark(above, editing) && styleIdOf(above) === styleIdOf(paragraph);
  return isSplit ? lookOfText(piecesOf(above)) : undefined;
}

const withoutStyle: PropertiesChange = (properties) => without(properties, "w:rStyle");

/** What makes new text visible if a style hides it: that of the text beside it, or the paragraph's. */
const UNHIDING: readonly PropertiesChange[] = [
  withoutStyle,
  (properties) => withValue(properties, "w:vanish", 0),
];

/** Takes from new text what would hide it from the person who types. */
function madeVisible(state: PackageState, edited: Edited, editing: Editing): Edited {
  if (editing.seesHiddenText) return edited;
  const { range } = edited;
  const isUnseen = (paragraph: XmlElement) => {
    const pieces = piecesOf(paragraph).filter(
      ({ begin, end }) => begin < range.end && end > range.begin,
    );
    // One piece of each run is enough, as a long listing can be a single run of many pieces.
    const ofEachRun = new Map(pieces.map((piece) => [piece.run, piece])).values();
    return ofEachRun.some((piece) => isHidden(state, paragraph, piece));
  };
  const paragraph = UNHIDING.reduce(
    (current, change) =>
      isUnseen(current) ? formatRange(current, range, change, editing) : current,
    edited.paragraph,
  );
  return { ...edited, paragraph };
}

/**
 * The document in which text that is written outright at the selection outlives the rejection of the proposed paragraph
 * around it, as a paragraph of its own. One that was begun with Enter behind another has its mark there.
 */
function withLastingMark(snapshot: Snapshot): PackageState {
  const { state } = snapshot;
  const paragraph = selectedStretches(snapshot)[0]?.paragraph;
  const hasProposedMark = (block: XmlElement) =>
    child(markPropertiesOf(block), "w:ins") !== undefined;
  const isProposed = (block: XmlElement) =>
    block.name === "w:p" && piecesOf(block).every((piece) => !piece.text || insertionOf(piece));
  if (!paragraph || !isProposed(paragraph)) return state;
  const blocks = blocksOf(containerOf(state, paragraph.key));
  const above = blocks
    .slice(0, blocks.indexOf(paragraph))
    .findLast((block) => !isProposed(block) || !hasProposedMark(block));
  const lasting = above && hasProposedMark(above) ? above : paragraph;
  return hasProposedMark(lasting)
    ? updateElement(state, lasting.key, (old) =>
        updateMark(old, (properties) => without(properties, "w:ins")),
      )
    : state;
}

/**
 * The document in which the paragraph at the selection stays one if all of it was deleted: what is written there would
 * otherwise join the next one once the deletion is accepted. At its start it should, because that is where the caret
 * is after somebody has deleted backwards from there.
 */
export function withKeptMark({ state, selection }: Snapshot): PackageState {
  const [chosen] = selectedStretches({ state, selection });
  return chosen && chosen.end > 0 && isGone(chosen.paragraph)
    ? updateElement(state, chosen.paragraph.key, (old) =>
        updateMark(old, (properties) => without(properties, "w:del")),
      )
    : state;
}

/**
 * Who selects a part of a prompt of several paragraphs, or just clicks into it, has selected all of it. In a prompt of
 * several cells, each is filled in for itself.
 */
function withWholePrompt(snapshot: Snapshot): Snapshot {
  const { state, selection } = snapshot;
  const prompt = locate(state, selection.head.key)?.ancestors.findLast(showsPlaceholder);
  const paragraphs = prompt ? paragraphsOf(prompt) : [];
  if (!paragraphs.some(({ key }) => key === selection.anchor.key)) return snapshot;
  const blocks = new Set(blocksOf(containerOf(state, selection.head.key)));
  if (!paragraphs.every((each) => blocks.has(each))) return snapshot;
  const [first, last] = [paragraphs[0]!, paragraphs.at(-1)!];
  const end = { key: last.key, offset: plainTextOf(last).length };
  return { state, selection: { anchor: { key: first.key, offset: 0 }, head: end } };
}

/**
 * Puts content in the place of the selection, and returns the paragraph and the range that it is in.
 * Within one paragraph, a content control around the selection takes it in, even in place of all its text.
 */
export function replaceSelection(
  snapshot: Snapshot,
  editing: Editing,
  content: readonly FormattedContent[],
  formatting?: PropertiesChange,
): (Edited & { state: PackageState }) | undefined {
  const taken = withWholePrompt(snapshot);
  const isInOneParagraph = selectedStretches(taken).length === 1;
  const emptied = isInOneParagraph ? taken : deleteSelection(taken, editing);
  const { selection } = emptied;
  const lasting = editing.author === null ? withLastingMark(emptied) : emptied.state;
  const state = withKeptMark({ state: lasting, selection });
  const [chosen] = selectedStretches({ state, selection });
  if (!chosen) return undefined;
  const { paragraph } = chosen;
  // A content control around the paragraph may still show its prompt, which any text replaces.
  const isPrompt = mustLocate(state, paragraph.key).ancestors.some(showsPlaceholder);
  // Spaces, breaks and pictures that are put beside a prompt leave it as it is.
  const fillsIn =
    isCaret(snapshot.selection) && content.some(({ text }) => /[^\s\ufffc]/.test(text));
  const place = isPrompt
    ? { paragraph, begin: 0, end: plainTextOf(paragraph).length }
    : withWholeChoices(chosen, fillsIn);
  const hasOwnLook = content.some(({ origin }) => origin?.run);
  const look = hasOwnLook ? undefined : lookFromAbove(state, place.paragraph, editing);
  const takeOver: PropertiesChange = (properties) => withMissing(properties, look ?? []);
  let edited = replaceContent(place.paragraph, place, content, editing);
  for (const change of [look && takeOver, isPrompt && !hasOwnLook && withoutStyle, formatting]) {
    if (!change) continue;
    edited = { ...edited, paragraph: formatRange(edited.paragraph, edited.range, change, editing) };
  }
  if (!hasOwnLook) edited = madeVisible(state, edited, editing);
  // A prompt goes first, because its control would not notice new text that is the same.
  const cleared = isPrompt
    ? updateElement(state, paragraph.key, (old) => deleteContent(old, editing))
    : state;
  const changed = updateElement(cleared, paragraph.key, () => edited.paragraph);
  return {
    ...edited,
    state: isCaret(selection) ? changed : withoutOrphanedNotes(state, changed),
  };
}

function inFollowingStyle(
  state: PackageState,
  paragraph: XmlElement,
  editing: Editing,
): XmlElement {
  const styles = styleSheetOf(state);
  const style = styles.chain("paragraph", styleIdOf(paragraph)).at(-1);
  // Without one, a style follows itself, as that of numbered clauses does, which is often a heading's.
  const next = propertyValue(style?.element, "w:next");
  if (next === undefined || next === style?.id) return paragraph;
  const usual = styles.chain("paragraph", undefined).at(-1)?.id;
  return formatParagraph(
    paragraph,
    (properties) => withValue(properties, "w:pStyle", next === usual ? null : next),
    editing,
  );
}

// Bookmarks and comments are ranges between markers, which stay where they are when their text is cut.
import { isRunningText } from "@kyr/node-kit/prose.ts";
import { commentElementsOf } from "../model/comments.ts";
import { computedFieldsIn, paragraphsWithFields } from "../model/computed-fields.ts";
import { contentsLineIn } from "../model/contents-lines.ts";
import { mainPartOf, storyPartsOf } from "../model/parts.ts";
import {
  deletionOf,
  insertionOf,
  isRangeMarker,
  type Leaf,
  type Piece,
  piecesOf,
  plainTextOf,
} from "../model/pieces.ts";
import { allParagraphsOf, NOTE_REFERENCES, noteOf } from "../model/stories.ts";
import { styleIdOf } from "../model/styles.ts";
import { type PackageState, partXml, withPartXml } from "../package/package.ts";
import {
  cached,
  characterDataOf,
  childrenNamed,
  descendants,
  element,
  elementsOf,
  mapChildren,
  withChildren,
  type XmlElement,
} from "../xml/tree.ts";
import { isMarker } from "./deletions.ts";
import { beginEditing, type Editing } from "./editing.ts";
import { markerLeaf, withLeaves } from "./leaves.ts";
import { type Replacement, transformed, updateElement } from "./rewrite.ts";

/** A piece of a document: blocks as they stand, or stood, in one of its parts. */
export interface Excerpt {
  readonly state: PackageState;
  readonly part: string;
  readonly blocks: readonly XmlElement[];
}

/** Where a range reaches to, counted in characters, paragraphs and cells, and how many markers it has. */
interface Extent {
  begin: number;
  end: number;
  count: number;
}

/** A bookmark or comment by its markers. */
interface Range {
  readonly range: string;
  /** Set if it doesn't reach the end of its paragraph, such as a bookmark for "Table 2" in a caption. */
  readonly wordCount?: number | undefined;
  /** Set if it only marks a note: which one of the paragraph. */
  readonly note?: number | undefined;
  readonly start: XmlElement;
  readonly ends: readonly XmlElement[];
}

/** Names the range that a marker belongs to. A comment has the name of its range. */
export function rangeMarkedBy({ name, attributes }: XmlElement): string {
  return `${name.replace(/(Range)?(Start|End|Reference)$/, "")} ${attributes["w:id"]}`;
}

/**
 * The ranges of an excerpt that follow its text to a new place, because the text was cut and has left
 * nothing between their ends. Those of text that was only copied stay, or "see clause 5.2" would lead to
 * the wrong clause.
 */
export function movedRanges(
  { state, part, blocks }: Excerpt,
  current: PackageState,
): ReadonlySet<string> {
  const own = extentsIn(blocks);
  if (own.size === 0) return new Set();
  const earlier = elementsOf(partXml(state, part));
  const later = elementsOf(partXml(current, part));
  const [before, now] = [extentsIn(earlier), extentsIn(later)];
  const comments = new Set(commentElementsOf(current).map(rangeMarkedBy));
  let isKept: boolean | undefined;
  const moved = [...own].filter(([range, { begin, end, count }]) => {
    const rest = now.get(range);
    if (before.get(range)?.count !== count || (rest && rest.end > rest.begin)) return false;
    if (range.startsWith("w:comment ") && !comments.has(range)) return false;
    // It has lost all of its text. For one that had none, the text around it tells.
    if (!rest || end > begin) return true;
    isKept ??= isStillIn(blocks, earlier, later);
    return !isKept;
  });
  return new Set(moved.map(([range]) => range));
}

/** The document without the markers of these ranges in one of its parts. */
export function withoutRanges(
  state: PackageState,
  part: string,
  ranges: ReadonlySet<string>,
): PackageState {
  const root = partXml(state, part);
  if (!root || ranges.size === 0) return state;
  return withPartXml(
    state,
    part,
    withoutMarkers(root, (each) => ranges.has(rangeMarkedBy(each))),
  );
}

/** The tree without the markers that `goes` chooses. It is asked in the order of the text. */
function withoutMarkers(root: XmlElement, goes: (marker: XmlElement) => boolean): XmlElement {
  const visit = (each: XmlElement): Replacement => {
    if (isMarker(each)) return goes(each) ? [] : each;
    const rest = mapChildren(each, visit);
    return rest !== each && isEmptiedRun(rest) ? [] : rest;
  };
  return mapChildren(root, visit);
}

/** Leaves each range one place, if it has come back to one while some of its markers stand at another. */
export function withoutSecondPlaces(before: XmlElement, after: XmlElement): XmlElement {
  const repeated = repeatedRangesIn(after).difference(repeatedRangesIn(before));
  if (repeated.size === 0) return after;
  const starts = markersIn(after).filter(({ name }) => name.endsWith("Start"));
  const waiting = new Set(starts.map(rangeMarkedBy));
  const seen = new Set<string>();
  return withoutMarkers(after, (each) => {
    const range = rangeMarkedBy(each);
    if (!repeated.has(range)) return false;
    if (each.name.endsWith("Start")) waiting.delete(range);
    const marker = `${each.name} ${range}`;
    if (waiting.has(range) || seen.has(marker)) return true;
    seen.add(marker);
    return false;
  });
}

/** The ranges that begin, end or are referred to more than once. */
function repeatedRangesIn(root: XmlElement): Set<string> {
  const seen = new Set<string>();
  const again = markersIn(root).filter((each) => {
    const marker = `${each.name} ${rangeMarkedBy(each)}`;
    return seen.size === seen.add(marker).size;
  });
  return new Set(again.map(rangeMarkedBy));
}

/**
 * The document with the bookmarks and comments of moved paragraphs at their new place, as soon as one of the two
 * places is accepted. They would otherwise mark the paragraph that follows the old one. Only text that was still a
 * tracked insertion can be a new place: contracts are full of clauses that read much like others. If the new place is
 * rejected, the bookmarks that programs make for references go to the old one, as far as any lead there.
 */
export function withFollowingRanges(
  before: PackageState,
  after: PackageState,
  decision: "accept" | "reject",
): PackageState {
  const accepts = decision === "accept";
  // Rejecting makes the old place the one that stays.
  const [markOfOld, markOfNew] = accepts ? [deletionOf, insertionOf] : [insertionOf, deletionOf];
  const old = allParagraphsOf(before);
  const added = new Set(old.filter((each) => isAll(each, markOfNew)).map(({ key }) => key));
  if (added.size === 0) return after;
  const paragraphs = allParagraphsOf(after);
  const now = new Map(paragraphs.map((each) => [each.key, each]));
  const places = paragraphs.filter(({ key }) => added.has(key));
  const accepted = places.filter((each) => !isAll(each, markOfNew));
  const references = accepts ? [] : paragraphsWithFields(after).flatMap(computedFieldsIn);
  const targets = new Set(
    references.map((each) => !each.isDeleted && each.instruction.target?.toLowerCase()),
  );
  const isNeeded = ({ attributes }: XmlElement) =>
    accepts || targets.has(attributes["w:name"]?.toLowerCase());
  /** Where a paragraph may stand now that was removed, or will be once its deletion is accepted. */
  const placesFor = (each: XmlElement | undefined) => {
    if (!each || plainTextOf(each) === "") return [];
    const rest = now.get(each.key);
    // A triple click selects the text of a paragraph, which is then left without.
    if (!rest || plainTextOf(rest) === "") return places;
    return isAll(rest, markOfOld) ? accepted : [];
  };
  const placeOf = placeFinder(old, paragraphs, placesFor);
  const editing = beginEditing(after, null);
  const part = mainPartOf(after);
  const extents = extentsIn(elementsOf(partXml(after, part)));
  const moves = old.flatMap((each, index) => {
    const choice = placesFor(each);
    if (choice.length === 0) return [];
    const ranges = followingRangesOf(each).filter(({ range, start }) => {
      const rest = extents.get(range);
      if (!rest || !(accepts || start.attributes["w:name"]?.startsWith("_Ref"))) return false;
      return choice === accepted ? isNeeded(start) : rest.begin === rest.end;
    });
    const place = ranges.length > 0 && placeOf(index);
    return place ? { place, ranges } : [];
  });
  const names = new Set(moves.flatMap(({ ranges }) => ranges.map(({ range }) => range)));
  return moves.reduce(
    (state, { place, ranges }) => {
      const needed = ranges.filter(({ start }) => isNeeded(start));
      return updateElement(state, place.key, (each) => withRangesAround(each, needed, editing));
    },
    withoutRanges(after, part, names),
  );
}

/**
 * The document with the bookmarks of notes that were moved without their paragraph at their new place, once their old
 * one is gone. Where several new notes read like it, none is taken for it.
 */
export function withFollowingNotes(before: PackageState, after: PackageState): PackageState {
  const old = allParagraphsOf(before);
  const added = old.flatMap(noteMarksIn).filter((mark) => insertionOf(mark) && !deletionOf(mark));
  if (added.length === 0) return after;
  const textOf = ({ element: { name, attributes } }: Piece) => {
    const note = noteOf(before, NOTE_REFERENCES.get(name)!, attributes["w:id"]);
    return note && characterDataOf(note);
  };
  const byText = Map.groupBy(added, textOf);
  const places = new Map(
    allParagraphsOf(after).flatMap((paragraph) =>
      noteMarksIn(paragraph).map(({ element }, note) => [
        element.key,
        { key: paragraph.key, note },
      ]),
    ),
  );
  const moves = old.flatMap((paragraph) => {
    const marks = noteMarksIn(paragraph);
    if (marks.every(({ element }) => places.has(element.key))) return [];
    return followingRangesOf(paragraph).flatMap((range) => {
      const mark = marks[range.note ?? -1];
      if (!mark || places.has(mark.element.key)) return [];
      const [moved, ...others] = byText.get(textOf(mark)) ?? [];
      const place = moved && others.length === 0 && places.get(moved.element.key);
      return place ? { key: place.key, range: { ...range, note: place.note } } : [];
    });
  });
  const editing = beginEditing(after, null);
  return moves.reduce(
    (state, { key, range }) =>
      updateElement(state, key, (each) => withRangesAround(each, [range], editing)),
    withoutRanges(after, mainPartOf(after), new Set(moves.map(({ range }) => range.range))),
  );
}

/** Returns a function that tells where the paragraph with an index among `old` stands now, of the places for it. */
export function placeFinder(
  old: readonly XmlElement[],
  now: readonly XmlElement[],
  placesFor: (paragraph: XmlElement | undefined) => readonly XmlElement[],
): (index: number) => XmlElement | undefined {
  const removed = old.filter((each) => placesFor(each).length > 0);
  const places = [...new Set(removed.map(placesFor))].flat();
  const changed = new Set([...removed, ...places].map(({ key }) => key));
  // A line of contents only repeats its heading or caption.
  const staying = old.filter((each) => !changed.has(each.key) && !contentsLineIn(each));
  const likenessToStaying = cached((place: XmlElement) => {
    const likely = likelyPlacesOf(wordsOf(place), staying).values();
    return likely.reduce((most, each) => Math.max(most, likenessOf(each, place)), 0);
  });
  /** What was written like a paragraph that stays hasn't come from elsewhere. */
  const directPlace = (paragraph: XmlElement) => {
    const place = movedParagraph(paragraph, placesFor(paragraph));
    const likeness = place ? likenessOf(place, paragraph) : 0;
    return likeness === 1 || (place && likeness > likenessToStaying(place)) ? place : undefined;
  };
  /** A title that was reworded goes with the text below it, and that with its title. */
  const placeBeside = (index: number) => {
    const paragraph = old[index]!;
    for (const step of [1, -1]) {
      const beside = old[index + step];
      if (!beside || isSentence(beside) === isSentence(paragraph)) continue;
      const found = directPlace(beside);
      const place = found && now[now.indexOf(found) - step];
      if (!place || !placesFor(paragraph).includes(place) || movedParagraph(place, removed))
        continue;
      if (hasSameStyle(place, paragraph) && isSentence(place) === isSentence(paragraph))
        return place;
    }
    return undefined;
  };
  return (index) => directPlace(old[index]!) ?? placeBeside(index);
}

/** The paragraph with ranges around its content, its first words or one of its notes. */
export function withRangesAround(
  paragraph: XmlElement,
  ranges: readonly Range[],
  editing: Editing,
): XmlElement {
  const pieces = piecesOf(paragraph);
  const words = [...plainTextOf(paragraph).matchAll(WORD)];
  const placeOf = ({ wordCount = 0, note }: Range): [begin: number, end: number] => {
    if (note !== undefined) {
      const mark = pieces.indexOf(noteMarksIn(paragraph)[note]!);
      return mark < 0 ? [pieces.length, pieces.length] : [mark, mark + 1];
    }
    const last = words[wordCount - 1];
    const end = last
      ? pieces.findIndex(({ text, begin }) => text && begin >= last.index + last[0].length)
      : -1;
    return [0, end < 0 ? pieces.length : end];
  };
  const starts = Map.groupBy(ranges, (each) => placeOf(each)[0]);
  const ends = Map.groupBy(ranges, (each) => placeOf(each)[1]);
  const leaves = [...pieces, undefined].flatMap((piece, index) => [
    ...(starts.get(index) ?? []).map(({ start }) => markerLeaf(start)),
    ...(ends.get(index) ?? []).flatMap((each) => each.ends.map(markerLeaf)),
    ...(piece ? [piece] : []),
  ]);
  return withLeaves(paragraph, leaves, editing);
}

/** Whether all text of a paragraph, if it has any, has such a mark. */
export function isAll(
  paragraph: XmlElement,
  markOf: (piece: Leaf) => XmlElement | undefined,
): boolean {
  const texts = piecesOf(paragraph).filter(({ text }) => text !== "");
  return texts.length > 0 && texts.every((piece) => markOf(piece));
}

/** The names of a document's bookmarks, by their ids. */
export const bookmarkNamesOf = cached(
  (state: PackageState) =>
    new Map(
      storyPartsOf(state).flatMap(({ root }) =>
        markersIn(root).flatMap(({ name, attributes }) =>
          name === "w:bookmarkStart" ? [[attributes["w:id"], attributes["w:name"]] as const] : [],
        ),
      ),
    ),
);

/** Completes the ranges of a part that have only one of their ends, but were whole or missing before. */
export function withWholeRanges(before: XmlElement, after: XmlElement): XmlElement {
  const broken = brokenRangesIn(after).difference(brokenRangesIn(before));
  if (broken.size === 0) return after;
  return transformed(after, (each) => {
    if (!isRangeMarker(each) || !broken.has(rangeMarkedBy(each))) return each;
    const end = (name: string) => element(name, { "w:id": each.attributes["w:id"] ?? "" });
    if (each.name.endsWith("Start")) return [each, end(each.name.replace(/Start$/, "End"))];
    // Only the start of a bookmark has its name.
    return each.name === "w:commentRangeEnd" ? [end("w:commentRangeStart"), each] : [];
  });
}

function brokenRangesIn(root: XmlElement): Set<string> {
  const [starts, ends] = ["Start", "End"].map(
    (side) =>
      new Set(
        markersIn(root).flatMap((each) => (each.name.endsWith(side) ? rangeMarkedBy(each) : [])),
      ),
  ) as [Set<string>, Set<string>];
  return starts.symmetricDifference(ends);
}

function markersIn(parent: XmlElement): XmlElement[] {
  return elementsOf(parent).flatMap((each) => {
    if (isMarker(each)) return each;
    return each.name === "w:p" ? markersInParagraph(each) : markersIn(each);
  });
}

const markersInParagraph = cached((paragraph: XmlElement) => descendants(paragraph, isMarker));

const WORD = /[\p{L}\p{N}]+/gu;

/** The part of their words that a moved paragraph and its old text share at least. */
const LEAST_SHARED = 0.6;

/**
 * The paragraph that a removed one has become. Its words may differ: changes in the old text aren't moved with
 * it, and the new text may have been edited since.
 */
function movedParagraph(
  old: XmlElement,
  paragraphs: readonly XmlElement[],
): XmlElement | undefined {
  const words = wordsOf(old);
  let [most, found]: [number, XmlElement | undefined] = [LEAST_SHARED, undefined];
  for (const each of likelyPlacesOf(words, paragraphs)) {
    // A sentence that is pasted before a title looks like that at first. Titles themselves often read alike.
    if (!hasSameStyle(each, old) && !isSentence(old)) continue;
    const share = likenessOf(each, old);
    if (share === most) found = undefined;
    if (share > most) [most, found] = [share, each];
  }
  return found;
}

/** The part of the words of two paragraphs that both have. */
function likenessOf(one: XmlElement, other: XmlElement): number {
  const [words, others] = [wordsOf(one), wordsOf(other)];
  const shared = words.intersection(others).size;
  return shared / (words.size + others.size - shared);
}

/** The paragraphs with any of the rarest of these words. One that has none of those lacks too many to share enough. */
function likelyPlacesOf(
  words: ReadonlySet<string>,
  paragraphs: readonly XmlElement[],
): ReadonlySet<XmlElement> {
  const byWord = paragraphsByWord(paragraphs);
  const places = Array.from(words, (word) => byWord.get(word) ?? []);
  const lacking = Math.ceil((1 - LEAST_SHARED) * words.size);
  return new Set(
    places
      .sort((a, b) => a.length - b.length)
      .slice(0, lacking)
      .flat(),
  );
}

const paragraphsByWord = cached((paragraphs: readonly XmlElement[]) => {
  const byWord = new Map<string, XmlElement[]>();
  for (const paragraph of paragraphs) {
    for (const word of wordsOf(paragraph)) {
      const others = byWord.get(word);
      if (others) others.push(paragraph);
      else byWord.set(word, [paragraph]);
    }
  }
  return byWord;
});

function hasSameStyle(one: XmlElement, other: XmlElement): boolean {
  return styleIdOf(one) === styleIdOf(other);
}

/** Whether a paragraph is no title. */
function isSentence(paragraph: XmlElement): boolean {
  return isRunningText(plainTextOf(paragraph));
}

const wordsOf = cached(
  (paragraph: XmlElement): ReadonlySet<string> => new Set(plainTextOf(paragraph).match(WORD)),
);

/** What stands for the notes of a paragraph. */
function noteMarksIn(paragraph: XmlElement): Piece[] {
  return piecesOf(paragraph).filter(({ element }) => NOTE_REFERENCES.has(element.name));
}

/**
 * The comments in a paragraph, and the bookmarks that mark it or its notes. Those that programs make for references may
 * not reach its end.
 */
export function followingRangesOf(paragraph: XmlElement): Range[] {
  const { length } = plainTextOf(paragraph);
  const markers = piecesOf(paragraph).filter(({ element }) => isMarker(element));
  const notes = noteMarksIn(paragraph);
  return markers.flatMap(({ element: start, begin }) => {
    const isBookmark = start.name === "w:bookmarkStart";
    if (!isBookmark && start.name !== "w:commentRangeStart") return [];
    const range = rangeMarkedBy(start);
    const ends = markers.filter(
      ({ element }) => element !== start && rangeMarkedBy(element) === range,
    );
    const reachesEnd = ends[0]?.end === length;
    const isWhole = reachesEnd || start.attributes["w:name"]?.startsWith("_");
    const note = notes.findIndex((each) => each.begin === begin && each.end === ends[0]?.begin);
    const isNote = isBookmark && note >= 0;
    if (ends.length === 0 || (isBookmark && !isNote && (begin > 0 || !isWhole))) return [];
    const alone = ({ run, element }: Leaf) =>
      run ? withChildren(run, [...childrenNamed(run, "w:rPr"), element]) : element;
    const marked = plainTextOf(paragraph).slice(0, ends[0]!.end);
    const wordCount = isBookmark && !reachesEnd ? marked.match(WORD)?.length : undefined;
    return [{ range, start, ends: ends.map(alone), wordCount, note: isNote ? note : undefined }];
  });
}

/** Whether a run holds nothing but its properties. */
export function isEmptiedRun(run: XmlElement): boolean {
  return run.name === "w:r" && elementsOf(run).every(({ name }) => name === "w:rPr");
}

function extentsIn(blocks: readonly XmlElement[]): Map<string, Extent> {
  const extents = new Map<string, Extent>();
  let at = 0;
  const note = (marker: XmlElement, place: number) => {
    const range = rangeMarkedBy(marker);
    const { begin, count } = extents.get(range) ?? { begin: place, count: 0 };
    extents.set(range, { begin, end: place, count: count + 1 });
  };
  const visit = (each: XmlElement) => {
    if (isMarker(each)) note(each, at);
    else if (each.name !== "w:p") {
      if (each.name === "w:tc") at++;
      elementsOf(each).forEach(visit);
    } else {
      for (const { element, type, begin } of piecesOf(each)) {
        if (isMarker(element)) note(element, at + begin);
        // Text boxes are stored in two copies, whose markers can have ids of their own.
        if (type === "shape") descendants(element, isTextBox).flatMap(elementsOf).forEach(visit);
      }
      at += plainTextOf(each).length;
    }
  };
  blocks.forEach(visit);
  return extents;
}

function isTextBox({ name }: XmlElement): boolean {
  return name === "w:txbxContent";
}

/** Whether the text of the blocks is, or is again, where it was earlier. */
function isStillIn(
  blocks: readonly XmlElement[],
  earlier: readonly XmlElement[],
  current: readonly XmlElement[],
): boolean {
  const texts = [...textsByKey(blocks, plainTextOf)].filter(([, text]) => text !== "");
  const now = textsByKey(current, plainTextOf);
  if (texts.length === 0 || texts.some(([key, text]) => now.get(key)?.includes(text))) return true;
  // Text that is struck out has lost what its author had inserted.
  const [old, left] = [earlier, current].map((each) => textsByKey(each, textWithoutInsertions));
  return texts.some(([key]) => old!.get(key) && old!.get(key) === left!.get(key));
}

function textWithoutInsertions(paragraph: XmlElement): string {
  const pieces = piecesOf(paragraph).filter((each) => !insertionOf(each));
  return pieces.map(({ text }) => text).join("");
}

function textsByKey(
  parents: readonly XmlElement[],
  textOf: (paragraph: XmlElement) => string,
  found = new Map<number, string>(),
): Map<number, string> {
  for (const each of parents) {
    if (each.name === "w:p") found.set(each.key, textOf(each));
    else textsByKey(elementsOf(each), textOf, found);
  }
  return found;
}

import type { Point } from "../../edits/comments.ts";
import type { Anchor } from "../../model/anchors.ts";
import { paragraphsOf } from "../../model/blocks.ts";
import { bodyOf, storyPartsOf } from "../../model/parts.ts";
import { piecesOf, plainTextOf } from "../../model/pieces.ts";
import { locate, noteOf } from "../../model/stories.ts";
import type { PackageState } from "../../package/package.ts";
import { type Origin, originsOf } from "../../xml/origins.ts";
import { cached, type XmlElement } from "../../xml/tree.ts";
import {
  caretAt,
  edgeOfDocument,
  isCaret,
  type Selection,
  type Snapshot,
  selectedStretches,
  storyAround,
} from "./selection.ts";

/** Text that was first written in one place, and where it is in a paragraph. */
interface Strand extends Origin {
  readonly paragraph: XmlElement;
  readonly at: number;
}

const strandsOf = cached((paragraph: XmlElement): readonly Strand[] =>
  piecesOf(paragraph).flatMap(({ element, text, begin }) => {
    let at = begin;
    return text === ""
      ? []
      : originsOf(element, text).map((origin) => {
          const strand = { ...origin, paragraph, at };
          at += origin.length;
          return strand;
        });
  }),
);

/** The paragraphs of all stories, without those in text boxes, which can't be selected. */
const paragraphsByKey = cached(
  (state: PackageState): ReadonlyMap<number, XmlElement> =>
    new Map(
      storyPartsOf(state).flatMap(({ root }) =>
        paragraphsOf(root).map((paragraph) => [paragraph.key, paragraph]),
      ),
    ),
);

/**
 * Follows text from one state of a document to another, through any number of changes in between. It
 * compares no words: each character is known by where it was written.
 */
class Trail {
  readonly #before: ReadonlyMap<number, XmlElement>;
  readonly #after: ReadonlyMap<number, XmlElement>;
  #rewritten: ReadonlyMap<number, Strand[]> | undefined;

  constructor(before: PackageState, after: PackageState) {
    this.#before = paragraphsByKey(before);
    this.#after = paragraphsByKey(after);
  }

  /** Where a caret is: behind the text that it was behind, or what is left of that in its paragraph. */
  place({ key, offset }: Point): Point | undefined {
    const [old, current] = [this.#before.get(key), this.#after.get(key)];
    if (!old) return undefined;
    if (old === current) return { key, offset };
    const { length } = plainTextOf(old);
    const last = this.#remains({ paragraph: old, begin: 0, end: offset }).at(-1);
    if (last) return { key: last.paragraph.key, offset: last.end };
    const [next] = this.#remains({ paragraph: old, begin: offset, end: length });
    if (next) return { key: next.paragraph.key, offset: next.begin };
    return current && { key, offset: 0 };
  }

  /** What is left of a stretch, in order. An empty one is a paragraph's edge, or an empty paragraph. */
  follow(stretch: Anchor): readonly Anchor[] {
    const { paragraph, begin, end } = stretch;
    const current = this.#after.get(paragraph.key);
    if (begin < end && current !== paragraph) return this.#remains(stretch);
    const isSame = current && plainTextOf(current) === plainTextOf(paragraph);
    return isSame ? [{ paragraph: current, begin, end }] : [];
  }

  #remains({ paragraph, begin, end }: Anchor): Anchor[] {
    this.#rewritten ??= Map.groupBy(
      this.#after
        .values()
        .filter((each) => this.#before.get(each.key) !== each)
        .flatMap(strandsOf),
      ({ key }) => key,
    );
    const found: Anchor[] = [];
    for (const { key, begin: first, length, at } of strandsOf(paragraph)) {
      const from = first + Math.max(0, begin - at);
      const to = first + Math.min(length, end - at);
      for (const strand of (from < to && this.#rewritten.get(key)) || []) {
        const shift = strand.at - strand.begin;
        const remaining = {
          paragraph: strand.paragraph,
          begin: Math.max(from, strand.begin) + shift,
          end: Math.min(to, strand.begin + strand.length) + shift,
        };
        if (remaining.begin < remaining.end) found.push(remaining);
      }
    }
    return found;
  }
}

/**
 * Where a passage is after a change, with what has come into its middle. It is empty if nothing is left.
 */
export function mapPassage(
  before: PackageState,
  after: PackageState,
  passage: Selection,
): Selection {
  const { key } = passage.head;
  const isUntouched =
    passage.anchor.key === key && locate(before, key)?.element === locate(after, key)?.element;
  // Far faster, and so for most highlights while somebody types.
  if (isUntouched) return passage;
  const remains = remainsOf(before, after, passage).filter(hasText);
  return remains.length > 0
    ? spanOf(remains, isBackward({ state: before, selection: passage }))
    : mapCaret(before, after, passage.head);
}

/**
 * The selection after a change that was not made at it. It never takes in what was not selected: only a
 * caret is left where other text has come between.
 */
export function mapSelection(
  before: PackageState,
  after: PackageState,
  selection: Selection,
): Selection {
  if (isCaret(selection)) return { ...selection, ...mapCaret(before, after, selection.head) };
  const remains = remainsOf(before, after, selection);
  // Text may also have come between that and a selected edge of a paragraph.
  for (const stretches of [remains, remains.filter(hasText)]) {
    if (stretches.length === 0) continue;
    const span = spanOf(stretches, isBackward({ state: before, selection }));
    if (lengthOf(selectedStretches({ state: after, selection: span })) === lengthOf(remains))
      return span;
  }
  return mapCaret(before, after, selection.head);
}

function remainsOf(before: PackageState, after: PackageState, selection: Selection): Anchor[] {
  const trail = new Trail(before, after);
  return selectedStretches({ state: before, selection }).flatMap((each) => trail.follow(each));
}

function hasText({ begin, end }: Anchor): boolean {
  return begin < end;
}

function lengthOf(stretches: readonly Anchor[]): number {
  return stretches.reduce((sum, { begin, end }) => sum + end - begin, 0);
}

/** The selection from the first to the last of these stretches. */
function spanOf(stretches: readonly Anchor[], isBackward: boolean): Selection {
  const [first, last] = [stretches[0]!, stretches.at(-1)!];
  const start = { key: first.paragraph.key, offset: first.begin };
  const end = { key: last.paragraph.key, offset: last.end };
  return isBackward ? { anchor: end, head: start } : { anchor: start, head: end };
}

function isBackward(snapshot: Snapshot): boolean {
  const { anchor, head } = snapshot.selection;
  return anchor.key === head.key
    ? head.offset < anchor.offset
    : selectedStretches(snapshot)[0]?.paragraph.key === head.key;
}

/** A caret whose paragraph is gone moves to the end of the one before, or to where its note was referred to. */
function mapCaret(before: PackageState, after: PackageState, point: Point): Selection {
  const place = new Trail(before, after).place(point);
  if (place) return caretAt(place.key, place.offset);
  const around = locate(before, point.key)?.ancestors[1];
  if (!around) return edgeOfDocument(after, "start");
  const remaining = paragraphsByKey(after);
  const story = storyAround(before, point.key);
  const index = story.findIndex(({ key }) => key === point.key);
  const previous = story.slice(0, index).findLast(({ key }) => remaining.has(key));
  if (previous) return caretAt(previous.key, plainTextOf(remaining.get(previous.key)!).length);
  const reference = referenceTo(before, around);
  return reference ? mapCaret(before, after, reference) : edgeOfDocument(after, "start");
}

/** The place in the body that refers to a note. */
function referenceTo(state: PackageState, note: XmlElement): Point | undefined {
  for (const paragraph of paragraphsOf(bodyOf(state))) {
    const reference = piecesOf(paragraph).find(
      ({ type, element }) =>
        (type === "footnote" || type === "endnote") &&
        noteOf(state, type, element.attributes["w:id"]) === note,
    );
    if (reference) return { key: paragraph.key, offset: reference.begin };
  }
  return undefined;
}

/**
 * Another selection after a command at that of `place`. A caret in the same place goes behind what the
 * command has put there.
 */
export function selectionAfter(place: Snapshot, after: Snapshot, other: Selection): Selection {
  const { paragraph, end } = selectedStretches(place).at(-1)!;
  const isHere = isCaret(other) && other.head.key === paragraph.key && other.head.offset === end;
  return isHere ? after.selection : mapSelection(place.state, after.state, other);
}

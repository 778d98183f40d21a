import type { Point } from "../../edits/comments.ts";
import type { Editing } from "../../edits/editing.ts";
import { showsPlaceholder } from "../../edits/enclosures.ts";
import type { Anchor } from "../../model/anchors.ts";
import { paragraphsOf } from "../../model/blocks.ts";
import { keptApart, linearFormula } from "../../model/formulas.ts";
import { isOnIn } from "../../model/layers.ts";
import { lookOf, runLayers } from "../../model/look.ts";
import { bodyOf } from "../../model/parts.ts";
import {
  deletionOf,
  isFormChoice,
  isFormula,
  liveTextOf,
  OBJECT_CHARACTER,
  type Piece,
  piecesOf,
  plainTextOf,
} from "../../model/pieces.ts";
import { locate, mustLocate, noteOf } from "../../model/stories.ts";
import type { PackageState } from "../../package/package.ts";
import { cached, child, type XmlElement } from "../../xml/tree.ts";

/** A selection by paragraph key and offset, which changes elsewhere in the document can't move. */
export interface Selection {
  readonly anchor: Point;
  readonly head: Point;
  /** Set on the caret that pasted rows have left in the last of them. The next ones go below, not above. */
  readonly followsRows?: boolean;
}

/** A document with a selection in it. */
export interface Snapshot {
  readonly state: PackageState;
  readonly selection: Selection;
}

/** An edit at the selection. It is pure, and returns nothing where it doesn't apply. */
export type Command = (snapshot: Snapshot, editing: Editing) => Snapshot | undefined;

/** A place in a story: its paragraph's index, and the offset in that. */
interface StoryPlace {
  readonly index: number;
  readonly offset: number;
}

/** An empty selection. */
export function caretAt(key: number, offset: number): Selection {
  const point = { key, offset };
  return { anchor: point, head: point };
}

/** Whether a selection is just a caret. */
export function isCaret({ anchor, head }: Selection): boolean {
  return isSamePoint(anchor, head);
}

/** Whether two points are the same place. */
export function isSamePoint(a: Point, b: Point): boolean {
  return a.key === b.key && a.offset === b.offset;
}

/** Whether the whole body is selected, from its start to its end. */
export function isEverythingSelected(snapshot: Snapshot): boolean {
  const stretches = selectedStretches(snapshot);
  const last = stretches.at(-1);
  const body = paragraphsOfStory(bodyOf(snapshot.state));
  return (
    !isCaret(snapshot.selection) &&
    stretches.length === body.length &&
    stretches[0]!.paragraph === body[0] &&
    stretches[0]!.begin === 0 &&
    last!.end === plainTextOf(last!.paragraph).length
  );
}

/** The caret at the start or end of the body. */
export function edgeOfDocument(state: PackageState, side: "start" | "end"): Selection {
  const story = paragraphsOfStory(bodyOf(state));
  if (story.length === 0) return caretAt(0, 0);
  const { index, offset } = edgeOf(story, side);
  return caretAt(story[index]!.key, offset);
}

/** How many characters and paragraph ends of the body stand before a place; nothing for one outside the body. */
export function lengthBefore(state: PackageState, { key, offset }: Point): number | undefined {
  const story = paragraphsOfStory(bodyOf(state));
  const index = story.findIndex((paragraph) => paragraph.key === key);
  if (index < 0) return undefined;
  return story
    .slice(0, index)
    .reduce((length, paragraph) => length + plainTextOf(paragraph).length + 1, offset);
}

/** The caret behind so much of the body, or at the end of a body that has less. */
export function caretBehind(state: PackageState, length: number): Selection {
  let offset = length;
  for (const paragraph of paragraphsOfStory(bodyOf(state))) {
    const own = plainTextOf(paragraph).length;
    if (offset <= own) return caretAt(paragraph.key, offset);
    offset -= own + 1;
  }
  return edgeOfDocument(state, "end");
}

/** The first place in the body where a change can be seen, and what it did there, for those who can't see it. */
export function firstDifference(
  before: PackageState,
  after: PackageState,
): { readonly place?: Point; readonly words: string } {
  const [old, current] = [paragraphsOfStory(bodyOf(before)), paragraphsOfStory(bodyOf(after))];
  const longer = old.length > current.length ? old : current;
  const index = longer.findIndex((_, at) => old[at] !== current[at]);
  if (index < 0) return { words: "Changed elsewhere: a comment, note, header or footer" };
  const [was, is] = [old[index], current[index]];
  const stays = (paragraph: XmlElement | undefined, others: readonly XmlElement[]) =>
    others.some(({ key }) => key === paragraph?.key);
  const verb = was && !stays(was, current) ? "Removed" : stays(is, old) ? "Changed" : "Added";
  const text = liveTextOf((verb === "Removed" ? was : is)!).replaceAll(OBJECT_CHARACTER, " ");
  return {
    place: { key: (is ?? current.at(-1)!).key, offset: 0 },
    words: `${verb} elsewhere: ${text.trim() || "an empty paragraph"}`,
  };
}

/** The paragraphs of the body or note that a paragraph is in, in reading order. */
export function storyAround(state: PackageState, key: number): readonly XmlElement[] {
  return paragraphsOfStory(mustLocate(state, key).ancestors[1]!);
}

const paragraphsOfStory = cached((story: XmlElement) => paragraphsOf(story));

/** What is selected of each paragraph, in reading order. A selection ends with the story that it began in. */
export const selectedStretches = cached(
  ({ state, selection: { anchor, head } }: Snapshot): readonly Anchor[] => {
    const own = locate(state, anchor.key)?.element;
    if (!own) return [];
    if (anchor.key === head.key) {
      return [
        {
          paragraph: own,
          begin: Math.min(anchor.offset, head.offset),
          end: Math.max(anchor.offset, head.offset),
        },
      ];
    }
    const story = storyAround(state, anchor.key);
    const headIndex = story.findIndex(({ key }) => key === head.key);
    const ends: [StoryPlace, StoryPlace] = [
      { index: story.indexOf(own), offset: anchor.offset },
      headIndex < 0
        ? edgeOf(story, isShownBefore(state, head.key, anchor.key) ? "start" : "end")
        : { index: headIndex, offset: head.offset },
    ];
    const [from, to] = ends.sort((a, b) => a.index - b.index || a.offset - b.offset);
    return story.slice(from.index, to.index + 1).map((paragraph, index) => ({
      paragraph,
      begin: index === 0 ? from.offset : 0,
      end: index === to.index - from.index ? to.offset : plainTextOf(paragraph).length,
    }));
  },
);

/** As `selectedStretches`, but a selection that only reaches the start of its last paragraph doesn't touch that. */
export function touchedStretches(snapshot: Snapshot): readonly Anchor[] {
  const stretches = selectedStretches(snapshot);
  const last = stretches.at(-1);
  return stretches.length > 1 && last?.end === 0 && plainTextOf(last.paragraph) !== ""
    ? stretches.slice(0, -1)
    : stretches;
}

/**
 * A stretch that ends within a choice or prompt of a form takes in all of it. With `fillsIn`, so does a
 * caret right behind the prompt of a content control.
 */
export function withWholeChoices({ paragraph, begin, end }: Anchor, fillsIn = false): Anchor {
  const texts = piecesOf(paragraph).filter(({ type }) => type === "text");
  const forms = Map.groupBy(texts, (piece) =>
    isFormChoice(piece) ? piece.element : piece.wrappers.findLast(showsPlaceholder),
  );
  const whole = { paragraph, begin, end };
  for (const [form, pieces] of forms) {
    if (!form) continue;
    const [first, last] = [pieces[0]!.begin, pieces.at(-1)!.end];
    const reach = fillsIn && form.name === "w:sdt" ? last + 1 : last;
    if (first < begin && begin < reach) whole.begin = first;
    if (first < end && end < reach) whole.end = last;
  }
  return whole;
}

function edgeOf(story: readonly XmlElement[], side: "start" | "end"): StoryPlace {
  if (side === "start") return { index: 0, offset: 0 };
  return { index: story.length - 1, offset: plainTextOf(story.at(-1)!).length };
}

/** Compares paragraphs of two stories. The body comes first, then footnotes, then endnotes. */
function isShownBefore(state: PackageState, key: number, otherKey: number): boolean {
  const references = paragraphsOfStory(bodyOf(state)).flatMap((paragraph) => piecesOf(paragraph));
  const notes = (["footnote", "endnote"] as const).flatMap((kind) =>
    references
      .filter(({ type }) => type === kind)
      .map(({ element }) => noteOf(state, kind, element.attributes["w:id"])),
  );
  const rankOf = (each: number) => notes.indexOf(locate(state, each)?.ancestors[1]);
  return rankOf(key) < rankOf(otherKey);
}

/** Whether a piece of a paragraph is hidden text. */
export function isHidden(state: PackageState, paragraph: XmlElement, { run }: Piece): boolean {
  return isOnIn(runLayers(lookOf(state), paragraph, child(run, "w:rPr")), "w:vanish");
}

/** What is selected of each paragraph, without what is marked as deleted and without hidden text. */
export function selectedPieces(snapshot: Snapshot): Piece[][] {
  return selectedStretches(snapshot).map(({ paragraph, begin, end }) =>
    piecesOf(paragraph)
      .filter((piece) => piece.end > begin && piece.begin < end && !deletionOf(piece))
      .filter((piece) => !isHidden(snapshot.state, paragraph, piece))
      .map((piece) => ({
        ...piece,
        text: piece.text.slice(Math.max(0, begin - piece.begin), end - piece.begin),
      })),
  );
}

/** The selected text, without pictures and shapes, what is marked as deleted, and hidden text. */
export function selectedText(snapshot: Snapshot): string {
  return selectedPieces(snapshot).map(lineOf).join("\n");
}

/** The text of pieces, without pictures and shapes. */
export function lineOf(pieces: readonly Piece[]): string {
  return pieces.map((piece, index) => textIn(piece, pieces[index - 1])).join("");
}

/** The text of a piece, which a picture or shape has none of. A formula is on one line. */
export function textIn(piece: Piece, before?: Piece): string {
  if (isFormula(piece)) return keptApart(before?.text, linearFormula(piece.element));
  return piece.text.replaceAll(OBJECT_CHARACTER, "");
}

import { isMarker, withOnlyRange } from "../../edits/deletions.ts";
import { beginEditing } from "../../edits/editing.ts";
import { untrackedProperties } from "../../edits/formatting.ts";
import { withLeaves } from "../../edits/leaves.ts";
import { withMergesRestarted } from "../../edits/merges.ts";
import type { Excerpt } from "../../edits/moved-ranges.ts";
import { copyAsRead } from "../../edits/readable-copy.ts";
import { transformed, updateElement } from "../../edits/rewrite.ts";
import type { Anchor } from "../../model/anchors.ts";
import {
  BLOCK_WRAPPERS,
  blocksOf,
  cellsOf,
  paragraphsOf,
  rowsOf,
  sectionOf,
} from "../../model/blocks.ts";
import { fieldPartsAcross } from "../../model/fields.ts";
import { bodyOf, mainPartOf, packageAround } from "../../model/parts.ts";
import {
  deletionOf,
  indivisibleKindOf,
  type Piece,
  piecesOf,
  plainTextOf,
} from "../../model/pieces.ts";
import { updateMark, updateProperties } from "../../model/properties.ts";
import { mustLocate } from "../../model/stories.ts";
import type { PackageState } from "../../package/package.ts";
import { declarations } from "../../xml/namespaces.ts";
import {
  element,
  elementsOf,
  mapChildren,
  withChildren,
  without,
  type XmlElement,
} from "../../xml/tree.ts";
import { commonContainer, isWholeParagraph, keptSectionEnd, takenStretches } from "./deleting.ts";
import { caretAt, isCaret, isHidden, type Snapshot } from "./selection.ts";
import { cellAt } from "./tables.ts";

/** What was copied or cut: the piece of the document that deleting the selection takes away. */
export interface Clip extends Excerpt {
  /** Whether the first paragraph is there from its start. Whole paragraphs bring their own style along. */
  readonly startsWhole: boolean;
  /** Whether the last paragraph is there to its end. */
  readonly endsWhole: boolean;
  /** Of how many cells of one row the blocks are the content, each of another one; none in other clips. */
  readonly cells: number;
}

/** The selected piece of the document; nothing at a caret. */
export function clipOf(snapshot: Snapshot): Clip | undefined {
  const { state, selection } = snapshot;
  const stretches = takenStretches(snapshot).map(withWholeWords);
  const [first, last] = [stretches[0], stretches.at(-1)];
  if (!first || !last || isCaret(selection)) return undefined;
  const { container, to } = commonContainer(state, first, last);
  const editing = beginEditing(state, null);
  const chosen = new Map(stretches.map((each) => [each.paragraph, each]));
  const isTouched = (each: XmlElement): boolean =>
    each.name === "w:p" ? chosen.has(each) : paragraphsOf(each).some((inner) => chosen.has(inner));
  const isWhole = (parent: XmlElement) =>
    paragraphsOf(parent).every((each) => chosen.has(each) && isWholeParagraph(chosen.get(each)!));

  const cut = (each: XmlElement): XmlElement => {
    if (each.name !== "w:p") return mapChildren(each, cut);
    const stretch = chosen.get(each);
    if (!stretch) return withLeaves(each, [], editing);
    return isWholeParagraph(stretch) ? each : withOnlyRange(each, stretch, editing);
  };

  function rowsWithin(table: XmlElement, isOnly: boolean): XmlElement[] {
    if (isWhole(table)) return [table];
    const rows = new Set(rowsOf(table).filter(isTouched));
    const paragraphs = paragraphsOf(table).filter(isTouched);
    const { begin, end } = chosen.get(paragraphs[0]!)!;
    // Shift and an arrow key select the line beside a table up to the edge of its first or last cell.
    const isOnlyReached = paragraphs.length === 1 && begin === end;
    if (isOnly ? !rows.values().every(isWhole) : isOnlyReached) return paragraphs.map(cut);
    const visit = (each: XmlElement): XmlElement | [] => {
      if (each.name === "w:tr") return rows.has(each) ? cut(each) : [];
      return BLOCK_WRAPPERS.has(each.name) ? mapChildren(each, visit) : each;
    };
    return [withMergesRestarted(table, mapChildren(table, visit))];
  }

  function blocksWithin(parent: XmlElement): XmlElement[] {
    const children = elementsOf(parent);
    const touched = children.slice(
      children.findIndex(isTouched),
      children.findLastIndex(isTouched) + 1,
    );
    return touched.flatMap((each) => {
      if (each.name === "w:tbl") return rowsWithin(each, touched.length === 1);
      if (!BLOCK_WRAPPERS.has(each.name)) return isMarker(each) ? each : cut(each);
      const goesWhole = each.name !== "w:sdtContent" && !to.includes(each) && isWhole(each);
      return goesWhole ? each : blocksWithin(each);
    });
  }

  const blocks = blocksWithin(container);
  // Shift and an arrow key select the last row of a table up to the start of the line below.
  if (last.end === 0 && blocks.at(-2)?.name === "w:tbl") blocks.pop();
  const { broken } = fieldPartsAcross(blocks.flatMap(paragraphsWithin));
  const whole = blocks.map((block) => withoutAll(block, broken));
  const isUnseen = ({ paragraph }: Anchor, outside: (piece: Piece) => boolean) =>
    piecesOf(paragraph)
      .filter((piece) => piece.text !== "" && outside(piece))
      .every((piece) => deletionOf(piece) || isHidden(state, paragraph, piece));
  const isFirstWhole = isUnseen(first, ({ begin }) => begin < first.begin);
  // A selection that only reaches the start of struck text takes nothing of that paragraph.
  const isLastReached = last.end > 0 || plainTextOf(last.paragraph) === "";
  const isLastWhole = isLastReached && isUnseen(last, ({ end }) => end > last.end);
  const isWholeOrOneOfSeveral = first !== last || (isFirstWhole && isLastWhole);
  const sectionEnd = keptSectionEnd(state, first, last);
  return {
    state,
    part: mustLocate(state, first.paragraph.key).part.name,
    blocks: whole
      .map((block) => (block.key === sectionEnd?.key ? withoutSection(block) : block))
      .with(-1, withoutMark(whole.at(-1)!)),
    startsWhole: isFirstWhole && isWholeOrOneOfSeveral,
    endsWhole: isLastWhole && isWholeOrOneOfSeveral,
    cells: cellsOfRow(state, blocks),
  };
}

function cellsOfRow(state: PackageState, blocks: readonly XmlElement[]): number {
  const row = cellAt({ state, selection: caretAt(blocks[0]!.key, 0) })?.row;
  const keys = new Set(blocks.map(({ key }) => key));
  const cells = (row ? cellsOf(row) : []).filter((cell) =>
    paragraphsOf(cell).some(({ key }) => keys.has(key)),
  );
  return cells.length === blocks.length ? cells.length : 0;
}

/** A stretch that ends within a word with a phonetic guide takes in all of it. */
function withWholeWords({ paragraph, begin, end }: Anchor): Anchor {
  const at = (offset: number) =>
    piecesOf(paragraph).find(
      (piece) => piece.begin < offset && offset < piece.end && indivisibleKindOf(piece),
    );
  return { paragraph, begin: at(begin)?.begin ?? begin, end: at(end)?.end ?? end };
}

/**
 * A document with nothing but what one reads of a clip, which can be given to others, and whether that is all that
 * one sees of it.
 */
export function documentOfClip(clip: Clip): { state: PackageState; isComplete: boolean } {
  const root = element("w:document", declarations(["w", "r"]), [element("w:body")]);
  const document = packageAround(root);
  const { state, blocks, isComplete } = copyAsRead(
    clip,
    document,
    { part: mainPartOf(document), paragraph: undefined, width: Infinity },
    beginEditing(document, null),
  );
  return {
    state: updateElement(state, bodyOf(state).key, (body) => withChildren(body, blocks)),
    isComplete,
  };
}

/** Everything in the body of a document. Its ends are those of whole paragraphs unless it is said otherwise. */
export function clipOfDocument(
  state: PackageState,
  { startsWhole = true, endsWhole = true, cells = 0 }: Partial<Clip> = {},
): Clip {
  return {
    state,
    part: mainPartOf(state),
    blocks: blocksOf(bodyOf(state)),
    startsWhole,
    endsWhole,
    cells,
  };
}

function withoutAll(block: XmlElement, elements: ReadonlySet<XmlElement>): XmlElement {
  if (elements.size === 0) return block;
  return transformed(block, (each) => (elements.has(each) ? [] : each));
}

/** The last block without the end of a section and the tracked changes of its mark, which stays when it is cut. */
function withoutMark(block: XmlElement): XmlElement {
  return block.name === "w:p" ? updateMark(withoutSection(block), untrackedProperties) : block;
}

/** The end of a section belongs to the paragraph's mark, which can stay where the paragraph was cut. */
export function withoutSection(block: XmlElement): XmlElement {
  if (!sectionOf(block)) return block;
  return updateProperties(block, "w:pPr", (properties) => without(properties, "w:sectPr"));
}

export function paragraphsWithin(block: XmlElement): XmlElement[] {
  return block.name === "w:p" ? [block] : paragraphsOf(block);
}

import { blocksOf, cellsOf, rowsOf } from "../model/blocks.ts";
import { formattingOf } from "../model/formatting.ts";
import { type ListKind, labelCounter, listReaderOf } from "../model/numbering.ts";
import { bodyOf } from "../model/parts.ts";
import { OBJECT_CHARACTER, type Piece, piecesOf } from "../model/pieces.ts";
import { columnsIn, propertyValue } from "../model/properties.ts";
import { headingLevelOf, type StyleSheet, styleSheetOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import { child, type XmlElement } from "../xml/tree.ts";

/** The kinds of emphasis that all formats are read and written with. */
export const EMPHASES = ["bold", "italic", "underline", "strikeout"] as const;

/** Which kinds of emphasis text has. */
export type Emphasis = Partial<Record<(typeof EMPHASES)[number], boolean>>;

/** Text of one emphasis. It may hold tabs and line breaks. */
export interface Span extends Emphasis {
  text: string;
}

/** A paragraph's place in a list. */
export interface OutlineItem {
  /** Items with the same id and kind are counted together. */
  id: number;
  kind: ListKind;
  level: number;
  /** The number or bullet that is shown. */
  label: string;
}

/** A paragraph, as far as the other formats are read and written. */
export interface OutlineParagraph {
  kind: "paragraph";
  spans: Span[];
  heading?: number;
  item?: OutlineItem;
}

/** A table: the blocks of each cell of each row. */
export interface OutlineTable {
  kind: "table";
  rows: OutlineBlock[][][];
}

/** The common form that importers produce and exporters write. */
export type OutlineBlock = OutlineParagraph | OutlineTable;

/** The outline of a document's body. Pictures, shapes and notes are not in it. */
export function outlineOf(state: PackageState): OutlineBlock[] {
  const styles = styleSheetOf(state);
  const itemOf = listReaderOf(state);
  const nextLabel = labelCounter();
  const listIds = new Map<string, number>();

  function paragraphOf(paragraph: XmlElement): OutlineParagraph {
    const spans: Span[] = [];
    for (const piece of piecesOf(paragraph)) {
      if (piece.text !== OBJECT_CHARACTER) addSpan(spans, piece.text, emphasisOf(piece, styles));
    }
    const block: OutlineParagraph = {
      kind: "paragraph",
      spans,
      heading: headingLevelOf(styles, paragraph) ?? undefined,
    };
    const item = itemOf(paragraph);
    if (!item) return block;
    const list = `${item.numId} ${item.kind}`;
    if (!listIds.has(list)) listIds.set(list, listIds.size + 1);
    const label = nextLabel(item);
    const { kind, level } = item;
    return {
      ...block,
      item: { id: listIds.get(list)!, kind, level, label: kind === "bullet" ? "•" : label },
    };
  }

  const blocksIn = (container: XmlElement): OutlineBlock[] =>
    blocksOf(container).map((block) =>
      block.name === "w:p"
        ? paragraphOf(block)
        : { kind: "table", rows: rowsOf(block).map(cellsIn) },
    );
  /** The cells of a row. Empty ones stand for the columns that it skips or merges. */
  const cellsIn = (row: XmlElement): OutlineBlock[][] => [
    ...emptyCells(columnsIn(child(row, "w:trPr"), "w:gridBefore", 0)),
    ...cellsOf(row).flatMap((cell) => [
      blocksIn(cell),
      ...emptyCells(columnsIn(child(cell, "w:tcPr"), "w:gridSpan", 1) - 1),
    ]),
  ];
  return blocksIn(bodyOf(state));
}

function emptyCells(count: number): OutlineBlock[][] {
  return Array.from({ length: count }, () => [{ kind: "paragraph", spans: [] }]);
}

/** Appends text to a list of spans, extending the last one if it has the same emphasis. */
export function addSpan(spans: Span[], text: string, emphasis: Emphasis): void {
  if (text === "") return;
  const last = spans.at(-1);
  if (last && EMPHASES.every((key) => Boolean(last[key]) === Boolean(emphasis[key])))
    last.text += text;
  else
    spans.push({
      ...Object.fromEntries(EMPHASES.filter((key) => emphasis[key]).map((key) => [key, true])),
      text,
    });
}

/** The paragraphs of blocks in reading order, those of tables included. */
export function flattened(blocks: readonly OutlineBlock[]): OutlineParagraph[] {
  return blocks.flatMap((block) =>
    block.kind === "paragraph" ? block : flattened(block.rows.flat(2)),
  );
}

/** The first item of each list, by list id. */
export function firstItemsOf(blocks: readonly OutlineBlock[]): Map<number, OutlineItem> {
  const items = flattened(blocks).flatMap(({ item }) => item ?? []);
  return new Map([...Map.groupBy(items, ({ id }) => id)].map(([id, [first]]) => [id, first!]));
}

/** The number at which a list that begins with this item starts. */
export function startOf({ label, level }: OutlineItem): number {
  return level === 0 ? Number(/(\d{1,9})\D*$/.exec(label)?.[1] ?? 1) : 1;
}

function emphasisOf({ run }: Piece, styles: StyleSheet): Emphasis {
  const direct = child(run, "w:rPr");
  const styled = styles.chain("character", propertyValue(direct, "w:rStyle"));
  const layers = [...styled.map(({ element }) => child(element, "w:rPr")), direct].map(
    formattingOf,
  );
  return Object.fromEntries(
    EMPHASES.map((key) => [key, layers.findLast((layer) => layer[key] !== null)?.[key]]),
  );
}

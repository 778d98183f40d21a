import type { Fragment, Node } from "prosemirror-model";
import { continuesMerge } from "../../edits/merges.ts";
import { gridOf } from "../../edits/tables.ts";
import { cellsOf, rowsOf } from "../../model/blocks.ts";
import { columnsIn, isTrue, propertyValue, twipsOf } from "../../model/properties.ts";
import { child, childrenNamed, type XmlElement } from "../../xml/tree.ts";
import { border, css, type Declarations, length, shading } from "./css.ts";
import {
  attributeIn,
  isOnIn,
  type Layers,
  layersNamed,
  propertyIn,
  twipsIn,
  valueIn,
} from "./layers.ts";
import { authorColor, type StoryContext } from "./paragraphs.ts";
import { type DomAttributes, schema } from "./schema.ts";

/** A cell with its place in the table's grid. */
interface PlacedCell {
  readonly cell: XmlElement;
  readonly row: number;
  readonly column: number;
  readonly columns: number;
  rows: number;
}

interface Table {
  /** The table's style and those that it is based on, the strongest first. */
  readonly styles: Layers;
  readonly layers: Layers;
  readonly rowCount: number;
  readonly columnCount: number;
  /** Whether its columns run from right to left; "left" then means right throughout the table. */
  readonly isMirrored: boolean;
}

/** The bits of `w:tblLook`'s old form. */
const LOOK_BITS = {
  firstRow: 0x20,
  lastRow: 0x40,
  firstColumn: 0x80,
  lastColumn: 0x100,
  noHBand: 0x200,
  noVBand: 0x400,
};

/**
 * Each side of a cell, with its alternative name in the format and the table's inner border on that
 * side.
 */
const SIDES = [
  ["top", "top", "insideH"],
  ["bottom", "bottom", "insideH"],
  ["left", "start", "insideV"],
  ["right", "end", "insideV"],
] as const;

const OPPOSITES: Record<string, string> = { left: "right", right: "left" };

/** The flow of text in cells where it isn't horizontal, by its name in either flavour of the format. */
const WRITING_MODES: Record<string, string> = {
  tbRl: "vertical-rl",
  tbRlV: "vertical-rl",
  rl: "vertical-rl",
  rlV: "vertical-rl",
  btLr: "sideways-lr",
  lr: "sideways-lr",
  tbLrV: "vertical-lr",
  lrV: "vertical-lr",
};

/** In twips. */
const DEFAULT_CELL_MARGIN = 108;

/** A part of a long table ends once it has this many cells. */
const CELLS_OF_PART = 1000;

/** What is remembered of a row between projections, for as long as its element lives. */
export interface RowMemo {
  /** Whether the row holds nothing that is numbered, so that its node depends on its table alone. */
  readonly isSelfContained: boolean;
  drawn?: DrawnRow;
}

interface DrawnRow {
  /** What the row's look depends on outside itself. */
  readonly around: string;
  readonly tableProperties: XmlElement | undefined;
  readonly cells: readonly { dom: DomAttributes; styles: Layers }[];
  readonly contents: readonly Fragment[];
  readonly node: Node;
}

/**
 * The view's node for a table. Cells that continue a vertical merge are left out. The nodes of rows
 * that have not changed are reused, since the history keeps every version of a table.
 */
export function tableNode(
  element: XmlElement,
  context: StoryContext,
  blocksIn: (cell: XmlElement, styles: Layers) => Fragment,
  memoOf: (row: XmlElement) => RowMemo,
): Node {
  const direct = child(element, "w:tblPr");
  const styles = context.look.styles
    .chain("table", propertyValue(direct, "w:tblStyle"))
    .map((style) => style.element)
    .reverse();
  const rows = rowsOf(element);
  const placed = placeCells(rows);
  const columnCount = placed
    .flat()
    .reduce((most, { column, columns }) => Math.max(most, column + columns), 1);
  const layers = layersNamed([element, ...styles], "w:tblPr");
  const table = {
    styles,
    layers,
    isMirrored: isOnIn(layers, "w:bidiVisual"),
    rowCount: rows.length,
    columnCount,
  };

  const isBanded = styles.some((style) => child(style, "w:tblStylePr"));
  const rowNodes = rows.map((row, index) => {
    const own = placed[index]!;
    const memo = memoOf(row);
    const around = [
      columnCount,
      index === 0,
      index === rows.length - 1,
      isBanded && index,
      ...own.map((each) => each.rows > 1 && [each.rows, index + each.rows === rows.length]),
    ].join();
    const known =
      memo.drawn?.around === around && memo.drawn.tableProperties === direct
        ? memo.drawn
        : undefined;
    if (known && memo.isSelfContained) return known.node;
    const cells =
      known?.cells ??
      own.map((each) => {
        const cellStyles = cellStylesOf(table, each);
        return { styles: cellStyles, dom: cellAttributes(table, row, each, cellStyles, context) };
      });
    const contents = own.map(({ cell }, at) => blocksIn(cell, cells[at]!.styles));
    if (known?.contents.every((content, at) => content.eq(contents[at]!))) return known.node;
    const skipped = columnsIn(child(row, "w:trPr"), "w:gridBefore", 0);
    const gap = skipped > 0 ? [schema.node("gap", { dom: { colspan: String(skipped) } })] : [];
    const node = schema.node("row", { dom: rowAttributes(row, context) }, [
      ...gap,
      ...cells.map(({ dom }, at) => schema.node("cell", { dom }, contents[at])),
    ]);
    memo.drawn = { around, tableProperties: direct, cells, contents, node };
    return node;
  });
  const grid = gridOf(element);
  const total = grid.length >= columnCount ? grid.reduce((sum, width) => sum + width, 0) : 0;
  const ends = endsOfParts(placed);
  const isDivided = ends.length > 1;
  // Without stated widths, each part of a divided table would make its columns fit its own text.
  const widths = total > 0 ? grid : isDivided ? Array<number>(columnCount).fill(1) : [];
  const sum = total || columnCount;
  const style = tableStyle(table, total);
  const attrs = {
    dom: {
      style: css(
        isDivided && total === 0
          ? { ...style, width: style.width ?? "100%", "table-layout": "fixed" }
          : style,
      ),
    },
    columns: widths.map((width) => `width:${((100 * width) / sum).toFixed(2)}%`),
  };
  if (!isDivided) return schema.node("table", attrs, rowNodes);
  const parts = ends.map((end, index) => {
    const start = ends[index - 1] ?? 0;
    return schema.node("table", { ...attrs, rows: end - start }, rowNodes.slice(start, end));
  });
  return schema.node("longTable", null, parts);
}

/**
 * Where the parts of a table end. A browser lays out a table as a whole, also what is off screen, so
 * a long one is drawn as several. No part ends within a vertical merge.
 */
function endsOfParts(placed: readonly (readonly PlacedCell[])[]): number[] {
  const ends: number[] = [];
  let cells = 0;
  let mergedUntil = 0;
  for (const [index, row] of placed.entries()) {
    cells += row.length;
    for (const { rows } of row) mergedUntil = Math.max(mergedUntil, index + rows);
    if (cells < CELLS_OF_PART || mergedUntil > index + 1) continue;
    ends.push(index + 1);
    cells = 0;
  }
  if (ends.at(-1) !== placed.length) ends.push(placed.length);
  return ends;
}

function placeCells(rows: readonly XmlElement[]): PlacedCell[][] {
  /** By column, the cell that a merge from above would extend. */
  let above = new Map<number, PlacedCell>();
  return rows.map((element, row) => {
    const own: PlacedCell[] = [];
    const covering = new Map<number, PlacedCell>();
    let column = columnsIn(child(element, "w:trPr"), "w:gridBefore", 0);
    for (const cell of cellsOf(element)) {
      const columns = columnsIn(child(cell, "w:tcPr"), "w:gridSpan", 1);
      const merged = continuesMerge(cell) ? above.get(column) : undefined;
      if (merged) merged.rows++;
      else own.push({ cell, row, column, columns, rows: 1 });
      covering.set(column, merged ?? own.at(-1)!);
      column += columns;
    }
    above = covering;
    return own;
  });
}

/** The parts of the table's style that apply to a cell, the strongest first. */
function cellStylesOf(
  { styles, layers, rowCount, columnCount }: Table,
  { row, column, columns }: PlacedCell,
): XmlElement[] {
  if (styles.length === 0) return [];
  const look = propertyIn(layers, "w:tblLook")?.attributes ?? { "w:val": "04A0" };
  const has = (flag: keyof typeof LOOK_BITS) =>
    `w:${flag}` in look
      ? isTrue(look[`w:${flag}`])
      : (Number.parseInt(look["w:val"] ?? "", 16) & LOOK_BITS[flag]) !== 0;
  const band = (index: number, size: string) =>
    1 + (Math.floor(index / (Number(valueIn(layers, size)) || 1)) % 2);
  const [top, bottom] = [has("firstRow") && row === 0, has("lastRow") && row === rowCount - 1];
  const [left, right] = [
    has("firstColumn") && column === 0,
    has("lastColumn") && column + columns === columnCount,
  ];
  const conditions = [
    (top || bottom) && (left || right) && `${top ? "n" : "s"}${left ? "w" : "e"}Cell`,
    top && "firstRow",
    bottom && "lastRow",
    left && "firstCol",
    right && "lastCol",
    !has("noHBand") &&
      !top &&
      !bottom &&
      `band${band(row - Number(has("firstRow")), "w:tblStyleRowBandSize")}Horz`,
    !has("noVBand") &&
      !left &&
      !right &&
      `band${band(column - Number(has("firstColumn")), "w:tblStyleColBandSize")}Vert`,
  ];
  const parts = styles.flatMap((style) => childrenNamed(style, "w:tblStylePr"));
  return [
    ...conditions.flatMap((type) =>
      parts.filter(({ attributes }) => attributes["w:type"] === type),
    ),
    ...styles,
  ];
}

function tableStyle({ layers, isMirrored }: Table, gridWidth: number): Declarations {
  const { "w:type": unit, "w:w": stated = "" } = propertyIn(layers, "w:tblW")?.attributes ?? {};
  const percent = unit === "pct" && Number.parseFloat(stated) / (stated.endsWith("%") ? 1 : 50);
  const alignment = valueIn(layers, "w:jc");
  const isAtEnd = alignment === "right" || alignment === "end";
  return {
    direction: isMirrored && "rtl",
    width: percent ? `${percent}%` : length(gridWidth || twipsOf(stated)),
    "table-layout": gridWidth > 0 && "fixed",
    "justify-self": alignment === "center" ? "center" : isAtEnd !== isMirrored && "end",
    [isMirrored ? "margin-right" : "margin-left"]:
      alignment !== "center" && length(twipsIn(layers, "w:tblInd", "w:w")),
  };
}

function rowAttributes(row: XmlElement, context: StoryContext): DomAttributes {
  const properties = child(row, "w:trPr");
  return trackedAttributes(child(properties, "w:del"), child(properties, "w:ins"), context, {
    height: length(twipsOf(propertyValue(properties, "w:trHeight"))),
  });
}

function cellAttributes(
  table: Table,
  row: XmlElement,
  placed: PlacedCell,
  styles: Layers,
  context: StoryContext,
): DomAttributes {
  const own = layersNamed([placed.cell, ...styles], "w:tcPr");
  const ofTable = [...layersNamed([row], "w:tblPrEx"), ...table.layers];
  const [cellBorders, tableBorders] = [
    layersNamed(own, "w:tcBorders"),
    layersNamed(ofTable, "w:tblBorders"),
  ];
  const margins = [...layersNamed(own, "w:tcMar"), ...layersNamed(ofTable, "w:tblCellMar")];
  const isAtEdge = {
    top: placed.row === 0,
    bottom: placed.row + placed.rows === table.rowCount,
    left: placed.column === 0,
    right: placed.column + placed.columns === table.columnCount,
  };
  const alignment = attributeIn(own, "w:vAlign", "w:val");
  const flow = valueIn(own, "w:textDirection") ?? "";
  const style: Declarations = {
    ...shading(propertyIn([...own, ...ofTable], "w:shd")),
    "vertical-align": alignment === "center" ? "middle" : alignment === "bottom" && "bottom",
    "writing-mode": Object.hasOwn(WRITING_MODES, flow) && WRITING_MODES[flow],
  };
  for (const [side, alias, inside] of SIDES) {
    const names = [`w:${side}`, `w:${alias}`];
    const line =
      propertyIn(cellBorders, ...names) ??
      propertyIn(tableBorders, ...(isAtEdge[side] ? names : [`w:${inside}`]));
    const margin =
      twipsOf(propertyIn(margins, ...names)?.attributes["w:w"]) ??
      (inside === "insideV" ? DEFAULT_CELL_MARGIN : 0);
    const shownSide = (table.isMirrored && OPPOSITES[side]) || side;
    style[`border-${shownSide}`] = border(line);
    style[`padding-${shownSide}`] = length(margin);
  }
  const direct = child(placed.cell, "w:tcPr");
  return {
    ...trackedAttributes(child(direct, "w:cellDel"), child(direct, "w:cellIns"), context, style),
    colspan: placed.columns > 1 ? String(placed.columns) : undefined,
    rowspan: placed.rows > 1 ? String(placed.rows) : undefined,
  };
}

function trackedAttributes(
  deletion: XmlElement | undefined,
  insertion: XmlElement | undefined,
  context: StoryContext,
  style: Declarations,
): DomAttributes {
  return {
    class: deletion ? "deleted" : insertion && "inserted",
    style: css({ ...style, ...authorColor(deletion ?? insertion, context) }),
  };
}

import type { FigureHeight } from "@kyr/node-kit/raised-figures.ts";
import {
  cellSidesOf,
  type PlacedCell,
  percentOf,
  type TableLayout,
} from "../edits/table-layout.ts";
import { fillOf, type Rgb, rgbOf } from "../model/colors.ts";
import { type FontKind, fontKindOf, lineHeightOf } from "../model/fonts.ts";
import { figureHeightIn, HIGHLIGHT_COLORS, isStruckOutIn } from "../model/formatting.ts";
import {
  attributeIn,
  isOnIn,
  type Layers,
  layersNamed,
  propertyIn,
  twipsIn,
  valueIn,
} from "../model/layers.ts";
import { fontIn, fontSizeIn, isComplexIn, type Look, paragraphLayers } from "../model/look.ts";
import { indentsIn, spacingIn, type TabStop, tabStopsIn } from "../model/paragraph-layout.ts";
import { framePlacementOf, type Placement } from "../model/placement.ts";
import { isTrue, propertyValue, switchOf } from "../model/properties.ts";
import type { XmlElement } from "../xml/tree.ts";

// All lengths are in points.

/** How text is drawn on a page. */
export interface TextLook {
  font: FontKind;
  size: number;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strikeout: boolean;
  capitals: "all" | "small" | undefined;
  script: FigureHeight | undefined;
  color: Rgb | undefined;
  /** Whether the colour gives way where it can't be read, because the fill that it suits isn't drawn. */
  adapts?: boolean;
  fill: Rgb | undefined;
  /** The height of a single-spaced line, in ems. */
  lineHeight: number;
}

/** How a paragraph is placed on a page. */
export interface ParagraphLook {
  left: number;
  right: number;
  firstLine: number;
  before: number;
  after: number;
  /** Whether the space before it includes that after the paragraph above. */
  sharesSpaceAbove: boolean;
  /** The height of its lines: a multiple of single spacing, and limits. */
  spacing: number;
  leastHeight: number;
  exactHeight: number | undefined;
  alignment: "start" | "center" | "end" | "justify";
  isRightToLeft: boolean;
  startsPage: boolean;
  keepsWithNext: boolean;
  /** Whether all of it stays on one page. */
  keepsLines: boolean;
  /** Whether a page may begin with its last line, or end with its first one. */
  allowsSingleLines: boolean;
  /** Where it stands if it lies in a frame. */
  place: Placement | undefined;
  tabs: TabStop[];
  defaultTab: number;
  frame: Frame;
  /** The line to a neighbour in the same frame, as on a sheet to write on. */
  between: Stroke | undefined;
  /** What stands between its list label and its text. */
  labelGap: string;
  /** The look of its mark, which sets the height of an empty line and the look of its list label. */
  mark: TextLook;
}

/** A border. */
export interface Stroke {
  width: number;
  /** The distance to the text of its paragraph. Cells have margins instead. */
  space: number;
  color: Rgb | undefined;
}

/** The fill and the borders of a paragraph or cell. */
export interface Frame {
  fill: Rgb | undefined;
  top: Stroke | undefined;
  bottom: Stroke | undefined;
  left: Stroke | undefined;
  right: Stroke | undefined;
}

export const NO_FRAME: Readonly<Frame> = {
  fill: undefined,
  top: undefined,
  bottom: undefined,
  left: undefined,
  right: undefined,
};

/** Whether anything of a frame is drawn. */
export function isFramed({ fill, top, bottom, left, right }: Frame): boolean {
  return Boolean(fill || top || bottom || left || right);
}

/** How a cell is drawn. */
export interface CellLook extends Frame {
  /** The distances between its borders and its text. */
  margins: Record<"top" | "bottom" | "left" | "right", number>;
  /** Whether its text goes on in the row below, into which the cell is merged. */
  goesOn: boolean;
  /** How much of the free height is above its text. */
  shareAbove: number;
}

const ALIGNMENTS = new Map<string | undefined, ParagraphLook["alignment"]>([
  ["center", "center"],
  ["right", "end"],
  ["end", "end"],
  ["both", "justify"],
  ["distribute", "justify"],
]);

const LABEL_GAPS = new Map([
  ["tab", "\t"],
  ["space", " "],
]);

/** The emphasis of text with these `w:rPr` layers. */
export function emphasisIn(layers: Layers) {
  const isComplex = isComplexIn(layers);
  return {
    bold: isOnIn(layers, isComplex ? "w:bCs" : "w:b"),
    italic: isOnIn(layers, isComplex ? "w:iCs" : "w:i"),
    underline: (valueIn(layers, "w:u") ?? "none") !== "none",
    strikeout: isStruckOutIn(layers),
  };
}

/** The look of text with these `w:rPr` layers. */
export function textLookOf(look: Look, layers: Layers): TextLook {
  const font = fontIn(look, layers);
  const highlight = valueIn(layers, "w:highlight") ?? "";
  const marker = Object.hasOwn(HIGHLIGHT_COLORS, highlight) ? HIGHLIGHT_COLORS[highlight] : "";
  const fill = rgbOf(marker?.slice(1)) ?? fillOf(propertyIn(layers, "w:shd"));
  return {
    font: fontKindOf(font),
    size: fontSizeIn(layers),
    ...emphasisIn(layers),
    capitals: isOnIn(layers, "w:caps")
      ? "all"
      : isOnIn(layers, "w:smallCaps")
        ? "small"
        : undefined,
    script: figureHeightIn(layers),
    color: rgbOf(valueIn(layers, "w:color")),
    fill,
    lineHeight: lineHeightOf(font),
  };
}

/** The look of a paragraph. `alike` says which of its neighbours have its style. */
export function paragraphLookOf(
  look: Look,
  paragraph: XmlElement,
  tableStyles: Layers,
  mark: TextLook,
  alike: { before: boolean; after: boolean },
): ParagraphLook {
  const layers = paragraphLayers(look, paragraph, tableStyles);
  const { left, right, firstLine } = indentsIn(layers);
  const line = Math.max(0, twipsIn(layers, "w:spacing", "w:line") ?? 0);
  const rule = attributeIn(layers, "w:spacing", "w:lineRule") ?? "auto";
  const framePlace = propertyIn(layers, "w:framePr");
  return {
    left: left / 20,
    right: right / 20,
    firstLine: firstLine / 20,
    before: spacingIn(layers, "before", alike.before) / 20,
    after: spacingIn(layers, "after", alike.after) / 20,
    sharesSpaceAbove:
      !look.addsSpaces || isTrue(attributeIn(layers, "w:spacing", "w:beforeAutospacing")),
    spacing: rule === "auto" && line ? line / 240 : 1,
    leastHeight: rule === "atLeast" ? line / 20 : 0,
    exactHeight: rule === "exact" && line ? line / 20 : undefined,
    alignment: ALIGNMENTS.get(valueIn(layers, "w:jc")) ?? "start",
    isRightToLeft: isOnIn(layers, "w:bidi"),
    startsPage: isOnIn(layers, "w:pageBreakBefore"),
    keepsWithNext: isOnIn(layers, "w:keepNext"),
    keepsLines: isOnIn(layers, "w:keepLines"),
    allowsSingleLines: switchOf(propertyIn(layers, "w:widowControl")) === false,
    place: framePlace && framePlacementOf(framePlace),
    tabs: tabStopsIn(layers).map((stop) => ({ ...stop, at: stop.at / 20 })),
    defaultTab: look.defaultTab / 20,
    frame: frameIn(layers),
    between: strokeOf(propertyIn(layersNamed(layers, "w:pBdr"), "w:between")),
    labelGap:
      LABEL_GAPS.get(propertyValue(look.itemOf(paragraph)?.definition, "w:suff") ?? "tab") ?? "",
    mark,
  };
}

function frameIn(layers: Layers): Frame {
  return {
    ...bordersIn(layersNamed(layers, "w:pBdr")),
    fill: fillOf(propertyIn(layers, "w:shd")),
  };
}

/** The borders that the elements for each side state. */
export function bordersIn(layers: Layers): Frame {
  const strokeAt = (side: string) => strokeOf(propertyIn(layers, `w:${side}`));
  return {
    fill: undefined,
    top: strokeAt("top"),
    bottom: strokeAt("bottom"),
    left: strokeAt("left"),
    right: strokeAt("right"),
  };
}

/**
 * The look of a cell in one of the rows that it covers. `styles` are the parts of the table's style
 * that apply to it.
 */
export function cellLookOf(
  table: TableLayout,
  row: XmlElement,
  placed: PlacedCell,
  styles: Layers,
  rowIndex: number,
): CellLook {
  const own = layersNamed([placed.cell, ...styles], "w:tcPr");
  const sides = cellSidesOf(table, row, placed, own);
  const goesOn = rowIndex < placed.row + placed.rows - 1;
  return {
    fill: fillOf(
      propertyIn([...own, ...layersNamed([row], "w:tblPrEx"), ...table.layers], "w:shd"),
    ),
    top: rowIndex === placed.row ? strokeOf(sides.top.line) : undefined,
    bottom: goesOn ? undefined : strokeOf(sides.bottom.line),
    left: strokeOf(sides.left.line),
    right: strokeOf(sides.right.line),
    margins: {
      top: sides.top.margin / 20,
      bottom: sides.bottom.margin / 20,
      left: sides.left.margin / 20,
      right: sides.right.margin / 20,
    },
    goesOn,
    shareAbove: { center: 0.5, bottom: 1 }[valueIn(own, "w:vAlign") ?? ""] ?? 0,
  };
}

/** The place of a table between the margins, and how its rows take room. */
export function tablePlaceOf(table: TableLayout, rows: readonly XmlElement[]) {
  const { layers } = table;
  const alignment = ALIGNMENTS.get(valueIn(layers, "w:jc"));
  return {
    percent: percentOf(table),
    heights: rows.map(
      (row) => (twipsIn(layersNamed([row], "w:trPr"), "w:trHeight", "w:val") ?? 0) / 20,
    ),
    wholeRows: rows.map((row) => isOnIn(layersNamed([row], "w:trPr"), "w:cantSplit")),
    alignment: alignment === "center" || alignment === "end" ? alignment : undefined,
    indent: (twipsIn(layers, "w:tblInd", "w:w") ?? 0) / 20,
  };
}

function strokeOf(line: XmlElement | undefined): Stroke | undefined {
  const { "w:val": kind = "nil", "w:sz": eighths, "w:color": color } = line?.attributes ?? {};
  const space = Number(line?.attributes["w:space"]) || 0;
  if (kind === "nil" || kind === "none") return undefined;
  return {
    width: Math.min(6, Math.max(0.5, (Number(eighths) || 0) / 8)),
    space: Math.min(31, Math.max(0, space)),
    color: rgbOf(color),
  };
}

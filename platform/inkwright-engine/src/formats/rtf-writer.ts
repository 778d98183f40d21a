/*
 * Writes outline blocks as an RTF file: a head with font, colors, styles and list definitions,
 * then the paragraphs and tables in order. Lists are gathered from the whole outline first,
 * because the head must define what paragraphs refer to by number. Paragraphs bring their
 * formatting along, and `paragraphOf` leaves out the closing `\par` so that the last paragraph of
 * a cell can end with `\cell` instead. Span texts, list labels and link targets pass through
 * `escaped`.
 */
import { headingSizeOf } from "../edits/styles.ts";
import { LIST_LEVELS } from "../model/numbering.ts";
import {
  EMPHASES,
  firstItemsOf,
  flattened,
  leadsOutside,
  type OutlineBlock,
  type OutlineCell,
  type OutlineItem,
  type OutlineParagraph,
  type OutlineTable,
  type Span,
  spansByLink,
  startOf,
  withEmptyCells,
} from "./outline.ts";

/** In twips. */
const TEXT_WIDTH = 9360;
const CONTROLS = { bold: "\\b", italic: "\\i", underline: "\\ul", strikeout: "\\strike" };
const HEIGHT_CONTROLS = { superscript: "\\super", subscript: "\\sub" };
const LINK_COLOR = "{\\colortbl;\\red5\\green99\\blue193;}";
const CELL_BORDERS = ["t", "l", "b", "r"].map((side) => `\\clbrdr${side}\\brdrs\\brdrw10`).join("");

/** The format's numbers for digits, small letters and small Roman numerals, and for a bullet. */
const NUMBER_FORMATS = [0, 4, 2];
const BULLET_FORMAT = 23;

/** Writes an RTF file. The paragraphs of a nested table stand in the outer cell. */
export function writeRtf(outline: readonly OutlineBlock[]): Uint8Array {
  const headings = Array.from(
    { length: 9 },
    (_, index) => `{${headingControls(index + 1)} heading ${index + 1};}`,
  );
  const lists = [...firstItemsOf(outline).values()];
  // A paragraph's `\ls` names an override, not a list. Both get the list's id, so one number leads
  // through.
  const overrides = lists.map(
    ({ id }) => `{\\listoverride\\listid${id}\\listoverridecount0\\ls${id}}`,
  );
  const hasLinks = flattened(outline).some(({ spans }) =>
    spans.some(({ link }) => leadsOutside(link)),
  );
  const lines = [
    `{\\rtf1\\ansi\\ansicpg1252\\deff0\\uc1{\\fonttbl{\\f0\\fswiss Calibri;}}${hasLinks ? LINK_COLOR : ""}`,
    `{\\stylesheet{\\s0 Normal;}${headings.join("")}}`,
    `{\\*\\listtable${lists.map(listDefinition).join("")}}{\\*\\listoverridetable${overrides.join("")}}`,
    ...outline.map((block) =>
      block.kind === "table" ? tableOf(block) : `${paragraphOf(block, "")}\\par`,
    ),
    "}\n",
  ];
  return new TextEncoder().encode(lines.join("\n"));
}

/**
 * Stands in the style and again in the paragraph, since a reader may not apply a style by its
 * number alone. Outline levels count from 0, and `\fs` counts half points, hence the doubling.
 */
function headingControls(level: number): string {
  return `\\s${level}\\outlinelevel${level - 1}\\keepn\\sb240\\b\\fs${headingSizeOf(level) * 2}`;
}

function listDefinition(first: OutlineItem): string {
  const levels = Array.from({ length: LIST_LEVELS }, (_, level) => {
    const isBullet = first.kind === "bullet";
    const format = isBullet ? BULLET_FORMAT : NUMBER_FORMATS[level % NUMBER_FORMATS.length];
    // The first byte of `\leveltext` is its length: `\'02` covers the placeholder for the level's
    // number and the period, and `\levelnumbers` gives the placeholder's position. The level fills
    // one hex digit, so it must stay a single digit.
    const text = isBullet
      ? "{\\leveltext\\'01\\u8226?;}{\\levelnumbers;}"
      : `{\\leveltext\\'02\\'0${level}.;}{\\levelnumbers\\'01;}`;
    return `{\\listlevel\\levelnfc${format}\\levelstartat${level === 0 ? startOf(first) : 1}${text}${indentOf(level)}}`;
  });
  return `{\\list${levels.join("")}\\listid${first.id}}`;
}

function indentOf(level: number): string {
  return `\\fi-360\\li${720 * (level + 1)}`;
}

function paragraphOf(paragraph: OutlineParagraph, extra: string): string {
  const { spans, heading, item, isRightToLeft, bookmarks = [] } = paragraph;
  const marks = bookmarks.map((name) => `{\\*\\bkmkstart ${name}}{\\*\\bkmkend ${name}}`).join("");
  const text = spansByLink(spans).map(({ link, spans: own }) =>
    link ? linked(link, own) : own.map(spanOf).join(""),
  );
  const direction = isRightToLeft ? "\\rtlpar\\qr" : "";
  const label = item ? `{\\listtext ${escaped(item.label)}\\tab}` : "";
  const list = item ? `\\ls${item.id}\\ilvl${item.level}${indentOf(item.level)}` : "";
  const style = heading ? headingControls(heading) : "\\fs22";
  // `extra` must follow `\pard`, which would clear `\intbl`. The space after the controls ends the
  // last one and isn't text.
  return `\\pard\\plain${extra}\\sa160${direction}${style}${list} ${label}${marks}${text.join("")}`;
}

function tableOf({ rows }: OutlineTable): string {
  const rowOf = (merged: OutlineCell[]) => {
    const cells = withEmptyCells(merged);
    // A cell of three columns gives `\clmgf`, `\clmrg`, `\clmrg`: one role per column, not per
    // cell.
    const roles = merged.flatMap((cell) =>
      Array.from({ length: cell.columns }, (_, index) =>
        index > 0 ? "\\clmrg" : cell.columns > 1 ? "\\clmgf" : "",
      ),
    );
    // With four columns the right edges are 2340, 4680, 7020 and 9360.
    const edges = roles.map(
      (role, index) =>
        `${role}${CELL_BORDERS}\\cellx${Math.round(((index + 1) * TEXT_WIDTH) / cells.length)}`,
    );
    const content = cells.map(
      ({ blocks }) =>
        `${flattened(blocks)
          .map((each) => paragraphOf(each, "\\intbl"))
          .join("\\par\n")}\\cell\n`,
    );
    return `\\trowd\\trgaph108${edges.join("")}\n${content.join("")}\\row`;
  };
  return rows.map(rowOf).join("\n");
}

function linked(link: string, spans: readonly Span[]): string {
  const isOutside = leadsOutside(link);
  // An inner link loses its `#` and gets the `\l` switch, whose backslash is doubled because field
  // code is RTF text too.
  const code = isOutside ? `"${escaped(link)}"` : `\\\\l "${escaped(link.slice(1))}"`;
  const text = `${isOutside ? "\\ul\\cf1 " : ""}${spans.map(spanOf).join("")}`;
  return `{\\field{\\*\\fldinst{HYPERLINK ${code}}}{\\fldrslt{${text}}}}`;
}

function spanOf(span: Span): string {
  const emphases = EMPHASES.filter((key) => span[key]).map((key) => CONTROLS[key]);
  const height = span.verticalAlign ? HEIGHT_CONTROLS[span.verticalAlign] : "";
  const controls = emphases.join("") + height;
  return controls ? `{${controls} ${escaped(span.text)}}` : escaped(span.text);
}

function escaped(text: string): string {
  return text.replace(/[\\{}]|[^ -~]/g, (character) => {
    if (character === "\t") return "\\tab ";
    if (character === "\n") return "\\line ";
    // A character is written as a signed 16-bit number.
    return "\\{}".includes(character)
      ? `\\${character}`
      : `\\u${(character.charCodeAt(0) << 16) >> 16}?`;
  });
}

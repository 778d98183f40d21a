import type { ParagraphLook } from "./looks.ts";
import { COLUMN_BREAK, type OutlineParagraph, PAGE_BREAK } from "./outline.ts";
import { type Line, lineOf, NO_AREA, ROUNDING } from "./pdf-line-layout.ts";
import type { FontsOf } from "./pdf-text.ts";
import { charactersOf, tokensOfParagraph, type Unit, widthOf } from "./pdf-units.ts";

// All lengths are in points.

const SMALLEST_WIDTH = 24;

/** What fills the way to a tab stop. */
const LEADERS = new Map<string | undefined, string>([
  ["dot", "."],
  ["middleDot", "."],
  ["hyphen", "-"],
  ["underscore", "_"],
  ["heavy", "_"],
]);

/** Breaks a paragraph into lines for a column of this width. */
export function linesOfParagraph(
  paragraph: OutlineParagraph,
  columnWidth: number,
  fontsOf: FontsOf,
): Line[] {
  const look = paragraph.look!;
  // Indents that would leave no room for text are narrowed.
  const room = Math.max(0, columnWidth - SMALLEST_WIDTH);
  const left = Math.min(look.left, room);
  const right = Math.max(0, Math.min(look.right, room - left));
  const limit = columnWidth - right;
  const fits = (width: number) => x + width <= limit + ROUNDING;
  const lines: Line[] = [];
  let units: Unit[] = [];
  /** How far the line reaches, from the side at which lines begin. */
  let x = Math.min(look.left + look.firstLine, Math.max(left, limit - SMALLEST_WIDTH));
  let start = x;

  function endLine(isWrapped: boolean, ends?: Line["ends"]): void {
    lines.push({ ...lineOf(units, look, { start, limit, columnWidth, isWrapped }), ends });
    units = [];
    start = x = left;
  }

  function add(token: Unit[]): void {
    for (const unit of token) x += unit.width;
    units.push(...token);
  }

  /** Adds a word, which goes to the next line if it doesn't fit, and is cut if it fits on none. */
  function addWord(token: Unit[]): void {
    const width = widthOf(token);
    if (!fits(width) && units.some(({ kind }) => kind === "word")) endLine(true);
    if (fits(width)) {
      add(token);
      return;
    }
    for (const each of token.flatMap(charactersOf)) {
      if (!fits(each.width) && units.length > 0) endLine(true);
      add([each]);
    }
  }

  const tokens = tokensOfParagraph(paragraph, limit - left, fontsOf);
  for (const [index, { text, units: own }] of tokens.entries()) {
    if (text === "\n") endLine(false);
    else if (text === PAGE_BREAK) endLine(false, "page");
    else if (text === COLUMN_BREAK) endLine(false, "column");
    else if (text === "\t") {
      let following = 0;
      for (
        let next = index + 1;
        next < tokens.length && !/^[\t\n\f\v]/.test(tokens[next]!.text);
        next++
      )
        following += widthOf(tokens[next]!.units);
      if (x >= limit) endLine(true);
      add(tabUnit(own[0]!, x, following, look, limit, columnWidth));
    } else if (text.startsWith(" ")) add(own.map((unit) => ({ ...unit, kind: "space" })));
    else addWord(own);
  }
  if (units.length > 0 || !lines.at(-1)?.ends) endLine(false);
  return withEnds(lines, paragraph);
}

/** Adds what stands above and below the lines of a paragraph. Its frame begins behind a break at its start. */
function withEnds(lines: Line[], { look, bookmarks }: OutlineParagraph): Line[] {
  const {
    frame: { top, bottom },
    before,
    after,
  } = look!;
  const isBreak = ({ ends, pieces }: Line) => ends && pieces.length === 0;
  const last = lines.at(-1)!;
  const first = lines.find((line) => !isBreak(line)) ?? last;
  for (const line of lines.slice(0, lines.indexOf(first))) line.frame = NO_AREA;
  first.bookmarks = bookmarks;
  const above = top ? top.width + top.space : 0;
  first.height += above;
  first.ascent += above;
  last.height += bottom ? bottom.width + bottom.space : 0;
  if (top) first.frame = { ...first.frame, top };
  if (bottom) last.frame = { ...last.frame, bottom };
  lines[0]!.before = before;
  last.after = after;
  return lines;
}

/** A tab that reaches the next stop. `following` is the width of the text up to the next tab or line. */
function tabUnit(
  unit: Unit,
  x: number,
  following: number,
  { tabs, defaultTab }: ParagraphLook,
  limit: number,
  columnWidth: number,
): Unit[] {
  const { tabTo } = unit;
  const stop = tabTo
    ? { at: { left: x, center: columnWidth / 2, right: limit }[tabTo], align: tabTo }
    : tabs.find(({ at }) => at > x + 0.5);
  const at = Math.min(stop?.at ?? (Math.floor(x / defaultTab + 0.01) + 1) * defaultTab, limit);
  const share =
    stop?.align === "center" ? 0.5 : /^(right|end|decimal)$/.test(stop?.align ?? "") ? 1 : 0;
  const width = Math.max(share > 0 ? 0 : 1, at - x - share * following);
  const leader = LEADERS.get(stop?.leader) ?? "";
  const count = leader ? Math.floor(width / (unit.font.widthOf(leader) * unit.size)) : 0;
  const filling = { ...unit, text: leader.repeat(count), kind: "tab" as const };
  const filled = count * unit.font.widthOf(leader) * unit.size;
  return [
    { ...filling, text: "", width: width - filled },
    ...(count > 0 ? [{ ...filling, width: filled }] : []),
  ];
}

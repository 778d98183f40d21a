import { maskCertainFences } from "./markdown-fences.ts";

/**
 * The Markdown parser is recursive in the depth of lists and quotations, and quadratic in the marks
 * of one paragraph and in the underlined headings of a text. These limits are far beyond any real
 * text, and one at a limit is still parsed in a moment.
 */
const MAX_DEPTH = 32;
const MAX_PARAGRAPH_MARKS = 2000;
const MAX_UNDERLINES = 1000;

/**
 * Marks that make the parser search backwards for a partner. Those before a space open nothing, so they
 * do that only once, as in a form with a line to fill in.
 */
const MARK = /(?<![*_~])[*_~]+(?!\S)|[*_~]|\](?!\()/g;

/** Ends a paragraph, as a blank line does. */
const NEW_BLOCK = /^[ \t]*(?:[-+*] |\d{1,9}[.)] |\|)/;
const UNDERLINE = /^[ \t>]*(?:=+|-+)[ \t]*$/;
const RULE = /^[- \t]*$|^[* \t]*$/;

/**
 * Whether parsing a Markdown text would take seconds or overflow the stack. Wherever Markdown is
 * read, such a text is shown as its source instead. Takes time in proportion to the text's length.
 * Where paragraphs end is only estimated; `LINEAR_MARKDOWN` stops the parser if that was wrong.
 */
export function isIntricateMarkdown(markdown: string): boolean {
  const depthOf = nestingReader();
  let marks = 0;
  let underlines = 0;
  let isAfterBlank = true;
  const text = markdown.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n");
  for (const line of maskCertainFences(text).split("\n")) {
    const isBlank = /^[ \t]*$/.test(line);
    if (isBlank || NEW_BLOCK.test(line)) marks = 0;
    marks += line.match(MARK)?.length ?? 0;
    if (!isAfterBlank && UNDERLINE.test(line)) underlines++;
    if (marks > MAX_PARAGRAPH_MARKS || underlines > MAX_UNDERLINES) return true;
    if (!isBlank && !RULE.test(line) && depthOf(line, isAfterBlank) > MAX_DEPTH) return true;
    isAfterBlank = isBlank;
  }
  return false;
}

/** Returns a function that takes one line after the other and tells how many blocks it may lie in. */
function nestingReader() {
  /** The columns from which text belongs to the list items that are open, the outermost first. */
  let items: number[] = [];
  return (line: string, isAfterBlank: boolean): number => {
    const opened: number[] = [];
    let quotes = 0;
    let column = 0;
    let firstColumn: number | undefined;
    for (let index = 0; index < line.length; index++) {
      const char = line[index]!;
      if (char === " ") column++;
      else if (char === "\t") column += 4 - (column % 4);
      else {
        const width = char === ">" ? 1 : listMarkerWidth(line, index);
        if (width === 0) break;
        if (char === ">") quotes++;
        else {
          firstColumn ??= column;
          opened.push(column + width + 1);
        }
        column += width;
        index += width - 1;
      }
    }
    // A line of text that goes on with a paragraph ends no list, however little it is indented.
    if (firstColumn !== undefined || isAfterBlank) {
      const start = firstColumn ?? column;
      items = [...items.filter((item) => item <= start), ...opened];
    }
    return quotes + items.length;
  };
}

const LIST_MARKER = /(?:[-+*]|\d{1,9}[.)])(?=[ \t]|$)/y;

function listMarkerWidth(line: string, index: number): number {
  LIST_MARKER.lastIndex = index;
  return LIST_MARKER.exec(line)?.[0].length ?? 0;
}

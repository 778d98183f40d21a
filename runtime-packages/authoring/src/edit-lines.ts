// The subset of Markdown in which the agent writes new text: one block a line, with bold and
// italic.
import type { WrittenBlock, WrittenRun } from "@kyr/docx-model/draft.ts";
import {
  isRunningText,
  type Language,
  opensWithFigure,
  SIGNED_FIGURE,
} from "@kyr/node-kit/prose.ts";
import type { FigureHeight } from "@kyr/node-kit/raised-figures.ts";

/** A piece of new text. */
export interface InlineRun extends WrittenRun {
  /** Where it stands. Null is on the line, whatever it is put beside; left out, it stands like that. */
  height?: FigureHeight | null;
}

const HEADING_STYLES = [1, 2, 3, 4, 5, 6].map((level) => `Heading ${level}`);
const HEADING = /^(#{1,6})\s+(.*)$/s;
const BULLET = /^( *)[-*+]\s+(.*)$/s;
/** A line of a sum, such as "+ 19 % VAT" or "= 1,071 euros", whose sign belongs to the figure. */
const ADDEND = new RegExp(`^\\s*[+=]${SIGNED_FIGURE}`, "u");
const SUBTRAHEND = new RegExp(`^\\s*-${SIGNED_FIGURE}`, "u");
const NUMBERED = /^( *)((?:\d+[.)]|\{#\d+\})\s+)(.*)$/s;
const EMPHASIS = /\*\*\*(.+?)\*\*\*|\*\*(.+?)\*\*|\*(.+?)\*/g;

/** A line break within a block, as reading shows it. */
const LINE_BREAK = /<br ?\/?>/g;

/** A line that is to begin with what would otherwise make it a list item or a heading: "31\\. März". */
const ESCAPED_MARKER = /^(\s*)(\d*)\\(?=[-+#.)])/;

/** Hold an escaped asterisk and the escaped "<" of a tag while a line is parsed. */
const ESCAPED_ASTERISK = "\ue000";
const ESCAPED_TAG = "\ue001";

/** The tags for a line break and for underlining. */
const TAG = /<(?=br ?\/?>|\/?u>)/g;
const ESCAPED_TAG_START = /\\<(?=br ?\/?>|\/?u>)/g;

/**
 * The blocks of a Markdown text, at least one. Throws for a table and for a text without any. The language is
 * that of the document.
 */
export function parseBlocks(markdown: string, language?: Language): WrittenBlock[] {
  const lines = linesOf(markdown);
  const isSum = lines.some((line) => ADDEND.test(line));
  const blocks = lines.map((line) => {
    if (line.trimStart().startsWith("|")) {
      throw new Error(
        "a Markdown table cannot be inserted as blocks yet — add one with edit() and addTable(), or write it as paragraphs",
      );
    }
    const isSigned = isSum && (ADDEND.test(line) || SUBTRAHEND.test(line));
    return (
      (isSigned ? undefined : listItemOf(line, language)) ?? headingOrParagraphOf(line, language)
    );
  });
  if (blocks.length === 0) throw new Error("there is nothing to insert — the Markdown has no text");
  return blocks.map((block, at) => ({
    ...block,
    ...(isTitle(block, blocks[at + 1]) && { isTitle: true }),
  }));
}

function textOf({ runs }: Pick<WrittenBlock, "runs">): string {
  return runs.map(({ text }) => text).join("");
}

/** Whether a short line is bold, or comes before text or a list, unlike those of an address. */
function isTitle({ style, list, runs }: WrittenBlock, next?: WrittenBlock): boolean {
  const text = textOf({ runs });
  if (style || list || isRunningText(text) || /[,:;.!?]\s*$/.test(text)) return false;
  const isFollowed = next && !next.style && (next.list || isRunningText(textOf(next)));
  return Boolean(isFollowed) || runs.every(({ bold }) => bold);
}

/** The cells of each row, if a text consists of rows of a Markdown table; the line below its headings is none. */
export function parseRows(markdown: string): InlineRun[][][] | null {
  const lines = linesOf(markdown).map((line) => line.trim());
  if (lines.length === 0 || !lines.every((line) => /^\|.*\|$/s.test(line))) return null;
  const rows = lines.filter((line) => !/^\|[\s|:-]*-[\s|:-]*\|$/.test(line));
  return rows.map((line) =>
    line
      .slice(1, -1)
      .split(/(?<!\\)\|/)
      .map((cell) => parseInline(cell.replaceAll("\\|", "|").trim())),
  );
}

/**
 * The new text of an edited block. A heading counts; list and table syntax stays text, and so do the signs in words of
 * the old text, such as the backslashes and the asterisk in "C:\\Temp\\*.txt".
 */
export function parseEditLine(markdown: string, old = ""): WrittenBlock {
  const lines = linesOf(withOwnSigns(markdown, old));
  if (lines.length === 0) {
    throw new Error("an edit needs the block's new text — to remove a block, use removeBlocks()");
  }
  if (lines.length > 1) {
    throw new Error(
      `an edit replaces one block's text, and this is ${lines.length} lines — insert the rest after it. A paragraph with a line break inside it cannot be edited by words; use replace-text for words in it.`,
    );
  }
  const [line] = lines;
  const hasOwnBackslash = [old, line!].every((each) => ESCAPED_MARKER.test(each));
  return hasOwnBackslash ? paragraphOf(line!.trim()) : headingOrParagraphOf(line!);
}

/** Cuts a line into plain, bold, italic and underlined runs. Only underlining goes together with others. */
export function parseInline(text: string): InlineRun[] {
  const line = text.replaceAll("\\*", ESCAPED_ASTERISK).replace(ESCAPED_TAG_START, ESCAPED_TAG);
  const runs: InlineRun[] = [];
  const add = (piece: string, bold = false, italic = false) => {
    const text = piece.replaceAll(ESCAPED_ASTERISK, "*").replace(LINE_BREAK, "\n");
    if (piece !== "") runs.push({ text, bold, italic });
  };
  let end = 0;
  for (const { 0: whole, 1: both, 2: bold, 3: italic, index } of line.matchAll(EMPHASIS)) {
    add(line.slice(end, index));
    add(both ?? bold ?? italic!, italic === undefined, bold === undefined);
    end = index + whole.length;
  }
  add(line.slice(end));
  const underlined = line.includes("<u>") ? withUnderlining(runs) : runs;
  return underlined.map((run) => ({ ...run, text: run.text.replaceAll(ESCAPED_TAG, "<") }));
}

/** Holds the signs that a block's old text has, too: the asterisks of its words, and its tags, are characters. */
function withOwnSigns(markdown: string, old: string): string {
  const text = hasTag(old) ? markdown.replace(TAG, ESCAPED_TAG) : markdown;
  if (!old.includes("*")) return text;
  const words = new Set(old.split(/\s+/).map(withoutPunctuation));
  return text.replace(/\S+/g, (word) =>
    words.has(withoutPunctuation(word)) ? word.replaceAll("*", ESCAPED_ASTERISK) : word,
  );
}

/** A word without the signs that may change around it. */
function withoutPunctuation(word: string): string {
  return word.replace(/^["'“”„‘«([]+|(?<!["'“”’»)\].,:;!?])["'“”’»)\].,:;!?]+$/g, "");
}

/** Whether a plain text has a tag that would stand for formatting in Markdown. */
export function hasTag(text: string): boolean {
  return text.search(TAG) >= 0;
}

function withUnderlining(runs: readonly InlineRun[]): InlineRun[] {
  let underline = false;
  return runs.flatMap((run) =>
    run.text.split(/(<\/?u>)/).flatMap((text) => {
      if (/^<\/?u>$/.test(text)) underline = text === "<u>";
      else if (text !== "") return { ...run, text, ...(underline && { underline }) };
      return [];
    }),
  );
}

function linesOf(markdown: string): string[] {
  return markdown.split(/\r?\n/).filter((line) => line.trim() !== "");
}

function paragraphOf(text: string, isProse = opensWithFigure(text)): WrittenBlock {
  return { style: null, list: null, runs: parseInline(text), ...(isProse && { isProse }) };
}

function headingOrParagraphOf(line: string, language?: Language): WrittenBlock {
  const heading = HEADING.exec(line);
  if (!heading) {
    const text = line.replace(ESCAPED_MARKER, "$1$2").trim();
    return paragraphOf(text, text !== line.trim() || opensWithFigure(text, language));
  }
  const style = HEADING_STYLES[heading[1]!.length - 1]!;
  const text = heading[2]!;
  const isProse = opensWithFigure(text, language);
  return { style, list: null, runs: parseInline(text), ...(isProse && { isProse }) };
}

function listItemOf(line: string, language?: Language): WrittenBlock | undefined {
  const levelOf = (indent: string) => Math.floor(indent.length / 2);
  const bullet = BULLET.exec(line);
  if (bullet) {
    const list = { kind: "bullet", level: levelOf(bullet[1]!) } as const;
    return { style: null, list, runs: parseInline(bullet[2]!) };
  }
  const numbered = NUMBERED.exec(line);
  if (!numbered || opensWithFigure(line, language)) return undefined;
  const list = { kind: "numbered", level: levelOf(numbered[1]!), marker: numbered[2]! } as const;
  return { style: null, list, runs: parseInline(numbered[3]!) };
}

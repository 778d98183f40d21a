import { readingsOf } from "@kyr/node-kit/broken-words.ts";
import { type Language, languageOf } from "@kyr/node-kit/prose.ts";
import { COLUMN_BORDER, currentText, independentStatementsOf } from "./statements.ts";

/** Passages as they are compared with a claim. */
export interface ReadPassages {
  /** What they say, each sentence by itself. */
  sentences: readonly string[];
  /** Decides how numbers are read. */
  language: Language | undefined;
}

/** What the app adds below a Word block about its tracked changes; it quotes deleted text. */
const CHANGE_LIST = "\n[This block has ";
/** A longer text that doesn't end a sentence probably goes on, on the next page, in characters. */
const LONGEST_LINE = 100;
/** The first row of a table. It only says what the figures below it are. */
const HEADINGS = /^(?=[^\n]*\n[^\n]* \|)[^\n]* \|[^\n]*\n/;
const LINK_TARGET = /(?<=\])\([^)\s(]*\)/g;

/** A passage as it was cited, without what the app says about its changes. */
export function withoutChangeList(passage: string): string {
  return passage.split(CHANGE_LIST, 1)[0]!;
}

/** A table's row without the text of the cited cell, which the app adds below it. */
export function withoutCell(passage: string): string {
  const lines = withoutChangeList(passage).split("\n");
  const row = lines.findLastIndex((line) => COLUMN_BORDER.test(line));
  return row < 0 ? passage : lines.slice(0, row + 1).join("\n");
}

/** Reads passages without Word markup and Markdown link targets. */
export function readPassages(passages: readonly string[]): ReadPassages {
  const texts = passages.map((passage) => {
    const text = currentText(withoutChangeList(passage))
      .replace(LINK_TARGET, "")
      .replace(HEADINGS, "");
    const isLong = text.length > LONGEST_LINE && !COLUMN_BORDER.test(text);
    return isLong && /[\p{L}\d,]$/u.test(text) ? `${text} …` : text;
  });
  // One may go on with the one before it, as the items of a Word document's list do.
  const text = texts.join("\n\n");
  return {
    sentences: readingsOf(text).flatMap(independentStatementsOf),
    language: languageOf(text),
  };
}

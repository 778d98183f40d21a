import { isSentence } from "@kyr/node-kit/prose.ts";
import type { BlockIndex } from "./block-index.ts";
import { indexWords, type WordIndex } from "./passage-search.ts";

/** A piece of a document that can be cited. */
export interface Passage {
  /** As a person sees it. */
  text: string;
  /** What stands above the columns, if it is the row of a table; empty if nothing does. */
  columns?: string | undefined;
  /** What the text completes, such as "If the rent is late:"; of a table's row, the heading above the table. */
  opening?: string | undefined;
  /** Whether it is known to be the heading of what is below it. */
  isHeading?: boolean | undefined;
  /** From 0; text documents have one page. */
  pageIndex: number;
  /** The destination of a link to it, given what the document is called. */
  target: (name: string) => string;
  /** The cells of a table's row, if each can be cited by itself. */
  cells?: readonly Passage[];
}

/** What is known of a document's pages. */
export interface Pages extends Omit<BlockIndex, "elements"> {
  /** What the passages leave out, for the model. */
  remark?: string;
}

export const ONE_PAGE: Pages = { pageCount: 1, pagesWithoutText: [], outline: [] };

export interface ReadDocument extends Pages {
  /** How much text it has, in characters. */
  length: number;
  passages: readonly Passage[];
  /** Made when the document is first searched. */
  words: WordIndex;
}

export function readDocument(pages: Pages, passages: readonly Passage[]): ReadDocument {
  let words: WordIndex | undefined;
  return {
    ...pages,
    length: passages.reduce((sum, { text }) => sum + text.length, 0),
    passages: withHeadings(passages),
    get words() {
      words ??= indexWords(passages.map((passage) => passage.text));
      return words;
    },
  };
}

/** In characters. */
const LONGEST_HEADING = 300;

/** Tells the rows of each table the heading above it, as others may have the same columns. */
function withHeadings(passages: readonly Passage[]): Passage[] {
  let heading: string | undefined;
  return passages.map((passage, at) => {
    const { text, columns } = passage;
    if (columns !== undefined) return { ...passage, opening: heading };
    const isRightBelowTable = passages[at - 1]?.columns !== undefined;
    if (passage.isHeading && text.length <= LONGEST_HEADING) heading = text;
    // It may be a heading that isn't known as one, or the caption of the table above.
    else if (isRightBelowTable || !isSentence(text)) heading = undefined;
    return passage;
  });
}

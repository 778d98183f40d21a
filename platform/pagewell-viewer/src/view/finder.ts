import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";
import type { TextItem } from "pdfjs-dist/types/src/display/api.js";
import { pageAt } from "../edits/documents.ts";
import { type PageRect, toPageRect } from "../edits/page-geometry.ts";
import { differences, type Snapshot } from "../edits/snapshot.ts";
import { boxOf, type Run } from "../edits/text-run.ts";
import { typedEdits, typedRuns } from "../edits/typed-text.ts";
import { PDFFindController } from "./pdfjs.ts";

/** In letter sizes. */
const NARROWEST_SPACE = 0.15;

/** A hyphen that pdf.js doesn't recognise as one that breaks a word at the end of a line. */
const TYPOGRAPHIC_HYPHEN_AT_END = /\u2010(?=\n)/g;

/** What was typed onto a page. Its characters are counted on from the printed ones. */
interface TypedPart {
  page: PDFPageProxy;
  start: number;
  runs: Run[];
}

interface PrintedText {
  text: string;
  /** Without line ends, which pdf.js doesn't count. */
  length: number;
}

/** A match in typed text. */
export interface TypedMatch {
  index: number;
  isSelected: boolean;
  /** One for each line that it touches. */
  rects: PageRect[];
}

/**
 * pdf.js's search, which reads only printed text, extended to what people have typed onto the pages.
 * It gets a page's typed text after the printed one. Its marks need pdf.js's text layer, which has
 * only printed text, so the matches in typed text are marked by `TypedMarks`.
 */
export class Finder extends PDFFindController {
  #document: PDFDocumentProxy | null = null;
  #printed = new Map<number, Promise<PrintedText>>();
  #typed = new Map<number, TypedPart>();
  /** The edits of typed text that the search knows. */
  #edits: Snapshot = new Map();
  /** The pages that the search hasn't read yet. */
  #unread = 0;
  /** Called after each page that the search has read. */
  onRead = (): void => {};

  override get pageMatches(): number[][] {
    return (super.pageMatches ?? []).map((starts: number[], pageIndex) => {
      const typed = this.#typed.get(pageIndex);
      return typed ? starts.filter((start) => start < typed.start) : starts;
    });
  }

  /** pdf.js's viewers call this, also those that are not on show. */
  override setDocument(): void {}

  /** Searches this document from now on. */
  search(document: PDFDocumentProxy): void {
    this.#document = document;
    this.#printed.clear();
    this.#startAfresh();
  }

  /** Whether there may be matches that aren't found yet. */
  get isReading(): boolean {
    return this.#unread > 0;
  }

  knows(edits: Snapshot): boolean {
    return differences(this.#edits, typedEdits(edits)).length === 0;
  }

  /** Lets the next search find what has been typed by now. */
  learn(edits: Snapshot): void {
    if (this.knows(edits)) return;
    this.#edits = typedEdits(edits);
    this.#startAfresh();
  }

  /** The pages read so far that have typed text. */
  get typedPages(): Iterable<number> {
    return this.#typed.keys();
  }

  typedMatches(pageIndex: number): TypedMatch[] {
    const typed = this.#typed.get(pageIndex);
    if (!typed || !this.highlightMatches) return [];
    const lengths: number[] = this.pageMatchesLength?.[pageIndex] ?? [];
    const starts: number[] = super.pageMatches?.[pageIndex] ?? [];
    const { pageIdx, matchIdx } = this.selected!;
    return starts.flatMap((start, index) => {
      if (start < typed.start) return [];
      const rects = rectsOf(typed, start, start + lengths[index]!);
      return { index, isSelected: pageIdx === pageIndex && matchIdx === index, rects };
    });
  }

  #startAfresh(): void {
    const edits = this.#edits;
    const typed = new Map<number, TypedPart>();
    this.#typed = typed;
    this.#unread = this.#document?.numPages ?? 0;
    const noteRead = () => {
      if (this.#typed !== typed) return;
      this.#unread--;
      this.onRead();
    };
    const getTextContent = async (pageIndex: number, options: object) => {
      const page = await pageAt(this.#document!, pageIndex);
      const printed = this.#printed.getOrInsertComputed(pageIndex, () => readText(page, options));
      const [{ text, length }, runs] = await Promise.all([printed, typedRuns(page, edits)]);
      if (runs.length > 0) typed.set(pageIndex, { page, start: length, runs });
      return { items: [{ str: text, hasEOL: !text.endsWith("\n") }, ...runs] };
    };
    const getPage = async (number: number) => ({
      getTextContent: (options: object) => getTextContent(number - 1, options).finally(noteRead),
    });
    // pdf.js's search uses nothing else of a document.
    super.setDocument((this.#document && { getPage }) as unknown as PDFDocumentProxy);
  }
}

async function readText(page: PDFPageProxy, options: object): Promise<PrintedText> {
  const { items } = await page.getTextContent(options);
  const runs = items.filter((item) => "str" in item);
  return {
    text: runs
      .map((run, index) => (endsBeforeSpace(run, runs[index + 1]) ? `${run.str}\n` : run.str))
      .join("")
      .replace(TYPOGRAPHIC_HYPHEN_AT_END, "-"),
    length: runs.reduce((sum, { str }) => sum + str.length, 0),
  };
}

/**
 * Whether white space follows a run that its text doesn't hold: a line end, or a gap before the next run
 * of a text that is read from right to left. In a form that is made of XML, runs have no place, and each
 * is a line.
 */
function endsBeforeSpace({ hasEOL, transform }: TextItem, next?: TextItem): boolean {
  if (!transform) return true;
  if (hasEOL || !next) return hasEOL;
  const [a, b, , , x, y] = transform as number[];
  const [nextX, nextY] = next.transform.slice(4);
  const size = Math.hypot(a!, b!);
  const leftward = ((x! - nextX) * a! + (y! - nextY) * b!) / size;
  return leftward - next.width > NARROWEST_SPACE * size;
}

function rectsOf({ page, runs, start: first }: TypedPart, start: number, end: number): PageRect[] {
  let next = first;
  return runs.flatMap((run) => {
    const from = Math.max(start - next, 0);
    const to = Math.min(end - next, run.str.length);
    next += run.str.length;
    return from < to ? toPageRect(page, boxOf(run, from, to)) : [];
  });
}

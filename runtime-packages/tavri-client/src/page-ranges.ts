import { ValidationError } from "./errors.ts";

/** Page indices from 0, both ends included. A negative one counts from the end: -1 is the last page. */
export interface PageRange {
  /** Default: 0. */
  start?: number;
  /** Default: -1. */
  end?: number;
}

/** Finds the page count in the service's rejection of a page. */
const OUT_OF_RANGE_PAGE_COUNT = /out of range in document with (\d+) pages/;

/** Fills in the defaults, and resolves negative ends when the page count is known. Checks no bounds. */
export function normalizePageParams(pages?: PageRange, pageCount?: number): Required<PageRange> {
  const resolve = (index: number) =>
    index < 0 && pageCount !== undefined ? pageCount + index : index;
  return { start: resolve(pages?.start ?? 0), end: resolve(pages?.end ?? -1) };
}

/** The first page that a redaction searches. Throws for a negative one. */
export function redactionStartPage(pages: PageRange): number {
  const start = pages.start ?? 0;
  if (start >= 0) return start;
  throw new ValidationError(
    "A redaction page range needs a pages.start of 0 or greater: it is a page index counted from the front of the document, and the API has no negative form for it. Name the first page to search by its 0-based index, or omit pages to search the whole document.",
    { pages },
  );
}

/** The first page to search and the number of pages; without `limit` the search runs to the end. */
export function redactionSearchRange(pages: PageRange = {}): { start: number; limit?: number } {
  const start = redactionStartPage(pages);
  const end = pages.end ?? -1;
  if (end === -1) return { start };
  if (end < -1) {
    throw new ValidationError(
      "Negative end indices other than -1 are not supported for redaction page ranges",
      { pages },
    );
  }
  if (end < start) {
    throw new ValidationError(
      `A redaction page range ends before it starts: pages.end ${end} is before pages.start ${start}, and both are inclusive.`,
      { pages },
    );
  }
  return { start, limit: end - start + 1 };
}

/** The page count that the service named when it rejected a page; undefined for any other failure. */
export function pageCountFromOutOfRangeRejection(error: unknown): number | undefined {
  if (!(error instanceof ValidationError)) return undefined;
  const count = Number(OUT_OF_RANGE_PAGE_COUNT.exec(textOf(error.details))?.[1]);
  return Number.isSafeInteger(count) && count >= 1 ? count : undefined;
}

function textOf(details: unknown): string {
  if (details instanceof Uint8Array) return new TextDecoder().decode(details);
  try {
    return JSON.stringify(details) ?? "";
  } catch {
    // The details of a local failure can be any input of the caller, also one that JSON can't hold.
    return "";
  }
}

/**
 * The ranges that stay when these pages are deleted from a document of unknown length. In a short
 * document some of them point past its end.
 */
export function keepRangesWithoutPageCount(pageIndices: readonly number[]): PageRange[] {
  const sorted = [...new Set(pageIndices)].sort((a, b) => a - b);
  const fromStart = sorted.filter((index) => index >= 0);
  const fromEnd = sorted.filter((index) => index < 0);
  const main = { start: (fromStart.at(-1) ?? -1) + 1, end: (fromEnd[0] ?? 0) - 1 };
  return [...gapsBetween([-1, ...fromStart]), main, ...gapsBetween([...fromEnd, 0])];
}

/** The ranges that stay when these pages are deleted; empty when all are. */
export function keepRangesInDocument(
  pageIndices: readonly number[],
  pageCount: number,
): PageRange[] {
  const deleted = pageIndices.map((pageIndex) => {
    const index = pageIndex < 0 ? pageCount + pageIndex : pageIndex;
    if (index >= 0 && index < pageCount) return index;
    throw new ValidationError(
      `Page index ${pageIndex} is out of range in a document with ${pageCount} pages`,
      { pageIndices, pageCount },
    );
  });
  return gapsBetween([-1, ...deleted.sort((a, b) => a - b), pageCount]);
}

/** The non-empty ranges between neighbours of an ascending list. */
function gapsBetween(indices: readonly number[]): PageRange[] {
  return indices
    .slice(1)
    .map((next, place) => ({ start: indices[place]! + 1, end: next - 1 }))
    .filter(({ start, end }) => start <= end);
}

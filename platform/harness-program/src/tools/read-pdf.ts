import type { ReadDocument } from "../documents/read-document.ts";
import {
  howToReadOn,
  lastShown,
  listPages,
  portionOf,
  rangeWithin,
  skipping,
  spanOf,
} from "./portion.ts";
import { listed } from "./tool.ts";

/** The pages to show, counted from 1, and the characters to skip on the first. */
interface PageRange {
  from?: number;
  to?: number;
  offset?: number;
}

/** Pages of a PDF for the model: one block a line, after its citation target and a tab. */
export function showPdfPages(name: string, document: ReadDocument, range: PageRange): string {
  const { pageCount, passages, pagesWithoutText, outline } = document;
  const [from, to] = rangeWithin(range, pageCount, "pages", name);
  const start = { from, offset: range.offset ?? 0 };
  const entries = passages
    .values()
    .filter(({ pageIndex }) => pageIndex >= from - 1 && pageIndex < to)
    .map(({ pageIndex, target, text }) => ({ unit: pageIndex + 1, label: target(name), text }));
  const portion = portionOf(skipping(entries, start), start);
  const last = lastShown(portion, to);
  const unread = pagesWithoutText.filter((index) => index >= from - 1 && index < last);
  const heading = [
    `${name}, ${spanOf("page", from, last)} of ${pageCount}.${howToReadOn(portion, "page")}`,
    unread.length > 0 && `Not read: ${listPages(unread)} (${NO_TEXT}).`,
    portion.next && outline.length > 0 && "Read with outline to see the pages of its chapters.",
  ];
  return [heading.filter(Boolean).join(" "), ...portion.lines].join("\n");
}

/** Why a page is missing from what was read or searched. */
export const NO_TEXT = "no text: scanned, drawn or impossible to decode";

/** The bookmarks that lead to these pages, indented by their depth. */
export function showPdfOutline(name: string, document: ReadDocument, range: PageRange): string {
  const [from, to] = rangeWithin(range, document.pageCount, "pages", name);
  const pages = `${spanOf("page", from, to)} of ${document.pageCount}`;
  const lines = document.outline
    .filter(({ pageIndex }) => pageIndex >= from - 1 && pageIndex < to)
    .map(({ title, depth, pageIndex }) => `${"  ".repeat(depth)}${title} (page ${pageIndex + 1})`);
  if (lines.length === 0) return `${name} has no outline for ${pages}.`;
  return `${name}, outline of ${pages}.\n${listed(lines)}`;
}

import { readingsOf } from "@kyr/node-kit/broken-words.ts";
import { normalized } from "@kyr/node-kit/normalized.ts";
import { withChangesAccepted } from "@kyr/node-kit/tracked-changes.ts";
import { asTyped } from "@kyr/node-kit/typed-characters.ts";
import type { Shelf } from "../documents/library.ts";
import type { Finder } from "./linear-pattern.ts";
import { listPages } from "./portion.ts";
import { NO_TEXT } from "./read-pdf.ts";
import { counted, fittingLines, MAX_LINES_LENGTH } from "./tool.ts";

/** A passage that a search found, or a part of a long one. */
export interface Hit {
  /** The name of its document. */
  name: string;
  /** What stands above the columns, if it is the row of a table; empty if nothing does. */
  columns?: string | undefined;
  /** What it completes, such as "If the rent is late:", or the heading above its table. */
  opening?: string | undefined;
  /** The whole row, if the hit is one of its cells. */
  row?: string | undefined;
  /** Makes its line of the result: how to cite it, a tab, and what it says. */
  line: () => string;
}

/** A longer passage is shown in excerpts, each with some text around its match. */
const MAX_PASSAGE_LENGTH = 1500;
const CONTEXT_LENGTH = 500;
/** How many documents that can't be read for the same reason are named. */
const MAX_UNREAD_NAMES = 5;
/** The most characters of a result that the per-document counts may take. */
const COUNTS_LENGTH = 12_000;

/**
 * What to show of a passage: nothing without a match, all of a short one, and of a long one an
 * excerpt for each match that no earlier excerpt holds. Words broken at a line's end match whole, and
 * quotation marks, hyphens and accents also as they are typed. Words match across tracked changes.
 */
export function* excerptsOf(passage: string, find: Finder): Generator<string> {
  // Many type plain quotation marks, but keep the dashes.
  const versions = [...new Set([passage, withChangesAccepted(passage)])];
  const typed = versions.flatMap((version) =>
    [true, false].map((keepsLongDashes) =>
      asTyped(normalized(version, "NFC").replaceAll("\u00ad", "").replaceAll("\t", " "), {
        keepsLongDashes,
      }),
    ),
  );
  const withoutColumns = typed.map((text) => text.replace(/\|(?: \|)* ?/g, ""));
  const readings = new Set([...versions, ...typed, ...withoutColumns].flatMap(readingsOf));
  const text = readings.values().find((reading) => !find(reading).next().done);
  if (text === undefined) return;
  if (passage.length <= MAX_PASSAGE_LENGTH) {
    yield passage;
    return;
  }
  let shownUpTo = -1;
  for (const [start, end] of find(text)) {
    if (end <= shownUpTo) continue;
    shownUpTo = end + CONTEXT_LENGTH;
    yield excerpt(text, Math.max(0, start - CONTEXT_LENGTH), shownUpTo);
  }
}

/** The start of a passage, as much as a hit may show. */
export function openingOf(passage: string): string {
  return excerpt(passage, 0, MAX_PASSAGE_LENGTH);
}

function excerpt(text: string, start: number, end: number): string {
  const before = start > 0 ? `[${start} characters before] …` : "";
  const after = end < text.length ? `… [${text.length - end} more characters]` : "";
  return before + text.slice(start, end).toWellFormed() + after;
}

/**
 * The result of a search: how many hits there are and what could not be searched, then at most `limit`
 * hits from the `from`th on, and how many each document has.
 */
export function showHits(
  hits: readonly Hit[],
  shelf: Shelf,
  { from, limit }: { from: number; limit: number },
): string {
  if (from > Math.max(1, hits.length)) {
    throw new Error(`There are ${hits.length} passages; there are none from ${from} on.`);
  }
  const counts = from === 1 && hits.length > 1 ? [countsByDocument(hits)] : [];
  const wanted = hits.slice(from - 1, from - 1 + limit).values();
  const room = MAX_LINES_LENGTH - (counts[0]?.length ?? 0);
  const lines = fittingLines(
    wanted.map(
      (hit, index) => placeOf(hit, index > 0 ? hits[from + index - 2] : undefined) + hit.line(),
    ),
    room,
  );
  const last = from + lines.length - 1;
  const unread = unreadOf(shelf);
  const heading = [
    `${counted(hits.length, "passage").replace(/^0/, "No")} found in ${counted(shelf.documents.length, "document")}.`,
    lines.length < hits.length && `These are ${from} to ${last}.`,
    last < hits.length && `Search again with from ${last + 1} for the next.`,
    unread.length > 0 && `Not searched: ${listUnread(unread)}.`,
  ];
  return [heading.filter(Boolean).join(" "), ...lines, ...counts].join("\n");
}

/**
 * What the hit needs to be understood, in lines above the first of those that follow each other: the heading above its
 * table and those of the columns, or the words that it completes. Then comes a cell's row.
 */
function placeOf(hit: Hit, above: Hit | undefined): string {
  const isSame =
    hit.name === above?.name && hit.columns === above.columns && hit.opening === above.opening;
  const row = hit.row && !(isSame && hit.row === above.row) ? note("row", hit.row) : "";
  const isPlain = (one?: Hit) => one?.columns === undefined && one?.opening === undefined;
  if (isSame || (isPlain(hit) && isPlain(above))) return row;
  const opening = hit.opening && note("below", hit.opening);
  if (hit.columns === undefined) return opening || "(text)\n";
  const columns = hit.columns ? note("columns", hit.columns) : "(columns without headings)\n";
  return (opening || (above?.opening ? "(heading unknown)\n" : "")) + columns + row;
}

/** A line above a hit, which must leave room for the hit itself. */
const note = (kind: string, text: string) => `(${kind}: ${openingOf(text)})\n`;

/** The documents in the order of their first hits. */
function countsByDocument(hits: readonly Hit[]): string {
  const byDocument = Map.groupBy(hits, ({ name }) => name);
  const counts = Array.from(byDocument, ([name, { length }]) => `${name} (${length})`);
  const shown = fittingLines(counts, COUNTS_LENGTH);
  const others = counts.length - shown.length;
  const rest = others > 0 ? `, and ${others} more documents; search a folder of them` : "";
  return `Passages by document: ${shown.join(", ")}${rest}.`;
}

/** The documents that could not be read, and the pages without text of those that could. */
function unreadOf({ documents, unread }: Shelf): Shelf["unread"] {
  const pages = documents.flatMap(({ file, document: { pagesWithoutText } }) =>
    pagesWithoutText.length > 0
      ? { name: `${listPages(pagesWithoutText)} of ${file.name}`, reason: NO_TEXT }
      : [],
  );
  return [...unread, ...pages];
}

/** Names the first documents for each reason. */
function listUnread(unread: Shelf["unread"]): string {
  const byReason = Map.groupBy(unread, ({ reason }) => reason);
  return [...byReason]
    .map(([reason, documents]) => {
      const names = documents.slice(0, MAX_UNREAD_NAMES).map(({ name }) => name);
      const others = documents.length - names.length;
      return `${[...names, ...(others > 0 ? [`${others} more`] : [])].join(", ")} (${reason})`;
    })
    .join(", ");
}

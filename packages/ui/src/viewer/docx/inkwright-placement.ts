import { normaliseForQuote } from "@kyr/agent-protocol/quote-match.ts";
import type { CitationPassage } from "@kyr/desktop-protocol/records.ts";
import type { TextSurface } from "@kyr/docx-renditions/surface.ts";
import type { DocumentPlace } from "./inkwright-engine.ts";

/** A block as it was when it was cited. Edits since then may have moved it away from its pointer. */
export type CitedBlock = Pick<CitationPassage, "pointer" | "blockText" | "row">;

/** The surfaces of a document by pointer, in document order. */
type Surfaces = ReadonlyMap<string, TextSurface>;

/** Finds the paragraph on which a citation lands now. An empty paragraph has no range. */
export function placeCitation(surfaces: Surfaces, cited: CitedBlock): DocumentPlace | undefined {
  const paragraphs =
    (cellInRow(surfaces, cited) ?? citedSurface(surfaces, cited))?.paragraphs ?? [];
  const paragraph = paragraphs.find(({ length }) => length > 0) ?? paragraphs[0];
  if (!paragraph) return undefined;
  const { pointer, length } = paragraph;
  return length > 0 ? { pointer, range: { begin: 0, end: length } } : { pointer };
}

const CELL_POINTER = /^(.*)(\/cells\/\d+)$/;
const FIRST_CELL = "/cells/0";

/** A table's cell in the row that reads as it did. Rows that were added or removed may have moved it. */
function cellInRow(surfaces: Surfaces, { pointer = "", row }: CitedBlock): TextSurface | undefined {
  const [, ownRow, column = ""] = CELL_POINTER.exec(pointer) ?? [];
  if (row === undefined || ownRow === undefined) return undefined;
  const wanted = normaliseForQuote(row);
  const isWanted = (place: string) => normaliseForQuote(rowAt(surfaces, place)) === wanted;
  if (isWanted(ownRow)) return surfaces.get(ownRow + column);
  const rows = [...surfaces.keys()].filter((at) => at.endsWith(FIRST_CELL));
  const [found, another] = rows.map((at) => at.slice(0, -FIRST_CELL.length)).filter(isWanted);
  return found === undefined || another !== undefined ? undefined : surfaces.get(found + column);
}

/** The texts of a row's cells, with a "|" between them. */
function rowAt(surfaces: Surfaces, place: string): string {
  const cells: string[] = [];
  for (let cell = surfaces.get(place + FIRST_CELL); cell; ) {
    cells.push(cell.text);
    cell = surfaces.get(`${place}/cells/${cells.length}`);
  }
  return cells.join(" | ");
}

/**
 * The block with the cited text that is nearest to the pointer, else the pointer's own block. Without a
 * pointer, one that has the text among other words will do.
 */
function citedSurface(surfaces: Surfaces, { pointer, blockText }: CitedBlock) {
  const own = pointer === undefined ? undefined : surfaces.get(pointer);
  const quote = normaliseForQuote(blockText ?? "");
  if (quote === "") return own;
  const isCandidate = ({ kind, text }: TextSurface) =>
    (pointer === undefined ? kind !== "table" : kind === citedKind(pointer)) &&
    normaliseForQuote(text) === quote;
  if (own && isCandidate(own)) return own;

  const ordered = [...surfaces.values()];
  const origin = own ? ordered.indexOf(own) : 0;
  let best = { surface: own, distance: Infinity };
  for (const [position, surface] of ordered.entries()) {
    const distance = Math.abs(position - origin);
    // Of two that are equally far, the later wins: text is more often added above than removed.
    if (distance <= best.distance && isCandidate(surface)) best = { surface, distance };
  }
  // Only a document that has changed since is searched without a pointer.
  return pointer === undefined && !best.surface ? surfaceAround(quote, ordered) : best.surface;
}

/** The paragraph in which the text begins: more was written into it since, or it was divided. */
function surfaceAround(quote: string, surfaces: readonly TextSurface[]): TextSurface | undefined {
  const beginnings: { surface: TextSurface; at: number }[] = [];
  let all = "";
  for (const surface of surfaces) {
    const text = surface.kind === "paragraph" && normaliseForQuote(surface.text);
    if (!text) continue;
    beginnings.push({ surface, at: all.length });
    all += `${text} `;
  }
  const start = all.indexOf(quote);
  return start < 0 ? undefined : beginnings.findLast(({ at }) => at <= start)?.surface;
}

function citedKind(pointer: string): "cell" | "paragraph" {
  return CELL_POINTER.test(pointer) ? "cell" : "paragraph";
}

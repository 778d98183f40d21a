import { withBorders } from "./block-text.ts";
import type { TextBlock } from "./blocks.ts";
import type { Edges } from "./tables.ts";

/** A table goes on if only so many blocks, such as page numbers, lie between its parts and the pages' edges. */
const MAX_BLOCKS_BETWEEN = 3;
/** How exactly the edges of both parts agree, in points. */
const TOLERANCE = 3;
const BORDER = /(?:^| )\|(?= |$)/;

/** Gives the rows of a table that goes on from the page before the headings that stand there. */
export function withEarlierHeadings(
  blocks: readonly TextBlock[],
  before: readonly TextBlock[],
): readonly TextBlock[] {
  const start = blocks.findIndex(isRow);
  const last = before.findLastIndex(isRow);
  const isFar = start > MAX_BLOCKS_BETWEEN || before.length - 1 - last > MAX_BLOCKS_BETWEEN;
  const columns = before[last]?.columns;
  if (start < 0 || isFar || !columns) return blocks;
  if (blocks[start]!.shown === columns) return withoutRestOfRow(blocks, columns);
  const end = endOfTable(blocks, start);
  const isInside = (block: TextBlock, at: number) => at >= start && at < end && isRow(block);
  const rows = blocks.filter(isInside);
  const earlier = before.filter((block) => block.columns === columns);
  if (blocks[start]!.columns || rows.length === 0 || !areAsWide(rows, earlier)) return blocks;
  const edges = earlier[0]!.edges!;
  const places = placesAmong(rows[0]!.edges!, edges);
  if (!places) return blocks;
  return blocks.map((block, at) => {
    if (!isInside(block, at)) return block;
    if (places.length === edges.length) return { ...block, columns };
    const cells = block.shown?.split(BORDER) ?? [];
    if (cells.length !== places.length) return block;
    const all = edges.map((_, place) => cells[places.indexOf(place)] ?? "");
    return { ...block, shown: withBorders(all), columns, edges };
  });
}

/**
 * Which of the other columns these are: all, or most, as a page may leave some empty. Nothing if one is aligned with
 * none of them.
 */
function placesAmong(own: readonly Edges[], others: readonly Edges[]): number[] | undefined {
  if (own.length === others.length) return [...others.keys()];
  if (own.length <= others.length / 2) return undefined;
  const places = own.map(({ left, right }) =>
    others.findIndex(
      (one) => Math.abs(one.left - left) < TOLERANCE || Math.abs(one.right - right) < TOLERANCE,
    ),
  );
  return places.every((place, at) => place > (places[at - 1] ?? -1)) ? places : undefined;
}

/**
 * Takes from repeated headings what isn't theirs: the rest of the row that the end of the page before cuts stands
 * right below them.
 */
function withoutRestOfRow(blocks: readonly TextBlock[], columns: string): readonly TextBlock[] {
  const headings = columns.split(BORDER);
  const haveMore = (own: string) => {
    const cells = own.split(BORDER);
    return (
      cells.length === headings.length && headings.every((text, at) => cells[at]!.startsWith(text))
    );
  };
  const own = blocks.find((block) => block.columns)?.columns;
  if (!own || own === columns || !haveMore(own)) return blocks;
  return blocks.map((block) => (block.columns === own ? { ...block, columns } : block));
}

function isRow({ columns }: TextBlock): boolean {
  return columns !== undefined;
}

/** Where a table ends that has no headings. Between its rows there may be titles. */
function endOfTable(blocks: readonly TextBlock[], start: number): number {
  let end = start;
  for (let at = start; ; at++) {
    // Rows that others have as their headings begin a table of their own.
    if (blocks[at]?.columns) return end;
    if (blocks[at]?.columns === "") continue;
    end = at;
    if (blocks[at + 1]?.columns !== "") return end;
  }
}

function areAsWide(rows: readonly TextBlock[], others: readonly TextBlock[]): boolean {
  const [one, other] = [rows, others].map((blocks) => ({
    left: blocks.reduce((least, { bounds }) => Math.min(least, bounds.x), Infinity),
    right: blocks.reduce((most, { bounds }) => Math.max(most, bounds.x + bounds.width), 0),
  }));
  return (
    Math.abs(one!.left - other!.left) < TOLERANCE && Math.abs(one!.right - other!.right) < TOLERANCE
  );
}

import { withBorders } from "./block-text.ts";
import type { TextBlock } from "./blocks.ts";
import type { Edges } from "./tables.ts";

/**
 * A table goes on from the page before if it has no headings of its own, each of its columns stands below one there,
 * and the first and the last of both are in line. The page may leave other columns empty.
 */

/** Only so many blocks, such as page numbers, lie between the parts of a table and the pages' edges. */
const MAX_BLOCKS_BETWEEN = 3;
/** How exactly columns are in line, in points. */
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
  const edges = before[last]!.edges!;
  if (blocks[start]!.columns || !placesAmong(blocks[start]!.edges!, edges)) return blocks;
  return blocks.map((block, at) => {
    const places = at >= start && at < end && isRow(block) && placesAmong(block.edges!, edges);
    if (!places) return block;
    const cells = (block.shown ?? block.text).split(BORDER);
    const all = edges.map((_, place) => cells[places.indexOf(place)] ?? "");
    return { ...block, shown: withBorders(all), columns, edges };
  });
}

/** Which of the other columns these are; nothing if they aren't among them. */
function placesAmong(own: readonly Edges[], others: readonly Edges[]): number[] | undefined {
  const places = own.map(({ left, right }) => {
    const common = others.map((other) => Math.min(right, other.right) - Math.max(left, other.left));
    const most = Math.max(...common);
    return most > 0 ? common.indexOf(most) : -1;
  });
  const areInOrder = places.every((place, at) => place > (places[at - 1] ?? -1));
  const isAsWide = isInLine(own[0]!, others[0]!) && isInLine(own.at(-1)!, others.at(-1)!);
  return areInOrder && isAsWide ? places : undefined;
}

/** Whether two columns begin or end at the same place, or have the same middle. */
function isInLine(one: Edges, other: Edges): boolean {
  const [before, after] = [one.left - other.left, one.right - other.right];
  return [before, after, (before + after) / 2].some((distance) => Math.abs(distance) < TOLERANCE);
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

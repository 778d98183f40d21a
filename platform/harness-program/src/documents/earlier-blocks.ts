interface Block extends IdUse {
  id: string;
  text?: string;
  /** The row around a table's cell. */
  row?: string;
  /** The page of a table's cell is the table's, unless it has its own. */
  page?: unknown;
  cells?: Block[];
  /** The document has changed since, so the block's place in it is not known. */
  isOutdated?: true;
}

/**
 * An id depends on a text and on how many earlier ones read the same. When a row is added above, the id of
 * "20 cm" goes to another cell. Citations of that cell then have a longer beginning of the id, and those from
 * before keep their cell.
 */
export interface IdUse {
  /** How much of the id cites the block at least, if another had the id before. */
  citedFrom?: number;
  /** How much of the id cites the block that has it by now. Only shorter beginnings cite this one. */
  citedUntil?: number;
}

const SHORTEST_ID = 8;
const WHOLE_ID = 16;

interface StoredIndex {
  elements: Block[];
  /** Blocks as earlier versions of the reader or the document had them, the latest first. */
  earlier?: Block[];
}

/**
 * Adds the blocks of a document's earlier index that its new one lacks. A block that is read differently,
 * or in which somebody has written, gets another id, and what was cited before should still be found.
 */
export function withEarlierBlocks(
  earlier: Uint8Array,
  next: Uint8Array,
  isOfSameBytes: boolean,
): Uint8Array {
  const [before, now] = [earlier, next].map(
    (bytes): StoredIndex => JSON.parse(new TextDecoder().decode(bytes)),
  ) as [StoredIndex, StoredIndex];
  const replaced = flat(before.elements);
  const moved = movedCells(replaced, now.elements, isOfSameBytes);
  const present = new Set(flat(now.elements).map(useOf));
  const lost = [...moved, ...replaced, ...(before.earlier ?? [])].filter((block) => {
    const isLost = !present.has(useOf(block));
    present.add(useOf(block));
    return isLost;
  });
  if (lost.length === 0) return next;
  // With every change, the index would grow.
  const kept = lost.slice(0, 2 * replaced.length);
  if (!isOfSameBytes) for (const block of kept) block.isOutdated = true;
  return new TextEncoder().encode(JSON.stringify({ ...now, earlier: kept }));
}

const useOf = ({ id, citedUntil }: Block) => `${id} ${citedUntil}`;

/**
 * The cells whose ids have gone to others: they still are in their row, or the others were in theirs before. Those
 * are marked as such.
 */
function movedCells(
  replaced: readonly Block[],
  elements: readonly Block[],
  isOfSameBytes: boolean,
): Block[] {
  const cells = elements.flatMap((element) => element.cells ?? []);
  const byId = new Map(cells.map((cell) => [cell.id, cell]));
  const contentOf = ({ row, text }: Block) => JSON.stringify([row, text]);
  const [before, now] = [replaced, cells].map((blocks) => new Set(blocks.map(contentOf)));
  return replaced.flatMap((old) => {
    const cell = byId.get(old.id);
    if (!cell) return [];
    const { citedFrom = SHORTEST_ID } = old;
    const isInOtherRow = old.row !== undefined && old.row !== cell.row;
    const isOther = now!.has(contentOf(old)) || before!.has(contentOf(cell));
    const hasMoved = !isOfSameBytes && isInOtherRow && isOther;
    const from = hasMoved ? Math.min(citedFrom + 1, WHOLE_ID) : citedFrom;
    if (from > SHORTEST_ID) cell.citedFrom = from;
    return from > citedFrom ? { ...old, citedUntil: from } : [];
  });
}

/** The blocks and the cells of tables, in one list. */
function flat(blocks: readonly Block[]): Block[] {
  return blocks.flatMap(({ cells = [], ...block }) => [
    block,
    ...flat(cells).map((cell) => ({ page: block.page, ...cell })),
  ]);
}

interface Block {
  id: string;
  /** The page of a table's cell is the table's, unless it has its own. */
  page?: unknown;
  cells?: Block[];
  /** The document has changed since, so the block's place in it is not known. */
  isOutdated?: true;
}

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
  const present = new Set(flat(now.elements).map(({ id }) => id));
  const replaced = flat(before.elements);
  const lost = [...replaced, ...(before.earlier ?? [])].filter(({ id }) => {
    const isLost = !present.has(id);
    present.add(id);
    return isLost;
  });
  if (lost.length === 0) return next;
  // With every change, the index would grow.
  const kept = lost.slice(0, 2 * replaced.length);
  if (!isOfSameBytes) for (const block of kept) block.isOutdated = true;
  return new TextEncoder().encode(JSON.stringify({ ...now, earlier: kept }));
}

/** The blocks and the cells of tables, in one list. */
function flat(blocks: readonly Block[]): Block[] {
  return blocks.flatMap(({ cells = [], ...block }) => [
    block,
    ...flat(cells).map((cell) => ({ page: block.page, ...cell })),
  ]);
}

import { readFile } from "node:fs/promises";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { brokenWordJoiner } from "@kyr/node-kit/broken-words.ts";
import { z } from "zod";

/** The shortest id, or beginning of one, that a block is looked up by. */
export const MIN_BLOCK_ID_PREFIX = 8;

/** As much of a document's text as tells which words have a hyphen; reading more would take too long. */
const SPELLING_SAMPLE_CHARS = 1_000_000;

/** An element of a document as it was indexed. Its members are checked once it is looked up. */
export interface IndexedElement {
  id: string;
  /** The page of a table's cell is the table's, unless it has its own. */
  page: unknown;
  element: object;
}

/** The elements of a document, found by the beginnings of their ids. */
export class BlockIndex {
  /** Whether any element had an id at all. */
  readonly hasIds: boolean;
  readonly #byPrefix: ReadonlyMap<string, IndexedElement[]>;
  /** The elements whose ids others have by now. Only shorter beginnings than that cite them. */
  readonly #before: { indexed: IndexedElement; citedUntil: number }[] = [];
  #joinBrokenWords: ((text: string) => string) | undefined;

  constructor(elements: readonly unknown[]) {
    const byId = new Map<string, IndexedElement | null>();
    for (const indexed of withIds(elements)) {
      const { citedUntil }: { citedUntil?: unknown } = indexed.element;
      if (typeof citedUntil === "number") {
        this.#before.push({ indexed, citedUntil });
        continue;
      }
      // An id that two elements share is ambiguous and finds neither.
      byId.set(indexed.id, byId.has(indexed.id) ? null : indexed);
    }
    this.hasIds = byId.size > 0;
    this.#byPrefix = Map.groupBy(
      byId.values().filter((indexed) => indexed !== null),
      ({ id }) => prefixOf(id),
    );
  }

  /** The elements whose ids begin with this text of at least `MIN_BLOCK_ID_PREFIX` characters. */
  startingWith(id: string): IndexedElement[] {
    const found = (this.#byPrefix.get(prefixOf(id)) ?? []).filter((each) => each.id.startsWith(id));
    const [before] = this.#before
      .filter(({ indexed, citedUntil }) => indexed.id.startsWith(id) && id.length < citedUntil)
      .sort((a, b) => a.citedUntil - b.citedUntil);
    return before && found.length < 2 ? [before.indexed] : found;
  }

  /** A text of the document as it is quoted: words that the ends of lines have broken are whole. */
  quotable(text: string): string {
    this.#joinBrokenWords ??= brokenWordJoiner(this.#spellingSample());
    return this.#joinBrokenWords(text);
  }

  #spellingSample(): string {
    const texts: string[] = [];
    let length = 0;
    for (const { element } of [...this.#byPrefix.values()].flat()) {
      const { text }: { text?: unknown } = element;
      if (typeof text !== "string") continue;
      texts.push(text);
      length += text.length;
      if (length > SPELLING_SAMPLE_CHARS) break;
    }
    return texts.join("\n");
  }
}

function prefixOf(id: string): string {
  return id.slice(0, MIN_BLOCK_ID_PREFIX);
}

function* withIds(elements: readonly unknown[], pageAround?: unknown): Generator<IndexedElement> {
  for (const element of elements) {
    if (typeof element !== "object" || element === null) continue;
    const {
      id,
      page = pageAround,
      cells,
    }: { id?: unknown; page?: unknown; cells?: unknown } = element;
    if (typeof id === "string" && id !== "") yield { id, page, element };
    if (Array.isArray(cells)) yield* withIds(cells, page);
  }
}

const IndexFileSchema = z.object({
  elements: z.array(z.unknown()),
  /** Blocks as an earlier version of the app or of the document had them, which answers of that time cite. */
  earlier: z.array(z.unknown()).default([]),
});

/** More than a conversation cites at a time. That of a long document takes several megabytes. */
const KEPT_INDEXES = 32;

/** The indexes that were used last, by content hash; the latest comes last. */
const indexes = new Map<string, Promise<BlockIndex>>();

/** The index with this content hash, which is read once for as long as it is in use. */
export function loadIndex(file: string, hash: string): Promise<BlockIndex> {
  const index = indexes.get(hash) ?? readIndex(file, hash);
  const isNew = !indexes.delete(hash);
  indexes.set(hash, index);
  if (isNew) index.catch(() => indexes.delete(hash));
  if (indexes.size > KEPT_INDEXES) indexes.delete(indexes.keys().next().value!);
  return index;
}

async function readIndex(file: string, hash: string): Promise<BlockIndex> {
  const bytes = await readFile(file);
  // The file was replaced after its hash was read: use it for this look-up, but don't cache it.
  if (sha256Hex(bytes) !== hash) indexes.delete(hash);
  const { elements, earlier } = IndexFileSchema.parse(JSON.parse(bytes.toString("utf8")));
  return new BlockIndex([...elements, ...earlier]);
}

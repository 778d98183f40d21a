// Turns the block ids that the agent names into positions in the body, and positions back into ids.
import {
  type AddressedElement,
  type AddressedText,
  textOfElement,
} from "@kyr/docx-model/addressing.ts";
import type { BlockRange, KnownNumber } from "@kyr/docx-model/draft.ts";
import { BODY_ELEMENTS } from "@kyr/docx-model/pointers.ts";

/** A top-level block of the body, or, with `row` and `cell`, a cell of a top-level table. All count from 0. */
export interface BlockPath {
  index: number;
  row: number | null;
  cell: number | null;
}

/** A resolved reference, with the block's full id and its text as it is addressed. */
export interface BlockTarget {
  kind: "paragraph" | "table" | "cell";
  id: string;
  path: BlockPath;
  text: string;
  /** The text with raised and lowered figures, as it was read. */
  raised: string;
}

/** A block's id and text, as they are reported after an edit. */
export interface BlockSummary {
  id: string;
  markdown: string;
}

/** The fewest digits that a reference may have. */
const MIN_ID = 8;
const BODY_BLOCK = new RegExp(`^${BODY_ELEMENTS}/(\\d+)$`);
const BODY_CELL = new RegExp(`^${BODY_ELEMENTS}/(\\d+)/rows/(\\d+)/cells/(\\d+)$`);

interface Hit {
  element: AddressedElement;
  cell?: AddressedText;
}

/** The body block or cell whose id begins with `id`. Throws for every reference that could hit the wrong one. */
export function resolveId(elements: readonly AddressedElement[], id: string): BlockTarget {
  const hit = onlyHit(elements, id);
  const { element, cell } = hit;
  if (element.story !== "body") {
    throw new Error(
      `${id} is in a ${element.story}; these edits reach the body's paragraphs, tables and cells only`,
    );
  }
  const text = cell?.text ?? textOfElement(element);
  const copies = bodyTexts(elements, hit).filter((each) => each === text).length;
  if (copies > 1) {
    throw new Error(
      `${id} is one of ${copies} blocks reading ${JSON.stringify(text)}, and an id among copies names a position that moves when any of them is edited — nothing was changed. Use edit() on the block itself — for a table, its rows() and cells().`,
    );
  }
  if (cell) {
    const [index, row, column] = BODY_CELL.exec(cell.pointer)!.slice(1).map(Number);
    const path = { index: index!, row: row!, cell: column! };
    return { kind: "cell", id: cell.id, path, text, raised: asRead(cell) };
  }
  const path = { index: bodyIndex(element.pointer)!, row: null, cell: null };
  const raised = element.kind === "paragraph" ? asRead(element) : text;
  return { kind: element.kind, id: element.id, path, text, raised };
}

function onlyHit(elements: readonly AddressedElement[], id: string): Hit {
  const prefix = id.trim().toLowerCase();
  if (prefix.length < MIN_ID || !/^[0-9a-f]+$/.test(prefix)) {
    throw new Error(
      `"${id}" is not a block id — use the id the read tool shows for the block (at least its first ${MIN_ID} characters)`,
    );
  }
  const hits = elements
    .flatMap((element): Hit[] => [
      { element },
      ...cellsOf(element).map((cell) => ({ element, cell })),
    ])
    .filter(({ element, cell }) => (cell ?? element).id.startsWith(prefix));
  if (hits.length === 0) {
    throw new Error(
      `no block has the id ${id} — its text has changed since it was read, or it was removed. Read the document again and use the id it shows now.`,
    );
  }
  if (hits.length > 1) throw new Error(`${id} names ${hits.length} blocks — use more of the id`);
  return hits[0]!;
}

/**
 * The texts that the hit could be mistaken for, including its own. A table does not count as a
 * duplicate of its own cell.
 */
function bodyTexts(elements: readonly AddressedElement[], hit: Hit): string[] {
  return elements
    .filter(({ story }) => story === "body")
    .flatMap((element) => {
      const cells = cellsOf(element).map(({ text }) => text);
      if (element !== hit.element) return [textOfElement(element), ...cells];
      return hit.cell ? cells : textOfElement(element);
    });
}

function cellsOf(element: AddressedElement): AddressedText[] {
  return element.kind === "table" ? element.cells : [];
}

/** The id and text of the block or cell at a path, if it has an id. */
export function summaryAt(
  elements: readonly AddressedElement[],
  { index, row, cell }: BlockPath,
): BlockSummary | undefined {
  const element = elements.find(({ pointer }) => pointer === `${BODY_ELEMENTS}/${index}`);
  if (!element) return undefined;
  if (row === null) return { id: element.id, markdown: describe(element) };
  const pointer = `${element.pointer}/rows/${row}/cells/${cell}`;
  const found = cellsOf(element).find((each) => each.pointer === pointer);
  return found && { id: found.id, markdown: asRead(found) };
}

/** The ids and texts of a table's cells in some rows. */
export function cellsAt(
  elements: readonly AddressedElement[],
  { index }: BlockPath,
  rows: BlockRange,
): BlockSummary[] {
  const table = elements.find(({ pointer }) => pointer === `${BODY_ELEMENTS}/${index}`)!;
  return cellsOf(table).flatMap((cell) => {
    const row = Number(BODY_CELL.exec(cell.pointer)![2]) - rows.index;
    return row >= 0 && row < rows.count ? { id: cell.id, markdown: asRead(cell) } : [];
  });
}

/** The last of the blocks with these ids that follow a place without a gap, or of the rows that follow a cell's. */
export function lastFollowing(
  elements: readonly AddressedElement[],
  path: BlockPath,
  ids: readonly string[],
): BlockPath {
  const { index, row } = path;
  const next = row === null ? { ...path, index: index + 1 } : { ...path, row: row + 1 };
  const blocks =
    row === null
      ? [summaryAt(elements, next)]
      : cellsAt(elements, path, { index: row + 1, count: 1 });
  const isNamed = blocks.some((block) => block && ids.includes(block.id));
  return isNamed ? lastFollowing(elements, next, ids) : path;
}

/** Where the paragraphs stand whose numbers are given by the beginnings of their ids. */
export function numbersByIndex(
  elements: readonly AddressedElement[],
  numbers: ReadonlyMap<string, string>,
): KnownNumber[] {
  const lengths = new Set(numbers.keys().map((id) => id.length));
  return elements.flatMap(({ id, pointer }) => {
    const index = bodyIndex(pointer);
    const [start] = lengths.values().filter((length) => numbers.has(id.slice(0, length)));
    return index === undefined || !start ? [] : { index, number: numbers.get(id.slice(0, start))! };
  });
}

function describe(element: AddressedElement): string {
  if (element.kind === "paragraph") return asRead(element);
  return `table: ${element.cells.map(asRead).join(" | ")}`;
}

/** A block's text with its raised and lowered figures. */
export function asRead({ raised, text }: AddressedText): string {
  return raised ?? text;
}

/** Whether a block's text shows a tracked insertion or deletion. */
export function hasTrackedChange(text: string): boolean {
  return text.includes("{++") || text.includes("{--");
}

function bodyIndex(pointer: string): number | undefined {
  const digits = BODY_BLOCK.exec(pointer)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

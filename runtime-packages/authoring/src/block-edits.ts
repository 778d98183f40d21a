// The edits that name blocks by id. Each resolves its ids on a fresh read and sends one block operation.
import type { AddressedElement } from "@kyr/docx-model/addressing.ts";
import type { BlockRange, WrittenBlock } from "@kyr/docx-model/draft.ts";
import { languageOf } from "@kyr/node-kit/prose.ts";
import type { BlockAnchor, BlockOp, InsertOp, RowsOp } from "./block-ops.ts";
import {
  type BlockPath,
  type BlockSummary,
  cellsAt,
  hasTrackedChange,
  lastFollowing,
  numbersByIndex,
  resolveId,
  summaryAt,
} from "./blocks.ts";
import { hasTag, type InlineRun, parseBlocks, parseEditLine, parseRows } from "./edit-lines.ts";
import { wordHunks } from "./word-hunks.ts";

/** How a change is recorded. */
export interface ChangeOptions {
  /** Records it as a tracked change instead of making it outright. */
  propose?: boolean | undefined;
  /** The name to propose under, without the "AI - " prefix. */
  author?: string | undefined;
}

/** `style` sets a paragraph style, and overrides a heading marker in the new text. */
export interface EditBlockOptions extends ChangeOptions {
  style?: string | undefined;
}

/**
 * Where new blocks go. Beside a cell means inside it, at its start or its end. Blocks or rows with the ids in `past`
 * that stand there already stay above the new ones. The new ones may be numbered by the automatic numbers in `known`,
 * which the blocks with these ids had before.
 */
export type InsertPosition = ({ at: "start" | "end" } | { before: string } | { after: string }) & {
  past?: readonly string[] | undefined;
  known?: ReadonlyMap<string, string> | undefined;
};

/** How many changes were made, and the blocks as they read now; removed ones as they read before. */
export interface BlockEditResult {
  count: number;
  blocks: BlockSummary[];
}

/** What these edits need of a document. */
export interface BlockDocument {
  allText(): Promise<string>;
  elementsNow(): Promise<AddressedElement[]>;
  textAt(path: BlockPath, options?: ChangeOptions): Promise<string>;
  lengthOf(cell: BlockPath | null): Promise<number>;
  insert(op: InsertOp | RowsOp, options?: ChangeOptions): Promise<BlockRange>;
  runBlockOp(op: BlockOp, options?: ChangeOptions): Promise<number>;
}

/** Inserts the blocks of a Markdown text, or beside a table or cell the rows that it consists of. */
export async function insertBlocks(
  document: BlockDocument,
  markdown: string,
  where: InsertPosition,
  options: ChangeOptions,
): Promise<BlockEditResult> {
  const rows = await rowsFrom(document, markdown, where, options);
  if (rows) {
    const added = await document.insert(rows, options);
    const cells = cellsAt(await document.elementsNow(), rows.anchor.path, added);
    return { count: cells.length, blocks: cells };
  }
  const blocks = parseBlocks(markdown, languageOf(await document.allText()));
  const { cell, at, anchor } = await insertionPoint(document, where, options);
  const known =
    cell || !where.known ? [] : numbersByIndex(await document.elementsNow(), where.known);
  const added = await document.insert({ op: "insert", cell, at, anchor, blocks, known }, options);
  const pathAt = (_: unknown, offset: number) => ({
    index: added.index + offset,
    row: null,
    cell: null,
  });
  const paths = cell ? [cell] : Array.from({ length: added.count }, pathAt);
  return { count: blocks.length, blocks: await summariesAt(document, paths) };
}

/** The rows of a table that a text consists of, if it goes beside a table or one of its cells. */
async function rowsFrom(
  document: BlockDocument,
  markdown: string,
  where: InsertPosition,
  options: ChangeOptions,
): Promise<RowsOp | null> {
  const texts = parseRows(markdown);
  if (!texts || "at" in where) return null;
  const isBefore = "before" in where;
  const id = isBefore ? where.before : where.after;
  const elements = await document.elementsNow();
  const { kind, path: named } = resolveId(elements, id);
  if (kind === "paragraph") return null;
  const isAmongRows = kind === "cell" && !isBefore;
  const path = isAmongRows ? lastFollowing(elements, named, where.past ?? []) : named;
  const anchor = { path, expected: await document.textAt(path, options) };
  return { op: "rows", anchor, side: isBefore ? "above" : "below", texts };
}

async function insertionPoint(
  document: BlockDocument,
  where: InsertPosition,
  options: ChangeOptions,
): Promise<{ cell: BlockPath | null; at: number; anchor: BlockAnchor | null }> {
  const elements = await document.elementsNow();
  if ("at" in where) {
    const above = { index: -1, row: null, cell: null };
    const at =
      where.at === "start"
        ? lastFollowing(elements, above, where.past ?? []).index + 1
        : await document.lengthOf(null);
    return { cell: null, at, anchor: null };
  }
  const isBefore = "before" in where;
  const id = isBefore ? where.before : where.after;
  const { kind, path: named } = resolveId(elements, id);
  const isBelow = kind !== "cell" && !isBefore;
  const path = isBelow ? lastFollowing(elements, named, where.past ?? []) : named;
  const anchor = { path, expected: await document.textAt(path, options) };
  if (kind !== "cell") return { cell: null, at: path.index + (isBefore ? 0 : 1), anchor };
  return { cell: path, at: isBefore ? 0 : await document.lengthOf(path), anchor };
}

/** Gives a paragraph or cell a new text, changing only the words that differ. */
export async function editBlock(
  document: BlockDocument,
  id: string,
  markdown: string,
  options: EditBlockOptions,
): Promise<BlockEditResult> {
  const { kind, path, text, raised } = resolveId(await document.elementsNow(), id);
  if (kind === "table") {
    throw new Error(`${id} is a whole table — edit one of its cells by the cell's own id`);
  }
  if (hasTrackedChange(text)) {
    throw new Error(
      `${id} carries tracked changes, so it cannot be rewritten whole. To counter another author's change, leave it and propose your wording beside it — insert-block --after <id> --propose <author>, or replace-text --propose on words outside their change. Accept or reject THEIR change only when the person asked for it.`,
    );
  }
  const expected = await document.textAt(path, options);
  assertNoPageField(id, text, expected);
  assertNoMixedTags(id, text, expected);
  // A cell can't be removed, so it can be emptied.
  const isEmptied = kind === "cell" && markdown.trim() === "";
  const line = isEmptied ? NO_TEXT : parseEditLine(markdown, expected);
  const fill = expected === "" && !isEmptied ? line.runs : null;
  const written = isEmptied ? [] : withEdgesOf(expected, line.runs);
  const hunks = fill ? [] : wordHunks(expected, written, raised);
  const style = options.style ?? line.style;
  const op = { op: "edit", target: { path, expected }, hunks, fill, style } as const;
  const count = hunks.length > 0 || fill || style ? await document.runBlockOp(op, options) : 0;
  return { count, blocks: await summariesAt(document, [path]) };
}

const NO_TEXT: WrittenBlock = { style: null, list: null, runs: [] };

/** A page field is read as "[page count]", where the plain text has its number. */
function assertNoPageField(id: string, shown: string, plain: string): void {
  for (const field of ["[page number]", "[page count]"]) {
    if (shown.split(field).length === plain.split(field).length) continue;
    throw new Error(
      `${id} holds a ${field} field, which an edit by words cannot keep its place around — nothing was changed. Use replace-text for words in it, or edit() and the engine's TextView.`,
    );
  }
}

/** Typed tags can't be told from those by which a line break and underlining are read. */
function assertNoMixedTags(id: string, shown: string, plain: string): void {
  const isMixed = plain.includes("\n") || shown.split("<u>").length > plain.split("<u>").length;
  if (!hasTag(plain) || !isMixed) return;
  throw new Error(
    `${id} has tags such as <br> or <u> as text, beside a real line break or underlined words, so nothing was changed. Use replace-text for words in it.`,
  );
}

/** Match the blanks of forms at the start and the end of a text. Plain spaces at its start indent it. */
const LEADING_BLANK = /^[\u2002\u00a0]{2,} ?$/;
const TRAILING_BLANK = /^[^\S\t\n]{2,}$/;

/**
 * An edit line is trimmed, so the white space around the old text, such as an indenting tab, is kept. But the
 * blank of a form is gone once something stands there.
 */
function withEdgesOf(old: string, runs: readonly InlineRun[]): InlineRun[] {
  const [text, words] = [runs.map((run) => run.text).join(""), old.trim()];
  if (words === "" || text !== text.trim()) return [...runs];
  const leading = old.slice(0, old.length - old.trimStart().length);
  const trailing = old.slice(old.trimEnd().length);
  const isLonger = text.length > words.length;
  const isStartFilled = isLonger && text.endsWith(words) && LEADING_BLANK.test(leading);
  const isEndFilled = isLonger && text.startsWith(words) && TRAILING_BLANK.test(trailing);
  const plain = (edge: string) => ({ text: edge, bold: false, italic: false });
  return [plain(isStartFilled ? "" : leading), ...runs, plain(isEndFilled ? "" : trailing)];
}

/** Removes paragraphs and whole tables of the body. */
export async function removeBlocks(
  document: BlockDocument,
  ids: readonly string[],
  options: ChangeOptions,
): Promise<BlockEditResult> {
  if (ids.length === 0) throw new Error("removeBlocks() wants at least one id");
  const elements = await document.elementsNow();
  const resolved = ids.map((id) => resolveId(elements, id));
  const cell = resolved.find(({ kind }) => kind === "cell");
  if (cell) {
    throw new Error(
      `${cell.id} is a table cell — a cell cannot be removed on its own; edit its text instead`,
    );
  }
  const targets: BlockAnchor[] = [];
  for (const { id, path } of resolved.toSorted((a, b) => b.path.index - a.path.index)) {
    if (targets.at(-1)?.path.index === path.index) throw new Error(`${id} is named twice`);
    targets.push({ path, expected: await document.textAt(path, options) });
  }
  const count = await document.runBlockOp({ op: "remove", targets }, options);
  return { count, blocks: resolved.map(({ id, text }) => ({ id, markdown: text })) };
}

/** Removes the rows of tables in which these cells stand. */
export async function removeRows(
  document: BlockDocument,
  ids: readonly string[],
  options: ChangeOptions,
): Promise<BlockEditResult> {
  const elements = await document.elementsNow();
  const rows = new Map<string, BlockPath>();
  for (const id of ids) {
    const { kind, path } = resolveId(elements, id);
    if (kind !== "cell") throw new Error(`${id} is no table cell, so it names no row`);
    rows.set(`${path.index}/${path.row}`, path);
  }
  const paths = Array.from(rows.values()).toSorted((a, b) => b.index - a.index || b.row! - a.row!);
  const removed = paths.map((path) => {
    const cells = cellsAt(elements, path, { index: path.row!, count: 1 });
    return { id: cells[0]!.id, markdown: cells.map(({ markdown }) => markdown).join(" | ") };
  });
  const targets = await Promise.all(
    paths.map(async (path) => ({ path, expected: await document.textAt(path, options) })),
  );
  const count = await document.runBlockOp({ op: "remove", targets }, options);
  return { count, blocks: removed.toReversed() };
}

async function summariesAt(document: BlockDocument, paths: readonly BlockPath[]) {
  const elements = await document.elementsNow();
  return paths.flatMap((path) => summaryAt(elements, path) ?? []);
}

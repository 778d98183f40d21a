import type {
  BlockRange,
  Container,
  Draft,
  DraftBlock,
  DraftParagraph,
  KnownNumber,
  RunFormatting,
  TextView,
  WrittenBlock,
} from "@kyr/docx-model/draft.ts";
import type { BlockPath } from "./blocks.ts";
import type { InlineRun } from "./edit-lines.ts";
import type { HunkRun, WordHunk } from "./word-hunks.ts";

/** A block and the text that it had when it was read. An operation refuses to run once that differs. */
export interface BlockAnchor {
  path: BlockPath;
  expected: string;
}

/**
 * What `blockCallback` is to do. A null `cell` stands for the body. `targets` come highest index and row first, and
 * one that is a cell stands for its row.
 */
export type BlockOp =
  | { op: "text"; path: BlockPath }
  | { op: "length"; cell: BlockPath | null }
  | InsertOp
  | RowsOp
  | EditOp
  | { op: "remove"; targets: BlockAnchor[] };

export interface InsertOp {
  op: "insert";
  cell: BlockPath | null;
  at: number;
  anchor: BlockAnchor | null;
  blocks: WrittenBlock[];
  known: KnownNumber[];
}

/** Inserts rows beside a cell, or as the first or last ones of a table. `texts` has the runs of each row's cells. */
export interface RowsOp {
  op: "rows";
  anchor: BlockAnchor;
  side: "above" | "below";
  texts: InlineRun[][][];
}

interface EditOp {
  op: "edit";
  target: BlockAnchor;
  hunks: WordHunk[];
  /** The whole text of a block that was empty. */
  fill: InlineRun[] | null;
  style: string | null;
}

/**
 * Reads, inserts, rewords or removes blocks. Returns the text for "text", where the new blocks or rows stand for
 * "insert" and "rows", and a count otherwise.
 * Runs in the editor as source text, so it may use nothing from outside its own body.
 */
export function blockCallback(draft: Draft, op: BlockOp): string | number | BlockRange {
  const body = draft.body().content();

  function placeOf({ index, row, cell }: BlockPath): string {
    return row === null ? `block ${index}` : `cell ${row},${cell} of table ${index}`;
  }

  function cellAt(path: BlockPath): Container {
    const table = body.blocklevels()[path.index];
    if (table?.type !== "table" || path.row === null) {
      throw new Error(`${placeOf(path)} is not in a table`);
    }
    const cell = table.rows()[path.row]?.cells()[path.cell!];
    if (!cell) throw new Error(`there is no ${placeOf(path)}`);
    return cell;
  }

  function blockText(block: DraftBlock): string {
    return block.type === "paragraph" ? block.asTextView().getPlainText() : "";
  }

  function cellText(cell: Container): string {
    return cell.blocklevels().map(blockText).join("\n");
  }

  function textAt(path: BlockPath): string {
    if (path.row !== null) return cellText(cellAt(path));
    const block = body.blocklevels()[path.index];
    if (!block) throw new Error(`there is no ${placeOf(path)}`);
    if (block.type === "paragraph") return block.asTextView().getPlainText();
    const cells = block.rows().flatMap((row) => row.cells());
    return cells.map(cellText).join("\t");
  }

  function check({ path, expected }: BlockAnchor): void {
    if (textAt(path) === expected) return;
    throw new Error(
      `${placeOf(path)} changed after it was read — nothing was changed. Read the document again and use the id it shows now.`,
    );
  }

  function emphasisOf({ bold, italic, underline, height }: HunkRun): RunFormatting {
    return {
      ...(bold !== false && { bold }),
      ...(italic !== false && { italic }),
      ...(underline !== false && { underline }),
      ...(height !== undefined && { verticalAlign: height }),
    };
  }

  function insert({ cell, at, anchor, blocks, known }: InsertOp): BlockRange {
    if (anchor) check(anchor);
    const container = cell ? cellAt(cell) : body;
    const added = container.addWritten(at, blocks, known);
    const paragraphs = container.blocklevels().slice(added.index, added.index + added.count);
    refuseNumber(paragraphs.map(blockText).join("\n"));
    return added;
  }

  function insertRows({ anchor, side, texts }: RowsOp): BlockRange {
    check(anchor);
    const table = body.blocklevels()[anchor.path.index];
    if (table?.type !== "table") throw new Error(`${placeOf(anchor.path)} is not in a table`);
    const { row } = anchor.path;
    const index = side === "above" ? (row ?? 0) : (row ?? table.rows().length - 1) + 1;
    for (const [offset, cells] of texts.entries()) {
      table.addRow(index + offset, cells);
      refuseNumber(table.rows()[index + offset]!.cells().map(cellText).join("\n"));
    }
    return { index, count: texts.length };
  }

  /** An automatic number that was copied from a read must not become text. */
  function refuseNumber(text: string): void {
    const [number] = /\{#[^{}]+\}/.exec(text) ?? [];
    if (!number) return;
    throw new Error(
      `${number} shows an automatic number, which no paragraph gets at this place, so nothing was changed. Insert it where that number comes next, or leave the number out.`,
    );
  }

  function remove(target: BlockAnchor): void {
    check(target);
    const { index, row } = target.path;
    const block = body.blocklevels()[index];
    if (row !== null && block?.type === "table") block.removeRow(row);
    else body.removeWithSpace(index);
  }

  function paragraphToReword(path: BlockPath): DraftParagraph {
    const place = placeOf(path);
    const held = path.row === null ? [body.blocklevels()[path.index]] : cellAt(path).blocklevels();
    if (held.length !== 1) {
      throw new Error(
        `${place} holds ${held.length} paragraphs, and an edit rewords one — nothing was changed. Use edit() on the cell's paragraphs.`,
      );
    }
    const [holder] = held;
    if (holder?.type !== "paragraph") throw new Error(`${place} is not a paragraph`);
    const inlines = holder.asTextView().inlines();
    const kind = inlines.find(({ inline }) => !["text", "tab"].includes(inline.type))?.inline.type;
    if (kind) {
      throw new Error(
        `${place} holds ${/^[aeiou]/.test(kind) ? "an" : "a"} ${kind}, which an edit by words cannot keep its place around — nothing was changed. Use replace-text for words in it, or edit() and the engine's TextView.`,
      );
    }
    return holder;
  }

  function applyHunk(view: TextView, { prefix, old, segments, anchor }: WordHunk, place: string) {
    const { head, word } = anchor ?? { head: prefix, word: old };
    if (!view.getPlainText().startsWith(head + word)) {
      throw new Error(`${place}: "${word}" is not where it was read`);
    }
    const located = { begin: head.length, end: head.length + word.length };
    const beside = anchor?.placement === "before" ? located.begin : located.end;
    const range = anchor ? { begin: beside, end: beside } : located;
    const written = segments.map((segment) => ({
      text: segment.text,
      formatting: emphasisOf(segment),
    }));
    view.setText(written, range);
  }

  function edit({ target, hunks, fill, style }: EditOp): number {
    check(target);
    const paragraph = paragraphToReword(target.path);
    const view = paragraph.asTextView();
    // From the last to the first, so that each prefix still describes the text before its hunk.
    for (const hunk of hunks.toReversed()) applyHunk(view, hunk, placeOf(target.path));
    if (fill) view.setRuns(fill);
    if (style) paragraph.setParagraphProperties({ styleId: style });
    return hunks.length + (fill ? 1 : 0) + (style ? 1 : 0);
  }

  switch (op.op) {
    case "text":
      return textAt(op.path);
    case "length":
      return (op.cell ? cellAt(op.cell) : body).blocklevels().length;
    case "insert":
      return insert(op);
    case "rows":
      return insertRows(op);
    case "edit":
      return edit(op);
    case "remove":
      for (const target of op.targets) remove(target);
      return op.targets.length;
  }
}

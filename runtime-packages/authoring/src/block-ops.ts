import type {
  Container,
  Draft,
  DraftBlock,
  DraftParagraph,
  RunFormatting,
  TextRange,
  TextView,
} from "@kyr/docx-model/draft.ts";
import type { BlockPath } from "./blocks.ts";
import type { BlockSpec, InlineRun } from "./edit-lines.ts";
import type { WordHunk } from "./word-hunks.ts";

/** A block and the text that it had when it was read. An operation refuses to run once that differs. */
export interface BlockAnchor {
  path: BlockPath;
  expected: string;
}

/** What `blockCallback` is to do. A null `cell` stands for the body; `targets` come highest index first. */
export type BlockOp =
  | { op: "text"; path: BlockPath }
  | { op: "length"; cell: BlockPath | null }
  | InsertOp
  | EditOp
  | { op: "remove"; targets: BlockAnchor[] };

interface InsertOp {
  op: "insert";
  cell: BlockPath | null;
  at: number;
  anchor: BlockAnchor | null;
  blocks: BlockSpec[];
}

interface EditOp {
  op: "edit";
  target: BlockAnchor;
  hunks: WordHunk[];
  /** The whole text of a block that was empty. */
  fill: InlineRun[] | null;
  style: string | null;
}

/** An item of a numbered list, and its number within its level. A new one has the number that it was written with. */
interface NumberedItem {
  index: number;
  number: number;
  isNew: boolean;
}

/**
 * Reads, inserts, rewords or removes blocks. Returns the text for "text", and a count otherwise.
 * Runs in the editor as source text, so it may use nothing from outside its own body.
 */
export function blockCallback(draft: Draft, op: BlockOp): string | number {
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

  function cellText(cell: Container): string {
    const textOf = (block: DraftBlock) =>
      block.type === "paragraph" ? block.asTextView().getPlainText() : "";
    return cell.blocklevels().map(textOf).join("\n");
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

  function emphasisOf({ bold, italic }: InlineRun): RunFormatting {
    return { ...(bold && { bold }), ...(italic && { italic }) };
  }

  // Text takes the look of what it is put beside, so the runs are formatted once all of them stand.
  function writeRuns(view: TextView, runs: InlineRun[]): void {
    const ranges: TextRange[] = [];
    for (const { text } of runs) {
      const range = ranges.at(-1);
      ranges.push(
        range ? view.addInlineText(text, { placement: "after", range }) : view.setText(text),
      );
    }
    for (const [index, run] of runs.entries()) {
      if (run.bold || run.italic) view.setFormatting(emphasisOf(run), ranges[index]!);
    }
  }

  /** The number of an item of a list's first level; `Infinity` for one such as "II." or "1.1". */
  function itemNumber(block: DraftBlock | undefined): number | undefined {
    const list = block?.type === "paragraph" ? block.list() : null;
    if (block?.type !== "paragraph" || list?.kind !== "numbered" || list.level > 0)
      return undefined;
    const digits = /^\D*(\d+)\D*$/.exec(block.listNumber() ?? "");
    return digits ? Number(digits[1]) : Number.POSITIVE_INFINITY;
  }

  /** The numbered items that a position belongs to or follows, by level. */
  function itemsBefore(held: DraftBlock[], at: number): NumberedItem[] {
    const items: NumberedItem[] = [];
    let outermost = Number.POSITIVE_INFINITY;
    for (let index = at - 1; index >= 0 && outermost > 0; index--) {
      const block = held[index];
      const list = block?.type === "paragraph" ? block.list() : null;
      if (list?.kind !== "numbered" || list.level > outermost) continue;
      if (list.level === outermost) items[outermost]!.number++;
      else items[list.level] = { index, number: itemNumber(block) ?? 1, isNew: false };
      outermost = list.level;
    }
    return items;
  }

  /** Whether a number such as "2.1 " stands beside an automatic one of the same level. */
  function repeatsNumber(paragraph: DraftParagraph, number: string): boolean {
    const depthOf = (one: string) => one.match(/\d+/g)?.length;
    return depthOf(paragraph.listNumber() ?? "") === depthOf(number);
  }

  function insert({ cell, at, anchor, blocks }: InsertOp): number {
    if (anchor) check(anchor);
    const container = cell ? cellAt(cell) : body;
    const held = container.blocklevels();
    const hasNumbers = blocks.some(({ list }) => list?.kind === "numbered");
    const above = hasNumbers ? itemsBefore(held, at) : [];
    const below = hasNumbers ? itemNumber(held[at]) : undefined;
    let previous = held[at - 1];

    /**
     * The list that a new item goes into: that of the item at an index, a new one, or none, so that its
     * number stays text. A number stays text if it would read differently as an automatic one.
     */
    function listFor(list: NonNullable<BlockSpec["list"]>, offset: number): number | "new" | null {
      const kind = previous?.type === "paragraph" ? previous.list()?.kind : undefined;
      if (list.kind === "bullet") return kind === "bullet" ? at + offset - 1 : "new";
      const { level } = list;
      const number = Number.parseInt(list.marker, 10);
      const last = above[level];
      const outer = kind === "bullet" ? undefined : above.slice(0, level).findLast(Boolean);
      // It goes on with the items above, or is the first of a deeper level.
      if (last && number === last.number + 1) return last.index;
      if (!last && outer && number === 1) return outer.index;
      // Right below an item, new ones may be numbered from 1 again, or all alike.
      if (kind === "numbered") {
        const restarts = number === 1 && !last?.isNew;
        const joins = level > 0 || (last && (restarts || number === last.number));
        return joins ? at + offset - 1 : null;
      }
      if (level === 0 && number === below) return at + offset + 1;
      const next = blocks[offset + 1]?.list;
      const hasNext = next?.kind === "numbered";
      // It replaces the clause above, which is then removed. A "1." may also begin a new list.
      const canReplace = number > 1 || (below === 2 && !(hasNext && next.level === level));
      if (canReplace && last?.number === number && !last.isNew) return last.index;
      return number === 1 && hasNext ? "new" : null;
    }

    for (const [offset, { style, number, list, runs }] of blocks.entries()) {
      const index = at + offset;
      const joined = list && listFor(list, offset);
      const typed = list?.kind === "numbered" && joined === null ? list.marker : "";
      if (list?.kind === "numbered") {
        above.length = Math.min(above.length, list.level);
        if (!typed)
          above[list.level] = { index, number: Number.parseInt(list.marker, 10), isNew: true };
      }
      const paragraph = container.addParagraph(index);
      const view = paragraph.asTextView();
      writeRuns(view, typed ? [{ text: typed, bold: false, italic: false }, ...runs] : runs);
      if (style) paragraph.setParagraphProperties({ styleId: style });
      if (number && repeatsNumber(paragraph, number)) {
        view.setText("", { begin: 0, end: number.length });
      }
      if (list && joined !== null) {
        const { kind, level } = list;
        const range = { index, count: 1 };
        if (joined === "new") container.setParagraphList(range, { kind, level });
        else container.applyParagraphListFrom(joined, range, { level });
      }
      previous = paragraph;
    }
    return blocks.length;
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
    const offset = prefix.length - (anchor?.placement === "after" ? 1 : 0);
    const source = view.inlines().find(({ range }) => range.end > offset)?.inline;
    const inherited = source?.type === "text" ? source.formatting() : {};
    const { head, word } = anchor ?? { head: prefix, word: old };
    if (!view.getPlainText().startsWith(head + word)) {
      throw new Error(`${place}: "${word}" is not where it was read`);
    }
    const located = { begin: head.length, end: head.length + word.length };
    let at = { placement: anchor?.placement ?? "after", range: located };
    for (const segment of segments) {
      const range = view.addInlineText(segment.text, at);
      view.setFormatting({ ...inherited, ...emphasisOf(segment) }, range);
      at = { placement: "after", range };
    }
    if (!anchor) view.setText("", located);
  }

  function edit({ target, hunks, fill, style }: EditOp): number {
    check(target);
    const paragraph = paragraphToReword(target.path);
    const view = paragraph.asTextView();
    // From the last to the first, so that each prefix still describes the text before its hunk.
    for (const hunk of hunks.toReversed()) applyHunk(view, hunk, placeOf(target.path));
    if (fill) writeRuns(view, fill);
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
    case "edit":
      return edit(op);
    case "remove":
      for (const target of op.targets) {
        check(target);
        body.removeElement(target.path.index);
      }
      return op.targets.length;
  }
}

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
    let previous = held[at - 1];
    const items = hasNumbers ? itemsBefore(held, at) : [];
    let below = hasNumbers ? itemNumber(held[at]) : undefined;
    for (const [offset, { style, number, list, runs }] of blocks.entries()) {
      const index = at + offset;
      const precedingKind = previous?.type === "paragraph" ? previous.list()?.kind : undefined;
      let source = list && precedingKind === list.kind ? index - 1 : undefined;
      let typed = "";
      if (list?.kind === "numbered") {
        const { level } = list;
        const written = Number.parseInt(list.marker, 10);
        const above = items[level];
        const outer =
          precedingKind === "bullet" ? undefined : items.slice(0, level).findLast(Boolean);
        const next = above ? above.number + 1 : outer ? 1 : Number.NaN;
        const following = blocks[offset + 1]?.list;
        const isFirstOfSome = written === 1 && following?.kind === "numbered";
        const isSeries = isFirstOfSome && following.level === level;
        const isReplacement = written === above?.number && !above.isNew;
        // New items are numbered from 1, from where they go, or like the ones that they replace. Any
        // other number would read differently as an automatic one, so it stays as it was written.
        if (written === next) {
          source = (above ?? outer)!.index;
        } else if (source !== undefined) {
          const first = above?.isNew ? above.number : 1;
          if (level === 0 && !(written >= first && written <= next)) typed = list.marker;
        } else if (level === 0 && written === below) {
          source = index + 1;
        } else if (isReplacement && (written > 1 || (below === 2 && !isSeries))) {
          source = above.index;
        } else if (!isFirstOfSome) {
          typed = list.marker;
        }
        // What follows a typed number continues that one, and no list around it.
        items.length = Math.min(items.length, level);
        if (!typed) items[level] = { index, number: written, isNew: true };
        else if (level === 0) below = undefined;
      }
      const paragraph = container.addParagraph(index);
      const marker = typed ? [{ text: typed, bold: false, italic: false }] : [];
      const view = paragraph.asTextView();
      writeRuns(view, [...marker, ...runs]);
      if (style) paragraph.setParagraphProperties({ styleId: style });
      if (number && repeatsNumber(paragraph, number)) {
        view.setText("", { begin: 0, end: number.length });
      }
      if (list && !typed) {
        const { kind, level } = list;
        const range = { index, count: 1 };
        if (source !== undefined) container.applyParagraphListFrom(source, range, { level });
        else container.setParagraphList(range, { kind, level });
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

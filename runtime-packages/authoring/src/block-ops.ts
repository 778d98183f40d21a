import type {
  Container,
  Continuation,
  Draft,
  DraftBlock,
  DraftParagraph,
  RunFormatting,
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

type NumberedItem = Extract<BlockSpec["list"], { kind: "numbered" }>;

/** The paragraph that a new one looks like. */
interface Model {
  from: number;
  /** The level of its list at which the new one stands; null for that of the paragraph itself. */
  level: number | null;
  /** How many characters of the new text are replaced by `typed`, because its number is automatic or typed otherwise. */
  opening: number;
  typed: string;
  restarts?: boolean;
}

/** Whether a new paragraph is to be separated from the one above and the one below. */
interface Gaps {
  above: boolean;
  below: boolean;
  /** Whether it looks like the text around it, and like no clause or title. */
  isText?: boolean;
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

  function emphasisOf({ bold, italic, height }: InlineRun): RunFormatting {
    return {
      ...(bold && { bold }),
      ...(italic && { italic }),
      ...(height !== undefined && { verticalAlign: height }),
    };
  }

  function textOf(runs: InlineRun[]): string {
    return runs.map(({ text }) => text).join("");
  }

  // Text takes the look of what it is put beside, so runs are formatted once all of them stand.
  function emphasise(view: TextView, runs: InlineRun[]): void {
    let begin = 0;
    for (const run of runs) {
      const range = { begin, end: begin + run.text.length };
      if (run.bold || run.italic) view.setFormatting(emphasisOf(run), range);
      begin = range.end;
    }
  }

  /** The runs with another text in place of their first characters. */
  function withOpening(runs: InlineRun[], length: number, typed: string): InlineRun[] {
    let left = length;
    const rest = runs.map((run) => {
      const text = run.text.slice(left);
      left = Math.max(0, left - run.text.length);
      return { ...run, text };
    });
    const [first] = runs.filter(({ text }) => text !== "");
    return [{ bold: false, italic: false, ...first, text: typed }, ...rest].filter(
      ({ text }) => text !== "",
    );
  }

  /** Whether a number such as "2.1 " stands beside an automatic one of the same level, or "3 " beside itself. */
  function repeatsNumber(paragraph: DraftParagraph, number: string): boolean {
    const depthOf = (one: string) => one.match(/\d+/g)?.length;
    const automatic = paragraph.listNumber();
    if (/^\d+\s/.test(number)) return automatic === number.trim();
    return automatic !== null && depthOf(automatic) === depthOf(number);
  }

  function isEmptyParagraph(block: DraftBlock): boolean {
    return block.type === "paragraph" && block.isBlank();
  }

  function insert({ cell, at, anchor, blocks }: InsertOp): number {
    if (anchor) check(anchor);
    const container = cell ? cellAt(cell) : body;
    const whole = { opening: 0, typed: "" };
    /** The last new item of a numbered list, with its number as it was written. */
    let last: { index: number; level: number; number: number } | undefined;
    /** Which blocks are empty paragraphs, with which many documents separate their clauses. */
    const isEmpty = container.blocklevels().map(isEmptyParagraph);
    const isAtGap =
      isEmpty.includes(false) &&
      (at === 0 || at === isEmpty.length || isEmpty[at - 1] || isEmpty[at]);
    const gaps: Gaps[] = [];

    function paragraphAt(index: number) {
      const block = container.blocklevels()[index];
      return block?.type === "paragraph" ? block : undefined;
    }

    const kindAt = (index: number) => paragraphAt(index)?.list()?.kind;
    const isItemOf = (level: number, index: number) => paragraphAt(index)?.list()?.level === level;

    /**
     * What a new paragraph looks like: another one, from whose number it goes on, the first item of a new
     * list, or the text around it.
     */
    function modelFor(index: number, spec: BlockSpec, next?: BlockSpec): Model | "list" | null {
      const { style, list, runs } = spec;
      const text = textOf(runs);
      if (list?.kind === "bullet") return modelForPoint(index, list.level, text);
      const written = (list?.marker ?? "") + text;
      const found = spec.isProse ? null : container.continuationAt(index, written, list?.level);
      if (style) return modelForHeading(index, Number(style.slice(-1)), found);
      if (list) return modelForItem(index, list, found, next?.list);
      return found ?? (spec.isTitle ? modelForTitle(index) : null);
    }

    /** The nearest paragraph of a kind, those above first. */
    function nearest(
      index: number,
      isPeer: (paragraph: DraftParagraph, at: number) => boolean,
    ): Model | null {
      const held = container.blocklevels();
      const isFound = (block: DraftBlock, at: number) =>
        block.type === "paragraph" && isPeer(block, at);
      const above = held.slice(0, index).findLastIndex(isFound);
      const from = above < 0 ? held.findIndex(isFound) : above;
      return from < 0 ? null : { from, level: null, ...whole };
    }

    /** The first line of a document is its own title, and that of no section. */
    function modelForTitle(index: number): Model | null {
      return nearest(index, (paragraph, at) => at > 0 && paragraph.isTitle());
    }

    function modelForHeading(index: number, level: number, found: Model | null): Model | null {
      const isPeer = (paragraph: DraftParagraph) => paragraph.headingLevel() === level;
      const continued = found?.level === null && paragraphAt(found.from);
      if (continued && isPeer(continued)) return found;
      // Some documents have titles and clauses that only look like headings.
      const isLikeHeading = continued && continued.headingLevel() === null;
      return nearest(index, isPeer) ?? (isLikeHeading ? found : null) ?? modelForTitle(index);
    }

    function modelForPoint(index: number, level: number, text: string): Model | "list" {
      const from = [index - 1, index].find((place) => kindAt(place) === "bullet");
      if (from !== undefined) return { from, level, ...whole };
      const typed = container.continuationAt(index, `- ${text}`);
      const isBeside = typed && typed.from >= index - 1 && typed.from <= index;
      const isPeer = (paragraph: DraftParagraph) => {
        const list = paragraph.list();
        return list?.kind === "bullet" && list.level === level;
      };
      const other = isBeside ? null : nearest(index, isPeer);
      return other ?? (typed ? { ...typed, opening: 0 } : "list");
    }

    /** Where no number in the document tells, that of Markdown's own lists counts. */
    function modelForItem(
      index: number,
      { level, marker }: NumberedItem,
      found: Continuation | null,
      next: BlockSpec["list"] = null,
    ): Model | "list" | null {
      const number = Number.parseInt(marker, 10);
      const above = kindAt(index - 1);
      const isBelowNew = last?.index === index - 1;
      const joined = { from: index - 1, level, opening: marker.length, typed: "" };
      const goesOn = level === last?.level && [last.number, last.number + 1].includes(number);
      if (isBelowNew && goesOn) return { ...joined, level: null };
      const isFollowed = next?.kind === "numbered";
      const beginsList = number === 1 && isFollowed && next.level === level;
      const isOfPoint = above === "bullet" && level > 0;
      if (found && !(beginsList && found.replaces) && !isOfPoint) return found;
      const isBelowHeading = paragraphAt(index - 1)?.headingLevel() != null;
      const isBelowPeer = isItemOf(level, index - 1) && !isBelowHeading;
      const joinsAbove = level > 0 || (number === 1 && !isBelowNew && isBelowPeer);
      if (above === "numbered" && joinsAbove) return joined;
      return number === 1 && isFollowed ? "list" : null;
    }

    /** Makes a typed number bold or italic where that of its peer is. */
    function emphasiseNumber(
      paragraph: DraftParagraph,
      length: number,
      peer: DraftParagraph,
    ): void {
      const [number] = peer.asTextView().inlines();
      if (number?.inline.type !== "text") return;
      const { bold, italic } = number.inline.formatting();
      const emphasis = { ...(bold && { bold }), ...(italic && { italic }) };
      paragraph.asTextView().setFormatting(emphasis, { begin: 0, end: length });
    }

    function addLike(index: number, model: Model, text: string): DraftParagraph {
      const { from, level, typed, restarts } = model;
      const peer = container.blocklevels()[from] as DraftParagraph;
      if (level === null || isItemOf(level, from)) {
        const paragraph = container.addParagraphLike(index, from, text);
        if (typed) emphasiseNumber(paragraph, typed.trimEnd().length, peer);
        if (restarts) container.restartList(index);
        return paragraph;
      }
      const paragraph = container.addParagraph(index);
      paragraph.asTextView().setText(text);
      container.applyParagraphListFrom(
        from < index ? from : from + 1,
        { index, count: 1 },
        { level },
      );
      return paragraph;
    }

    /** A new paragraph is separated from others as the one that it looks like, or the nearest text. */
    function gapsLike(model: Model | "list" | null, index: number): Gaps {
      const beginsList =
        model === "list" || (model?.level != null && !isItemOf(model.level, model.from));
      if (!isAtGap || beginsList) return { above: false, below: false };
      // The lines of an address stand together, and so do short points.
      const areShort =
        index > at && blocks.slice(index - at - 1, index - at + 1).every((one) => one.isShort);
      const above = isEmpty.lastIndexOf(false, at - 1);
      const from = model ? model.from : at > 0 && above >= 0 ? above : index;
      if (from >= at && from < index) {
        const its = gaps[from - at]!;
        return its.isText && areShort ? { ...its, above: false } : its;
      }
      const old = from < at ? from : from - (index - at);
      // What is empty at the end separates nothing.
      const below = isEmpty[old + 1] === true && isEmpty.includes(false, old + 1);
      const isApart = isEmpty[old - 1] ?? below;
      if (model) return { above: isApart, below };
      if (areShort) return { above: false, below, isText: true };
      if (index === at) return { above: isApart, below, isText: true };
      const [previous, title] = [gaps.at(-1)!, blocks[index - at - 1]!];
      const isBelowTitle = !previous.isText && (index === at + 1 || title.isTitle || title.style);
      return { above: isBelowTitle ? previous.below : isApart, below, isText: true };
    }

    function addEmptyParagraph(index: number): void {
      const { from } = nearest(index, isEmptyParagraph)!;
      container.addParagraphLike(index, from, "");
    }

    /** Separates the new paragraphs, from the last to the first, so that each index still holds. */
    function separate(): void {
      const isBelowGap = at === 0 || isEmpty[at - 1];
      if (isBelowGap && isEmpty[at] === false && gaps.some(({ below }) => below)) {
        addEmptyParagraph(at + gaps.length);
      }
      for (const [offset, { above }] of [...gaps.entries()].reverse()) {
        if (above && (offset > 0 || !isBelowGap)) addEmptyParagraph(at + offset);
      }
    }

    function addBlock(index: number, spec: BlockSpec, next?: BlockSpec): void {
      const { style, number, list } = spec;
      const marker = list?.kind === "numbered" ? list.marker : "";
      const written = [{ text: marker, bold: false, italic: false }, ...spec.runs];
      const model = modelFor(index, spec, next);
      gaps.push(gapsLike(model, index));
      const { opening, typed } =
        model === "list" ? { opening: marker.length, typed: "" } : (model ?? whole);
      const runs = withOpening(written, opening, typed);
      const paragraph =
        model && model !== "list"
          ? addLike(index, model, textOf(runs))
          : container.addParagraph(index);
      const view = paragraph.asTextView();
      if (!model || model === "list") view.setText(textOf(runs));
      emphasise(view, runs);
      if (style && !model) paragraph.setParagraphProperties({ styleId: style });
      if (model === "list") container.setParagraphList({ index, count: 1 }, list!);
      if (number && opening === 0 && repeatsNumber(paragraph, number)) {
        view.setText("", { begin: 0, end: number.length });
      }
      const [shownNumber] = /\{#[^{}]+\}/.exec(view.getPlainText()) ?? [];
      if (shownNumber) {
        throw new Error(
          `${shownNumber} shows an automatic number, which no paragraph gets at this place, so nothing was changed. Insert it where that number comes next, or leave the number out.`,
        );
      }
      if (marker && paragraph.list()) {
        last = { index, level: list!.level, number: Number.parseInt(marker, 10) };
      }
    }

    for (const [offset, spec] of blocks.entries()) addBlock(at + offset, spec, blocks[offset + 1]);
    separate();
    return container.blocklevels().length - isEmpty.length;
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
    const inlines = view.inlines();
    const source = inlines.findIndex(({ range }) => range.end > offset);
    const looks = inlines
      .slice(0, source + 1)
      .map(({ inline }) => (inline.type === "text" ? inline.formatting() : {}));
    let inherited = looks.at(-1) ?? {};
    // A word that is put beside the number of a note looks like those before it.
    if (anchor && inherited.verticalAlign) {
      inherited = { ...looks.findLast((look) => !look.verticalAlign), verticalAlign: null };
    }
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
    if (fill) {
      view.setText(textOf(fill));
      emphasise(view, fill);
    }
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

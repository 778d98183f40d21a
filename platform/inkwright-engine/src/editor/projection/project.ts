/*
 * Turns a package state into a ProseMirror document with one sheet for each section of the body. A
 * walk through a part carries counters for list labels and notes, so its blocks must be visited in
 * document order, including those whose nodes are reused. What is read of a block is remembered
 * under its look, its colors and its XML element, and its node is drawn again when its neighbours,
 * note numbers or table styles differ. The body is drawn before the sheets are put together, since
 * the notes on the last sheet are those that this walk has counted.
 */
import { Fragment, type Node } from "prosemirror-model";
import { blocksOf, paragraphsOf, rowsOf, sectionOf } from "../../model/blocks.ts";
import type { Layers } from "../../model/layers.ts";
import { type Look, lookOf, paragraphLayers } from "../../model/look.ts";
import { createNoteCounter, type NoteCounter } from "../../model/note-numbers.ts";
import { type ListItem, labelCounter } from "../../model/numbering.ts";
import { bodyOf, mainPartOf, relatedPart, relatedXml } from "../../model/parts.ts";
import { type Piece, piecesOf, plainTextOf } from "../../model/pieces.ts";
import { propertyValue, switchOf } from "../../model/properties.ts";
import { pageSetupOf } from "../../model/sections.ts";
import { styleIdOf } from "../../model/styles.ts";
import { type PackageState, partXml } from "../../package/package.ts";
import { relationshipById } from "../../package/relationships.ts";
import { cached, child, childrenNamed, mapChildren, type XmlElement } from "../../xml/tree.ts";
import { type AuthorColors, createAuthorColors } from "./author-colors.ts";
import { css, length } from "./css.ts";
import { relabelled } from "./labels.ts";
import {
  noteName,
  paragraphNode,
  type StoryContext,
  type Surroundings,
  shownLabel,
} from "./paragraphs.ts";
import { schema } from "./schema.ts";
import { type RowMemo, tableNode } from "./tables.ts";
import { TWIPS_PER_PIXEL } from "./tabs.ts";
import { boxOf } from "./text-style.ts";

/** Builds the view's document from a state. `limit` is the most body blocks to include. */
export type Projector = (state: PackageState, limit?: number) => Node;

/** What is remembered of a block between projections. */
interface Memo extends RowMemo {
  /**
   * Compared with the neighbours' to set `before` and `after`. Blocks other than paragraphs have
   * "table", and two paragraphs without a style count as having the same one.
   */
  readonly styleId: string | undefined;
  readonly item: ListItem | null;
  readonly references: readonly Piece[];
  /**
   * Present on a paragraph that ends a section.
   */
  readonly section: XmlElement | undefined;
  /** What `boxOf` says of a paragraph. */
  readonly box?: string | undefined;
  /**
   * What the node was drawn with. Paragraphs set both fields together, while tables set the node
   * alone.
   */
  around?: Surroundings;
  node?: Node;
}

/** One walk through a story, which counts list items and notes on its way. */
interface Pass extends StoryContext {
  memoOf(block: XmlElement): Memo;
  /**
   * Advances the count, so it must be called once for an item, in document order.
   */
  nextLabel(item: ListItem): string;
  readonly notes: NoteCounter;
}

/** The most rows of a table that are drawn where only the first blocks are. */
const FIRST_ROWS = 100;
/** The names of pages with a header or footer of their own, by its type. */
const PAGE_NAMES = new Map([
  ["first", "First page"],
  ["default", "Later pages"],
  ["even", "Even pages"],
]);
/**
 * One shared array, so that paragraphs without notes compare as equal by identity.
 */
const NO_NUMBERS: readonly string[] = [];
const NO_STYLES: Layers = [];

/** Returns a projector, which reuses the node of every block that has not changed. */
export function createProjector(colorsIn = createAuthorColors()): Projector {
  // A new look or new colors get an empty set of memos, because a node drawn with the old ones
  // would be stale.
  const memosOf = cached((look: Look) =>
    cached((_colors: AuthorColors) => {
      // The function hands itself to `readMemo`, so that a table reads its rows through the same
      // cache.
      const memoOf = cached((each: XmlElement): Memo => readMemo(each, look, memoOf));
      return memoOf;
    }),
  );
  return (state, limit = Infinity) => {
    const look = lookOf(state);
    const colors = colorsIn(state);
    // Starts new counters at each call, so lists in a header or a note don't continue those of the
    // body.
    const passIn = (part: string): Pass => ({
      state,
      part,
      look,
      colors,
      memoOf: memosOf(look)(colors),
      nextLabel: labelCounter(),
      notes: createNoteCounter(state, []),
      blocksIn: (container) => Fragment.fromArray(blockNodes(blocksOf(container), passIn(part))),
    });
    return schema.node("doc", null, sheetNodes(passIn(mainPartOf(state)), limit, passIn));
  };
}

/** Reads a block, or a row of a table. */
function readMemo(block: XmlElement, look: Look, memoOf: (row: XmlElement) => Memo): Memo {
  const referencesIn = (paragraph: XmlElement) =>
    piecesOf(paragraph).filter(({ type }) => type === "footnote" || type === "endnote");
  if (block.name !== "w:p") {
    // Such a table can be reused without a walk through its cells, as it has no list item or note
    // reference that would have to move the counters on. One numbered paragraph in a cell is
    // enough to make it false.
    const isSelfContained =
      block.name === "w:tbl"
        ? rowsOf(block).every((row) => memoOf(row).isSelfContained)
        : paragraphsOf(block).every(
            (each) => !look.itemOf(each) && referencesIn(each).length === 0,
          );
    return { styleId: "table", item: null, references: [], section: undefined, isSelfContained };
  }
  return {
    styleId: styleIdOf(block),
    item: look.itemOf(block),
    references: referencesIn(block),
    section: sectionOf(block),
    box: boxOf(paragraphLayers(look, block)),
    isSelfContained: false,
  };
}

/**
 * Draws sibling blocks in order and moves the counters of the pass on. `firstLabel` goes to the
 * first block if that is a paragraph outside a list, which is how a note gets its number.
 */
function blockNodes(
  blocks: readonly XmlElement[],
  pass: Pass,
  tableStyles = NO_STYLES,
  firstLabel?: string,
): Node[] {
  // Read before anything is drawn, because a paragraph also needs the memo of the block after it.
  const memos = blocks.map(pass.memoOf);
  return blocks.map((block, index) => {
    const memo = memos[index]!;
    if (block.name === "w:tbl") {
      if (memo.node && memo.isSelfContained) return memo.node;
      // Cells are drawn with the same pass, so that labels and note numbers run on through the
      // table and out of it.
      memo.node = tableNode(
        block,
        pass,
        (cell, styles) => Fragment.fromArray(blockNodes(blocksOf(cell), pass, styles)),
        pass.memoOf,
      );
      return memo.node;
    }
    // Both are undefined beyond the ends of the list.
    const { [index - 1]: previous, [index + 1]: next } = memos;
    // Without the check for undefined, two paragraphs that have no box would count as sharing one.
    const isSameBox = (other: Memo | undefined) =>
      memo.box !== undefined && memo.box === other?.box;
    // Built even if the node is then reused, because taking the label and the note numbers is what
    // moves the counters on.
    const around = {
      tableStyles,
      label: memo.item ? pass.nextLabel(memo.item) : index === 0 ? firstLabel : undefined,
      noteNumbers: memo.references.length > 0 ? memo.references.map(pass.notes.count) : NO_NUMBERS,
      before: previous !== undefined && previous.styleId === memo.styleId,
      after: next !== undefined && next.styleId === memo.styleId,
      boxedBefore: isSameBox(previous),
      boxedAfter: isSameBox(next),
    };
    if (!memo.around || !memo.node || !isSameSurroundings(memo.around, around)) {
      Object.assign(memo, { around, node: paragraphNode(block, pass, around) });
    } else if (memo.around.label !== around.label) {
      // With nothing but the label changed, as from "2." to "3.", the paragraph's content needn't
      // be drawn again.
      Object.assign(memo, { around, node: relabelled(memo.node, shownLabel(around.label)) });
    }
    // Comes after the paragraph's own references are counted, as they still belong to the section
    // that it ends.
    if (memo.section) pass.notes.endSection();
    return memo.node!;
  });
}

/** Whether two paragraphs look the same, except for their labels if both have one. */
function isSameSurroundings(a: Surroundings, b: Surroundings): boolean {
  const isSameList = (x: readonly unknown[], y: readonly unknown[]) =>
    x === y || (x.length === y.length && x.every((each, index) => each === y[index]));
  return (
    (a.label === undefined) === (b.label === undefined) &&
    a.before === b.before &&
    a.after === b.after &&
    a.boxedBefore === b.boxedBefore &&
    a.boxedAfter === b.boxedAfter &&
    isSameList(a.noteNumbers, b.noteNumbers) &&
    isSameList(a.tableStyles, b.tableStyles)
  );
}

/**
 * Draws the notes that the body's walk has counted, footnotes before endnotes. Notes of one kind
 * share a pass, so a list in one continues in the next.
 */
function noteNodes({ state, notes }: Pass, passIn: (part: string) => Pass): Node[] {
  return (["footnote", "endnote"] as const).flatMap((kind) => {
    const pass = passIn(relatedPart(state, `${kind}s`) ?? "");
    return notes.counted(kind).map(({ note, number }) => {
      const blocks = blockNodes(blocksOf(note), pass, NO_STYLES, number);
      const dom = { class: kind, role: "note", "aria-label": noteName(kind, number) };
      return schema.node("note", { dom }, blocks);
    });
  });
}

/**
 * Splits the body into sheets at the paragraphs that carry section properties.
 */
function sheetNodes(main: Pass, limit: number, passIn: (part: string) => Pass): Node[] {
  const body = bodyOf(main.state);
  const all = blocksOf(body);
  const blocks = limit < Infinity ? all.slice(0, limit).map(startOfTable) : all;
  // Indexes just past the blocks that end a section. With a section ending at the second of three
  // blocks this is [2], which gives the slices 0 to 2 and 2 to the end. The last block is left
  // out, or an empty sheet would follow it.
  const ends = blocks.flatMap((block, index) =>
    index < blocks.length - 1 && main.memoOf(block).section ? index + 1 : [],
  );
  // A limit can cut a section short, so its properties are searched for from the last included
  // block onwards. If no later block ends a section, those of the body apply.
  const closing = all.slice(Math.max(0, blocks.length - 1)).find(sectionOf);
  const sections = [
    ...ends.map((end) => sectionOf(blocks[end - 1]!)),
    closing ? sectionOf(closing) : child(body, "w:sectPr"),
  ];
  // Replaces the counter that knew of no sections, but keeps counting labels with that of `main`.
  const pass = { ...main, notes: createNoteCounter(main.state, sections) };
  const nodes = blockNodes(blocks, pass);
  const isContinued = (index: number) =>
    index > 0 && propertyValue(sections[index], "w:type") === "continuous";

  return sections.map((section, index) => {
    const content = nodes.slice(ends[index - 1] ?? 0, ends[index]);
    if (index === sections.length - 1) content.push(...noteNodes(pass, passIn));
    const page = Object.entries(pageSetupOf(section)).map(([name, twips]) => [
      `--page-${name}`,
      length(twips) ?? "0pt",
    ]);
    // Passes the sections up to this one, so that a header set earlier still holds where a later
    // section names none.
    const margin = (kind: "header" | "footer", isHidden: boolean) =>
      isHidden ? Fragment.empty : marginOf(kind, sections.slice(0, index + 1), pass, passIn);
    const attrs = {
      dom: {
        class: `sheet${isContinued(index) ? " continues" : ""}${isContinued(index + 1) ? " continued" : ""}`,
        style: css(Object.fromEntries(page)),
      },
      width: pageSetupOf(section).width / TWIPS_PER_PIXEL,
      header: margin("header", isContinued(index)),
      footer: margin("footer", isContinued(index + 1)),
    };
    // Checking the content against the schema would cost more than all the rest.
    return schema.nodes.sheet!.create(attrs, content);
  });
}

/** A long table with its first rows only; any other block as it is. */
function startOfTable(block: XmlElement): XmlElement {
  let rows = 0;
  // An empty array drops the row. The rows are direct children here, so those of tables within
  // cells aren't counted.
  return mapChildren(block, (each) => (each.name === "w:tr" && ++rows > FIRST_ROWS ? [] : each));
}

/**
 * The header or footer of a sheet. Where its pages have several, the others are named and stand farther from the edge,
 * so that everything that goes out is there to see.
 */
function marginOf(
  kind: "header" | "footer",
  sections: (XmlElement | undefined)[],
  { state, part }: Pass,
  passIn: (part: string) => Pass,
): Fragment {
  // In document order, so that `findLast` below prefers the reference of the latest section.
  const references = sections.flatMap((section) => childrenNamed(section, `w:${kind}Reference`));
  const first = switchOf(child(sections.at(-1), "w:titlePg")) ? ["first"] : [];
  const even = switchOf(child(relatedXml(state, "settings"), "w:evenAndOddHeaders"))
    ? ["even"]
    : [];
  // A sheet begins with its first page, and ends with a later one.
  const types = kind === "header" ? [...first, "default", ...even] : ["default", ...even, ...first];
  // Keyed by plain text: a second type with the same text is not shown again, and one with blank
  // text is left out.
  const shown = new Map<string, { type: string; blocks: Fragment }>();
  for (const type of types) {
    const reference = references.findLast(
      ({ attributes }) => (attributes["w:type"] ?? "default") === type,
    );
    const link = relationshipById(state, part, reference?.attributes["r:id"]);
    const root = link?.kind === kind && !link.external ? partXml(state, link.target) : undefined;
    const text = root ? paragraphsOf(root).map(plainTextOf).join("\n") : "";
    if (link && root && text.trim() !== "" && !shown.has(text))
      shown.set(text, { type, blocks: passIn(link.target).blocksIn(root) });
  }
  const [main, ...others] = shown.values();
  const named = others.map(({ type, blocks }) => {
    const name = PAGE_NAMES.get(type);
    const dom = { class: "other-pages", role: "group", "aria-label": name, "data-pages": name };
    return schema.node("note", { dom }, blocks);
  });
  const own = main?.blocks ?? Fragment.empty;
  // For a footer with types default, even and first, the order from the top is first, even,
  // default, which puts the main one at the edge.
  return kind === "header"
    ? own.append(Fragment.from(named))
    : Fragment.from(named.reverse()).append(own);
}

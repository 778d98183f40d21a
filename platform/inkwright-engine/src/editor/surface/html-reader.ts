import { NUMBER_FORMATS } from "../../edits/lists.ts";
import { withNumbersKept } from "../../formats/kept-numbers.ts";
import {
  EMPHASES,
  EMPTY_PARAGRAPH,
  type Emphasis,
  type OutlineBlock,
  type OutlineCell,
  type OutlineItem,
  type OutlinePicture,
  type OutlineTable,
  type Span,
} from "../../formats/outline.ts";
import { formatNumber } from "../../model/number-formats.ts";
import { OBJECT_CHARACTER } from "../../model/pieces.ts";
import { withoutForbidden } from "../../xml/serialize.ts";

const BLOCK_TAGS =
  /^(p|div|h\d|li|tr|pre|blockquote|section|article|header|footer|main|dt|dd|dl|ul|ol|table)$/;
/** How word processors write lists into a page: as paragraphs that begin with their number or bullet. */
const LABELLED_ITEM = /\bmso-list:\s*(l\d+) level([1-9]) (lfo\d+)/;
const LABEL = "[style*='mso-list:Ignore']";
/** The last is what Chromium adds where a selection reaches beyond the end of a paragraph. */
const UNREAD = "script, style, template, title, del, br.Apple-interchange-newline";
/** What Chromium and WebKit put in the place of a space at the edge of a selection. */
const EDGE_SPACE = "span:not([class], [style]), .Apple-converted-space";

/** More than documents can have, which a page may claim. */
const MAX_COLUMNS = 63;

const KINDS = [...EMPHASES, "verticalAlign"] as const;

/** What applies to text because of the elements around it. */
interface Context {
  readonly emphasis: Emphasis;
  readonly keepsSpace: boolean;
  /** The web address that it leads to. */
  readonly link?: string | undefined;
  readonly heading?: number | undefined;
  /** How many lists it is in. */
  readonly depth: number;
}

/** Reads what another program has put on the clipboard: text, headings, lists, tables, links and these pictures. */
export function readHtml(
  root: HTMLElement,
  pictures: ReadonlyMap<Element, OutlinePicture>,
): OutlineBlock[] {
  let lists = 0;
  /** The lists whose labels are text, by the names that the page has for them. */
  const namedLists = new Map<string, number>();

  function labelledItem(paragraph: HTMLElement): OutlineItem | undefined {
    const place = LABELLED_ITEM.exec(paragraph.getAttribute("style") ?? "");
    const label = place && paragraph.querySelector(LABEL)?.textContent.trim();
    if (!label) return undefined;
    const [, list = "", level, instance = ""] = place;
    const name = list + instance;
    const id = namedLists.get(name) ?? ++lists;
    namedLists.set(name, id);
    const kind = /\p{N}|\p{L}\p{P}|\p{P}\p{L}/u.test(label) ? "numbered" : "bullet";
    return { id, kind, level: Number(level) - 1, label };
  }

  function blocksIn(parent: HTMLElement, around: Context): OutlineBlock[] {
    const writer = new BlockWriter();
    for (const each of parent.childNodes) visit(each, around, writer);
    writer.endParagraph();
    return writer.blocks;
  }

  function visit(node: Node, context: Context, writer: BlockWriter): void {
    if (node instanceof Text) writer.addText(node.data, context);
    if (!(node instanceof HTMLElement) || node.matches(UNREAD) || isHidden(node)) return;
    if (writer.item && node.matches(LABEL)) return;
    const isBlock = BLOCK_TAGS.test(node.localName);
    if (isBlock) writer.endParagraph();
    const labelled = isBlock ? labelledItem(node) : undefined;
    if (labelled) writer.item = labelled;
    if (node.localName === "br") writer.add("\n", context);
    const picture = pictures.get(node);
    if (picture) writer.addPicture(picture);
    const inner = contextIn(node, context);
    if (node.matches(EDGE_SPACE) && node.textContent === "\u00a0") writer.add(" ", inner);
    else if (node instanceof HTMLTableElement) visitTable(node, inner, writer);
    else if (/^[uo]l$/.test(node.localName)) visitList(node, inner, writer);
    else for (const each of node.childNodes) visit(each, inner, writer);
    if (isBlock) writer.endParagraph(!inner.keepsSpace);
  }

  function visitList(list: HTMLElement, context: Context, writer: BlockWriter): void {
    const id = ++lists;
    const kind = list instanceof HTMLOListElement ? "numbered" : "bullet";
    const level = context.depth;
    const format = NUMBER_FORMATS[level % NUMBER_FORMATS.length]!;
    let number = (level === 0 && Number(list.getAttribute("start"))) || 1;
    const inner = { ...context, depth: context.depth + 1 };
    for (const each of list.childNodes) {
      if (!(each instanceof HTMLLIElement)) {
        visit(each, inner, writer);
        continue;
      }
      const item: OutlineItem = { id, kind, level, label: `${formatNumber(number++, format)}.` };
      writer.item = item;
      visit(each, inner, writer);
      if (writer.item === item) writer.blocks.push({ ...EMPTY_PARAGRAPH, item });
      writer.item = undefined;
    }
  }

  function visitTable(table: HTMLTableElement, context: Context, { blocks }: BlockWriter): void {
    const { rows } = tableOf(table, context);
    const [only, ...others] = rows.flat();
    // A spreadsheet writes a single cell as a table.
    if (only && others.length === 0) for (const each of only.blocks) blocks.push(each);
    else if (rows.length > 0) blocks.push({ kind: "table", rows });
  }

  function tableOf(table: HTMLTableElement, context: Context): OutlineTable {
    const hidden = hiddenColumnsOf(table);
    /** For how many more rows a cell reaches down, by column. */
    const reaching: number[] = [];
    const rows = [...table.rows].map((row) => {
      const cells: OutlineCell[] = [];
      let column = 0;
      const skip = () => {
        for (; reaching[column]! > 0; column++) {
          reaching[column]!--;
          if (!hidden.has(column)) cells.push({ blocks: [EMPTY_PARAGRAPH], columns: 1 });
        }
      };
      for (const cell of row.cells) {
        skip();
        const end = Math.min(column + cell.colSpan, MAX_COLUMNS);
        if (end <= column) break;
        let columns = 0;
        for (; column < end; column++) {
          reaching[column] = cell.rowSpan - 1;
          if (!hidden.has(column)) columns++;
        }
        if (columns === 0 || isHidden(cell)) continue;
        const inner = { ...contextIn(cell, context), depth: 0 };
        const blocks = blocksIn(cell, inner);
        cells.push({
          blocks: blocks.length > 0 ? blocks : [EMPTY_PARAGRAPH],
          columns,
          alignment: alignmentOf(cell),
        });
      }
      skip();
      // Merged cells also reach across hidden rows.
      return isHidden(row) ? [] : cells;
    });
    return { kind: "table", rows: rows.filter((cells) => cells.length > 0) };
  }

  return withNumbersKept(blocksIn(root, { emphasis: {}, keepsSpace: false, depth: 0 }));
}

/** Spreadsheets also copy the rows and columns that the person has hidden. */
function isHidden({ style }: HTMLElement): boolean {
  return style.display === "none";
}

function hiddenColumnsOf(table: HTMLTableElement): Set<number> {
  const columns = [...table.querySelectorAll<HTMLTableColElement>(":scope > colgroup > col")];
  const marks = columns.flatMap((each) =>
    Array.from({ length: Math.min(each.span, MAX_COLUMNS) }, () => isHidden(each)),
  );
  return new Set(marks.flatMap((mark, index) => (mark ? index : [])));
}

/** Makes paragraphs of the text that it is given. */
class BlockWriter {
  readonly blocks: OutlineBlock[] = [];
  /** The item that the next paragraph begins. */
  item: OutlineItem | undefined;
  #spans: Span[] = [];
  #heading: number | undefined;
  #isAfterSpace = true;

  /** Adds text as a page has it, where white space is mostly a single space. */
  addText(data: string, context: Context): void {
    let text = pastedText(data);
    if (!context.keepsSpace) text = text.replace(/[ \t\r\n]+/g, " ");
    if (!context.keepsSpace && this.#isAfterSpace) text = text.replace(/^ /, "");
    this.add(text, context);
  }

  add(text: string, { emphasis, link, heading }: Context): void {
    if (text === "") return;
    const last = this.#spans.at(-1);
    const isAlike =
      last?.link === link &&
      !last?.picture &&
      KINDS.every((key) => (last?.[key] || undefined) === (emphasis[key] || undefined));
    if (last && isAlike) last.text += text;
    else this.#spans.push({ ...emphasis, text, ...(link !== undefined && { link }) });
    this.#isAfterSpace = /\s/.test(text.at(-1)!);
    this.#heading = heading;
  }

  addPicture(picture: OutlinePicture): void {
    this.#spans.push({ text: OBJECT_CHARACTER, picture });
  }

  /** Word processors write an empty line as one space. With `isSpaceEmpty`, such a paragraph has no text. */
  endParagraph(isSpaceEmpty = false): void {
    const last = this.#spans.at(-1);
    if (!last) return;
    if (isSpaceEmpty && this.#spans.length === 1 && last.text === "\u00a0") last.text = "";
    last.text = last.text.replace(/\n$/, "");
    this.blocks.push({
      kind: "paragraph",
      spans: this.#spans.filter(({ text }) => text !== ""),
      ...(this.#heading && { heading: this.#heading }),
      ...(this.item && { item: this.item }),
    });
    this.#spans = [];
    this.item = undefined;
    this.#isAfterSpace = true;
  }
}

/** Some programs write an object character for each picture, which stands for a picture here too. */
export function pastedText(data: string): string {
  return withoutForbidden(data).replaceAll(OBJECT_CHARACTER, "");
}

function contextIn(node: HTMLElement, context: Context): Context {
  const level = /^h([1-6])$/.exec(node.localName)?.[1];
  const address = node instanceof HTMLAnchorElement ? node.getAttribute("href") : null;
  return {
    emphasis: { ...context.emphasis, ...emphasisOf(node) },
    keepsSpace:
      context.keepsSpace || node.localName === "pre" || node.style.whiteSpace.startsWith("pre"),
    link: address && /^(https?:\/\/|mailto:)/i.test(address) ? address : context.link,
    heading: level ? Number(level) : context.heading,
    depth: context.depth,
  };
}

/** Spreadsheets write amounts into cells that stand on the right. */
function alignmentOf({ align, style }: HTMLTableCellElement): OutlineCell["alignment"] {
  const alignment = style.textAlign || align.toLowerCase();
  return alignment === "center" || alignment === "right" ? alignment : undefined;
}

function emphasisOf({ localName: tag, style }: HTMLElement): Emphasis {
  const emphasis: Emphasis = {};
  if (style.fontWeight || /^(b|strong|th)$/.test(tag))
    emphasis.bold = !/^(normal|lighter|[1-5]00)$/.test(style.fontWeight);
  if (style.fontStyle || /^(i|em)$/.test(tag)) emphasis.italic = style.fontStyle !== "normal";
  const line = style.textDecorationLine;
  if (tag === "u" || line.includes("underline")) emphasis.underline = true;
  if (/^(s|strike)$/.test(tag) || line.includes("line-through")) emphasis.strikeout = true;
  if (tag === "sup" || style.verticalAlign === "super") emphasis.verticalAlign = "superscript";
  if (tag === "sub" || style.verticalAlign === "sub") emphasis.verticalAlign = "subscript";
  return emphasis;
}

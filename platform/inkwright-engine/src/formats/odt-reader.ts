import { formatNumber } from "../model/number-formats.ts";
import { countItem } from "../model/numbering.ts";
import type { NoteKind } from "../model/stories.ts";
import { type PackageState, partXml } from "../package/package.ts";
import {
  characterDataOf,
  child,
  childrenNamed,
  descendant,
  descendants,
  elementsOf,
  type XmlElement,
  type XmlNode,
} from "../xml/tree.ts";
import {
  addSpan,
  type Emphasis,
  linkTo,
  noteAtEnd,
  type OutlineBlock,
  type OutlineCell,
  type OutlineChange,
  type OutlineItem,
  type OutlineParagraph,
  type Span,
} from "./outline.ts";

/** Limits repeated spaces and cells, of which a few bytes of a file could request any number. */
const MAX_REPEAT = 63;

const MAX_HEADING_LEVEL = 10;

/** Elements that are not part of the running text. */
const ASIDES = /^(office:annotation|text:note|text:ruby-text|text:tracked-changes|.*-source$)/;

const CHANGE_INFO = "office:change-info";

/** The names that number formats have in Word documents. */
const NUMBER_FORMATS = new Map([
  ["a", "lowerLetter"],
  ["A", "upperLetter"],
  ["i", "lowerRoman"],
  ["I", "upperRoman"],
]);

interface OpenList {
  id: number;
  style: XmlElement | undefined;
  level: number;
  /** The number of the last item on each level. */
  counts: number[];
}

/** The tracked changes of a text, which is read in its order. */
interface Changes {
  readonly regions: Map<string | undefined, XmlElement>;
  /** The one that inserts what is read now. */
  insertion?: OutlineChange | undefined;
}

/**
 * Reads the paragraphs, headings, emphasis, lists and tables of an OpenDocument text, and which text was inserted and
 * deleted as a tracked change. Deleted paragraphs become lines of the one in which they stood. Notes come after the
 * text.
 */
export function readOdt(file: PackageState): OutlineBlock[] {
  if (descendant(partXml(file, "META-INF/manifest.xml"), "manifest:encryption-data")) {
    throw new Error("it is protected by a password");
  }
  const content = partXml(file, "content.xml");
  const text = child(child(content, "office:body"), "office:text");
  if (!content || !text) throw new Error("it is not an OpenDocument text");
  const styles = stylesOf([partXml(file, "styles.xml"), content]);
  const changes: Changes = {
    regions: new Map(
      elementsOf(child(text, "text:tracked-changes")).map((region) => [
        region.attributes["text:id"] ?? region.attributes["xml:id"],
        region,
      ]),
    ),
  };
  const lastLists = new Map<XmlElement | undefined, OpenList>();
  let lists = 0;
  const notes: Record<NoteKind, OutlineBlock[]> = { footnote: [], endnote: [] };
  const chapters = {
    id: 0,
    style: descendant(partXml(file, "styles.xml"), "text:outline-style"),
    counts: [],
  };

  function openList({ attributes }: XmlElement, outer: OpenList | undefined): OpenList {
    if (outer) return { ...outer, level: outer.level + 1 };
    const style = styles.get(`text:list-style ${attributes["text:style-name"]}`);
    const continues =
      attributes["text:continue-numbering"] === "true" || "text:continue-list" in attributes;
    const list = (continues && lastLists.get(style)) || {
      id: ++lists,
      style,
      level: 0,
      counts: [],
    };
    lastLists.set(style, list);
    return list;
  }

  /** A heading's place among the numbered chapters, if it has one. */
  function chapterOf(heading: XmlElement): OutlineItem | undefined {
    const { attributes } = heading;
    const style = styles.get(`style:style ${attributes["text:style-name"]}`);
    const isNumbered =
      attributes["text:is-list-header"] !== "true" &&
      style?.attributes["style:list-style-name"] !== "";
    const level = headingLevelOf(heading) - 1;
    const item = isNumbered ? itemOf({ ...chapters, level }, heading) : undefined;
    return item?.label ? item : undefined;
  }

  function blocksOf(node: XmlElement, list?: OpenList): OutlineBlock[] {
    const inner = (within = list) => elementsOf(node).flatMap((each) => blocksOf(each, within));
    switch (node.name) {
      case "text:p":
        return [paragraphOf(node, styles, changes), ...drawnText(node)];
      case "text:h": {
        const item = list ? undefined : chapterOf(node);
        return [{ ...paragraphOf(node, styles, changes), item }, ...drawnText(node)];
      }
      case "text:list":
        return inner(openList(node, list));
      case "text:list-item": {
        // An item that only holds a deeper list has no number.
        const hasText = elementsOf(node).some(({ name }) => /^text:[hp]$/.test(name));
        const own = styles.get(`text:list-style ${node.attributes["text:style-override"]}`);
        const item =
          list && hasText ? itemOf(own ? { ...list, style: own } : list, node) : undefined;
        return inner().map((block, index) =>
          index === 0 && block.kind === "paragraph" && item ? { ...block, item } : block,
        );
      }
      case "table:table": {
        const rows = descendants(node, ({ name }) => name === "table:table-row");
        return [{ kind: "table", rows: rows.map(cellsIn) }];
      }
      case "text:change": {
        const spans = deletedBy(node, styles, changes);
        return spans.length > 0 ? [{ kind: "paragraph", spans }] : [];
      }
      case "text:change-start":
      case "text:change-end":
        noteInsertion(node, changes);
        return [];
      case "text:note": {
        const kind = node.attributes["text:note-class"] === "endnote" ? "endnote" : "footnote";
        const blocks = elementsOf(child(node, "text:note-body")).flatMap((each) => blocksOf(each));
        notes[kind].push(...noteAtEnd(blocks, citationIn(node), noteNameOf(node)));
        return [];
      }
      default:
        return ASIDES.test(node.name) ? [] : inner();
    }
  }

  /** The text in the frames and shapes of a paragraph. Its notes are put aside. */
  function drawnText(paragraph: XmlElement): OutlineBlock[] {
    return descendants(paragraph, ({ name }) => isDrawing(name) || ASIDES.test(name)).flatMap(
      (each) => blocksOf(each),
    );
  }

  function cellsIn(row: XmlElement): OutlineCell[] {
    const cells: OutlineCell[] = [];
    /** How many of the next cells are covered by a wide one. */
    let covered = 0;
    for (const cell of elementsOf(row)) {
      const copies = repeatOf(cell.attributes["table:number-columns-repeated"]);
      const isCovered = cell.name === "table:covered-table-cell";
      const blocks = blocksOf(cell);
      const columns = repeatOf(cell.attributes["table:number-columns-spanned"]);
      for (let copy = 0; copy < copies; copy++) {
        if (isCovered && covered-- > 0) continue;
        covered = columns - 1;
        // Repeating content, through nested tables, would grow without bound.
        const own = copy === 0 ? blocks : blocks.filter(({ kind }) => kind === "paragraph");
        cells.push({ blocks: own, columns });
      }
    }
    return cells;
  }

  return [...blocksOf(text), ...notes.footnote, ...notes.endnote];
}

/** The number by which the text refers to a note. */
function citationIn(note: XmlElement): string {
  return childrenNamed(note, "text:note-citation").map(characterDataOf).join("");
}

function noteNameOf({ attributes }: XmlElement): string {
  return `note ${attributes["text:id"]}`.toLowerCase();
}

function isDrawing(name: string): boolean {
  return name.startsWith("draw:");
}

function stylesOf(roots: (XmlElement | undefined)[]): Map<string, XmlElement> {
  const isStyle = ({ name }: XmlElement) => name === "style:style" || name === "text:list-style";
  const styles = roots.flatMap((root) => (root ? descendants(root, isStyle) : []));
  return new Map(styles.map((style) => [`${style.name} ${style.attributes["style:name"]}`, style]));
}

function repeatOf(count: string | undefined): number {
  return Math.min(MAX_REPEAT, Math.max(1, Math.trunc(Number(count)) || 1));
}

/** Counts the item in its list, and labels it as the list's style says. */
function itemOf({ id, style, level, counts }: OpenList, item: XmlElement): OutlineItem {
  const definitionOf = (each: number) =>
    elementsOf(style).find(({ attributes }) => Number(attributes["text:level"]) === each + 1);
  const definition = definitionOf(level);
  if (!definition || !/^text:(list-level-style-number|outline-level-style)$/.test(definition.name))
    return { id, kind: "bullet", level, label: "" };

  countItem(counts, level, (each) => startIn(definitionOf(each)) ?? 1);
  counts[level] = startIn(item) ?? counts[level]!;
  const {
    "text:display-levels": shown = 1,
    "style:num-prefix": prefix = "",
    "style:num-suffix": suffix = "",
  } = definition.attributes;
  const numbers = counts.flatMap((count, each) => {
    const format = definitionOf(each)?.attributes["style:num-format"];
    return format && each > level - Number(shown)
      ? formatNumber(count, NUMBER_FORMATS.get(format) ?? format)
      : [];
  });
  return { id, kind: "numbered", level, label: `${prefix}${numbers.join(".")}${suffix}` };
}

function startIn(element: XmlElement | undefined): number | undefined {
  const start = Number(element?.attributes["text:start-value"]);
  return Number.isInteger(start) ? start : undefined;
}

/** Follows where tracked insertions begin and end. */
function noteInsertion({ name, attributes }: XmlElement, changes: Changes): void {
  const record = child(changes.regions.get(attributes["text:change-id"]), "text:insertion");
  if (record) changes.insertion = name === "text:change-end" ? undefined : changeOf(record);
}

/** What a tracked change has deleted at this place. It has only one place. */
function deletedBy(
  { attributes }: XmlElement,
  styles: Map<string, XmlElement>,
  { regions }: Changes,
): Span[] {
  const id = attributes["text:change-id"];
  const record = child(regions.get(id), "text:deletion");
  if (!record) return [];
  regions.delete(id);
  const change = changeOf(record);
  // What is found isn't searched itself, so the paragraphs in which the author explains the change are left out.
  return descendants(record, ({ name }) => /^text:[hp]$/.test(name) || name === CHANGE_INFO)
    .filter(({ name }) => name !== CHANGE_INFO)
    .flatMap((each, index) => [
      ...(index > 0 ? [{ text: "\n" }] : []),
      ...paragraphOf(each, styles, { regions: new Map() }).spans,
    ])
    .map((span) => ({ ...span, change }));
}

/** Who made the change that this element records, and when. */
function changeOf(record: XmlElement): OutlineChange {
  const info = child(record, CHANGE_INFO);
  const stated = (name: string) => childrenNamed(info, name).map(characterDataOf).join("");
  const mark = record.name === "text:deletion" ? "w:del" : "w:ins";
  return { mark, author: stated("dc:creator"), date: stated("dc:date") };
}

function paragraphOf(
  paragraph: XmlElement,
  styles: Map<string, XmlElement>,
  changes: Changes,
): OutlineParagraph {
  const spans: Span[] = [];
  const bookmarks: string[] = [];
  const isHeading = paragraph.name === "text:h";
  const styleOf = ({ attributes }: XmlElement) =>
    emphasisOf(styles.get(`style:style ${attributes["text:style-name"]}`));

  function visit(node: XmlNode, emphasis: Emphasis & Pick<Span, "link">): void {
    const add = (text: string) => addSpan(spans, text, { ...emphasis, change: changes.insertion });
    if (typeof node === "string")
      add(node.replace(/[ \t\r\n]+/g, spans.length > 0 || node.trim() ? " " : ""));
    else if (node.name === "text:s") add(" ".repeat(repeatOf(node.attributes["text:c"])));
    else if (node.name === "text:tab") add("\t");
    else if (node.name === "text:line-break") add("\n");
    else if (node.name === "text:change")
      for (const span of deletedBy(node, styles, changes)) spans.push(span);
    else if (/^text:change-(start|end)$/.test(node.name)) noteInsertion(node, changes);
    else if (/^text:bookmark(-start)?$/.test(node.name))
      bookmarks.push((node.attributes["text:name"] ?? "").toLowerCase());
    else if (node.name === "text:a") {
      const link = linkTo(node.attributes["xlink:href"]) ?? emphasis.link;
      for (const each of node.children) visit(each, { ...emphasis, ...styleOf(node), link });
    } else if (node.name === "text:note") {
      const role = { verticalAlign: "superscript", link: `#${noteNameOf(node)}` } as const;
      addSpan(spans, citationIn(node), { ...emphasis, ...role, change: changes.insertion });
    } else if (!ASIDES.test(node.name) && !isDrawing(node.name))
      for (const each of node.children) visit(each, { ...emphasis, ...styleOf(node) });
  }

  for (const node of paragraph.children) visit(node, isHeading ? {} : styleOf(paragraph));
  const layout = child(
    styles.get(`style:style ${paragraph.attributes["text:style-name"]}`),
    "style:paragraph-properties",
  );
  return {
    kind: "paragraph",
    spans,
    bookmarks,
    heading: isHeading ? headingLevelOf(paragraph) : undefined,
    ...(layout?.attributes["style:writing-mode"]?.startsWith("rl") && { isRightToLeft: true }),
  };
}

function headingLevelOf({ attributes }: XmlElement): number {
  const level = Math.trunc(Number(attributes["text:outline-level"])) || 1;
  return Math.min(Math.max(1, level), MAX_HEADING_LEVEL);
}

/** Reads "super 58%", "-33% 58%" or the like. */
function heightIn(position: string | undefined): Emphasis {
  const [, height] = /^(super|sub|-?\d+(?=[\d.]*%))/.exec(position ?? "") ?? [];
  if (height === undefined) return {};
  if (Number(height) === 0) return { verticalAlign: undefined };
  return { verticalAlign: height === "sub" || Number(height) < 0 ? "subscript" : "superscript" };
}

function emphasisOf(style: XmlElement | undefined): Emphasis {
  const properties = child(style, "style:text-properties")?.attributes ?? {};
  const values = {
    bold: properties["fo:font-weight"],
    italic: properties["fo:font-style"],
    underline: properties["style:text-underline-style"],
    strikeout: properties["style:text-line-through-style"],
  };
  const stated = Object.entries(values).filter(([, value]) => value !== undefined);
  return {
    ...Object.fromEntries(
      stated.map(([key, value]) => [key, !/^(normal|none|[1-5]00)$/.test(value!)]),
    ),
    ...heightIn(properties["style:text-position"]),
  };
}

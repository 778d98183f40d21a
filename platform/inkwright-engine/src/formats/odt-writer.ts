import { headingSizeOf } from "../edits/styles.ts";
import { LIST_LEVELS } from "../model/numbering.ts";
import { writeZip, zipEntry } from "../package/zip.ts";
import { declarations } from "../xml/namespaces.ts";
import { serializeXml } from "../xml/serialize.ts";
import {
  element,
  mapChildren,
  withAttributes,
  type XmlElement,
  type XmlNode,
} from "../xml/tree.ts";
import {
  columnsOf,
  EMPHASES,
  firstItemsOf,
  flattened,
  type OutlineBlock,
  type OutlineCell,
  type OutlineItem,
  type OutlineParagraph,
  type OutlineTable,
  type Span,
  spansByLink,
  startOf,
} from "./outline.ts";

const MEDIA_TYPE = "application/vnd.oasis.opendocument.text";
const ROOT_ATTRIBUTES = {
  ...declarations(["office", "text", "style", "table", "fo"]),
  "office:version": "1.3",
};
/** Ends the names of styles for text that runs from right to left. */
const MIRRORED = "_20_rtl";

const NUMBER_FORMATS = ["1", "a", "i"];

const EMPHASIS_PROPERTIES = {
  bold: ["fo:font-weight", "bold"],
  italic: ["fo:font-style", "italic"],
  underline: ["style:text-underline-style", "solid"],
  strikeout: ["style:text-line-through-style", "solid"],
};

/** Where the text stands, and how large it is. */
const TEXT_POSITIONS = { superscript: "super 58%", subscript: "sub 58%" };

type Item = OutlineParagraph & { item: OutlineItem };

/** Writes an OpenDocument text. */
export function writeOdt(outline: readonly OutlineBlock[]): Uint8Array {
  const spans = flattened(outline).flatMap((paragraph) => paragraph.spans);
  const isMirrored = flattened(outline).some((paragraph) => paragraph.isRightToLeft);
  const emphases = new Map(spans.filter(styleNameOf).map((span) => [styleNameOf(span), span]));
  const content = element("office:document-content", ROOT_ATTRIBUTES, [
    element("office:automatic-styles", undefined, [
      style("Cell", "table-cell", [
        element("style:table-cell-properties", {
          "fo:border": "0.5pt solid #000000",
          "fo:padding": "4pt",
        }),
      ]),
      ...[...emphases.values()].map(emphasisStyle),
      ...[...firstItemsOf(outline).values()].map(listStyle),
      ...itemHeadingStyles(flattened(outline)),
    ]),
    element("office:body", undefined, [
      element("office:text", undefined, elementsFor(outline, new Set())),
    ]),
  ]);
  const styles = element("office:document-styles", ROOT_ATTRIBUTES, [
    element("office:styles", undefined, paragraphStyles(isMirrored)),
  ]);
  const listing = (path: string, type: string) =>
    element("manifest:file-entry", { "manifest:full-path": path, "manifest:media-type": type });
  const manifest = element(
    "manifest:manifest",
    { ...declarations(["manifest"]), "manifest:version": "1.3" },
    [
      listing("/", MEDIA_TYPE),
      listing("content.xml", "text/xml"),
      listing("styles.xml", "text/xml"),
    ],
  );
  return writeZip([
    zipEntry("mimetype", new TextEncoder().encode(MEDIA_TYPE), true),
    zipEntry("content.xml", serializeXml(content)),
    zipEntry("styles.xml", serializeXml(styles)),
    zipEntry("META-INF/manifest.xml", serializeXml(manifest)),
  ]);
}

function style(name: string, family: string, properties: XmlElement[]): XmlElement {
  return element("style:style", { "style:name": name, "style:family": family }, properties);
}

function paragraphStyles(isMirrored: boolean): XmlElement[] {
  const headings = Array.from({ length: 9 }, (_, index) =>
    style(`Heading_20_${index + 1}`, "paragraph", [
      element("style:paragraph-properties", { "fo:margin-top": "12pt", "fo:margin-bottom": "4pt" }),
      element("style:text-properties", {
        "fo:font-size": `${headingSizeOf(index + 1)}pt`,
        "fo:font-weight": "bold",
      }),
    ]),
  );
  const styles = [
    style("Standard", "paragraph", [
      element("style:paragraph-properties", { "fo:margin-bottom": "8pt" }),
    ]),
    ...headings,
  ];
  return isMirrored ? [...styles, ...styles.map(mirroredStyle)] : styles;
}

/** The same style for text that runs from right to left. */
function mirroredStyle(original: XmlElement): XmlElement {
  const name = original.attributes["style:name"] + MIRRORED;
  const direction = { "style:writing-mode": "rl-tb", "fo:text-align": "right" };
  return mapChildren(withAttributes(original, { "style:name": name }), (properties) =>
    properties.name === "style:paragraph-properties"
      ? withAttributes(properties, direction)
      : properties,
  );
}

function styleNameOf(span: Span): string {
  return [
    ...EMPHASES.filter((key) => span[key]),
    ...(span.verticalAlign ? [span.verticalAlign] : []),
  ].join("-");
}

function emphasisStyle(span: Span): XmlElement {
  const properties = {
    ...Object.fromEntries(
      EMPHASES.filter((key) => span[key]).map((key) => EMPHASIS_PROPERTIES[key]),
    ),
    ...(span.verticalAlign && { "style:text-position": TEXT_POSITIONS[span.verticalAlign] }),
  };
  return style(styleNameOf(span), "text", [element("style:text-properties", properties)]);
}

function listStyle(first: OutlineItem): XmlElement {
  const levels = Array.from({ length: LIST_LEVELS }, (_, level) => {
    const indent = element("style:list-level-properties", {
      "text:space-before": `${18 + 36 * level}pt`,
      "text:min-label-width": "18pt",
    });
    const own = { "text:level": String(level + 1) };
    if (first.kind === "bullet")
      return element("text:list-level-style-bullet", { ...own, "text:bullet-char": "•" }, [indent]);
    const numbering = {
      "style:num-format": NUMBER_FORMATS[level % NUMBER_FORMATS.length]!,
      "style:num-suffix": ".",
      "text:start-value": String(level === 0 ? startOf(first) : 1),
    };
    return element("text:list-level-style-number", { ...own, ...numbering }, [indent]);
  });
  return element("text:list-style", { "style:name": `List${first.id}` }, levels);
}

/** Some programs number a heading that is an item only if its style names the list, too. */
function itemHeadingStyles(paragraphs: readonly OutlineParagraph[]): XmlElement[] {
  const items = paragraphs.filter(({ heading, item }) => heading && item);
  const byName = new Map(items.map((each) => [paragraphStyleOf(each), each]));
  return Array.from(byName, ([name, { item, ...plain }]) =>
    element("style:style", {
      "style:name": name,
      "style:family": "paragraph",
      "style:parent-style-name": paragraphStyleOf(plain),
      "style:list-style-name": `List${item!.id}`,
    }),
  );
}

/** `begun` collects the lists written so far, so that their later items continue the numbering. */
function elementsFor(blocks: readonly OutlineBlock[], begun: Set<string>): XmlElement[] {
  const elements: XmlElement[] = [];
  for (let start = 0, end = 1; start < blocks.length; start = end++) {
    const block = blocks[start]!;
    const idOf = (each: OutlineBlock | undefined) =>
      each?.kind === "paragraph" ? each.item?.id : undefined;
    if (idOf(block) === undefined) {
      elements.push(block.kind === "table" ? tableOf(block, begun) : paragraphOf(block));
      continue;
    }
    while (idOf(blocks[end]) === idOf(block)) end++;
    const name = `List${idOf(block)}`;
    const attributes = {
      "text:style-name": name,
      [begun.has(name) ? "text:continue-list" : "xml:id"]: name,
    };
    begun.add(name);
    elements.push(
      element("text:list", attributes, listItemsOf(blocks.slice(start, end) as Item[], 0)),
    );
  }
  return elements;
}

function listItemsOf(items: readonly Item[], level: number): XmlElement[] {
  const entries: XmlElement[] = [];
  for (let start = 0, end = 1; start < items.length; start = end++) {
    while (end < items.length && items[end]!.item.level > level) end++;
    const own = items[start]!.item.level === level ? [paragraphOf(items[start]!)] : [];
    const deeper = items.slice(start + own.length, end);
    const nested =
      deeper.length > 0 ? [element("text:list", undefined, listItemsOf(deeper, level + 1))] : [];
    entries.push(element("text:list-item", undefined, [...own, ...nested]));
  }
  return entries;
}

function tableOf({ rows }: OutlineTable, begun: Set<string>): XmlElement {
  const columns = columnsOf(rows);
  const cellOf = ({ blocks, columns: spanned }: OutlineCell) => [
    element(
      "table:table-cell",
      {
        "table:style-name": "Cell",
        ...(spanned > 1 && { "table:number-columns-spanned": String(spanned) }),
      },
      elementsFor(blocks, begun),
    ),
    ...Array.from({ length: spanned - 1 }, () => element("table:covered-table-cell")),
  ];
  return element("table:table", undefined, [
    element("table:table-column", { "table:number-columns-repeated": String(columns) }),
    ...rows.map((cells) => element("table:table-row", undefined, cells.flatMap(cellOf))),
  ]);
}

function paragraphStyleOf({
  heading,
  isRightToLeft,
  item,
}: Omit<OutlineParagraph, "spans">): string {
  const name = (heading ? `Heading_20_${heading}` : "Standard") + (isRightToLeft ? MIRRORED : "");
  return heading && item ? `${name}_20_List${item.id}` : name;
}

function paragraphOf(paragraph: OutlineParagraph): XmlElement {
  const { spans, heading, bookmarks = [] } = paragraph;
  const textOf = (span: Span) => {
    const name = styleNameOf(span);
    return name
      ? element("text:span", { "text:style-name": name }, nodesOf(span.text))
      : nodesOf(span.text);
  };
  const content = [
    ...bookmarks.map((name) => element("text:bookmark", { "text:name": name })),
    ...spansByLink(spans).flatMap(({ link, spans: own }) =>
      link ? linkTo(link, own.flatMap(textOf)) : own.flatMap(textOf),
    ),
  ];
  const attributes = { "text:style-name": paragraphStyleOf(paragraph) };
  return heading
    ? element("text:h", { ...attributes, "text:outline-level": String(heading) }, content)
    : element("text:p", attributes, content);
}

function linkTo(address: string, content: XmlNode[]): XmlElement {
  const attributes = { "xlink:type": "simple", "xlink:href": address };
  return element("text:a", { ...declarations(["xlink"]), ...attributes }, content);
}

/** The format collapses white space, so all but a single space after a word become elements. */
function nodesOf(text: string): XmlNode[] {
  return text
    .split(/(\t|\n|(?<!\S) )/)
    .map((part, index) =>
      index % 2 === 0
        ? part
        : element(part === "\t" ? "text:tab" : part === "\n" ? "text:line-break" : "text:s"),
    )
    .filter((node) => node !== "");
}

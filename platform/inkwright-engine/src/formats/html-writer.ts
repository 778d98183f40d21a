/*
 * Converts an outline into a string of HTML elements without a surrounding page. Numbers and names
 * of places are settled on the outline first; then lists are nested, and blocks become element
 * trees that are serialised at the end. Cells hold blocks of their own, so the conversion calls
 * itself for them, and nested lists do the same. The caller decides through a callback what stands
 * for a picture.
 */
import { markupOf } from "../xml/serialize.ts";
import { element, withAttributes, type XmlElement, type XmlNode } from "../xml/tree.ts";
import { withNumberInText, withNumbersKept } from "./kept-numbers.ts";
import type { CellLook, Stroke } from "./looks.ts";
import {
  mapParagraphs,
  type OutlineBlock,
  type OutlineCell,
  type OutlineList,
  type OutlineParagraph,
  type OutlinePicture,
  type OutlineTable,
  type Span,
  spansByLink,
  startOf,
  withListsNested,
} from "./outline.ts";
import { withPlacesNamed } from "./places.ts";

/** What emphasis looks like in HTML, from the outermost kind to the innermost. */
const TAGS = [
  ["bold", "b"],
  ["italic", "i"],
  ["underline", "u"],
  ["strikeout", "s"],
] as const;
/**
 * These go inside the tags above, directly around the text.
 */
const HEIGHT_TAGS = { superscript: "sup", subscript: "sub" };

/** The numbers of lists, by level. */
const NUMBER_TYPES = ["1", "a", "i"];

const SIDES = ["top", "right", "bottom", "left"] as const;

/** Writes HTML for other programs. `attributesOf` gives the `src` of a picture, or what stands for it. */
export function writeHtml(
  outline: readonly OutlineBlock[],
  attributesOf: (picture: OutlinePicture) => Record<string, string> | undefined,
): string {
  // Neighbouring list paragraphs arrive flat and are gathered into nested lists first, so one
  // element may stand for many blocks.
  function elementsFor(blocks: readonly OutlineBlock[]): XmlElement[] {
    return withListsNested(blocks).map((block) => {
      if (block.kind === "list") return listOf(block);
      return block.kind === "table" ? tableOf(block) : paragraphOf(block);
    });
  }

  // The first paragraph decides the kind of the whole list, its numbering and its start. Nested
  // lists are placed inside the item they belong to, after its text, as HTML requires.
  function listOf({ first, entries }: OutlineList): XmlElement {
    const isNumbered = first.kind === "numbered";
    const start = startOf(first);
    // The types repeat after three levels: levels 0, 1 and 2 give "1", "a" and "i", and level 3
    // gives "1" again. A start of 1 is the default and is left out. Bulleted lists don't get these
    // attributes.
    const numbering = {
      type: NUMBER_TYPES[first.level % NUMBER_TYPES.length]!,
      ...(start !== 1 && { start: String(start) }),
    };
    const items = entries.map(({ paragraph, lists }) =>
      paragraphOf(paragraph, "li", lists.map(listOf)),
    );
    return element(isNumbered ? "ol" : "ul", isNumbered ? numbering : undefined, items);
  }

  function tableOf({ rows }: OutlineTable): XmlElement {
    // The content of a cell goes through the same conversion as the outline, so lists and further
    // tables can stand in it.
    const cellOf = ({ blocks, columns, look }: OutlineCell) =>
      element(
        "td",
        { colspan: String(columns), ...(look && { style: linesOf(look) }) },
        elementsFor(blocks).map(withoutMargins),
      );
    // Word processors that find the padding in the style of a cell make its column too narrow.
    return element(
      "table",
      { cellpadding: "5", style: "border-collapse:collapse" },
      rows.map((cells) => element("tr", undefined, cells.map(cellOf))),
    );
  }

  // HTML ends at h6, so a heading of level 8 becomes h6. A tag given by the caller wins over the
  // heading level, which is how a heading in a list becomes an li.
  function paragraphOf(
    { spans, heading, bookmarks, isRightToLeft }: OutlineParagraph,
    tag = heading ? `h${Math.min(heading, 6)}` : "p",
    lists: XmlElement[] = [],
  ): XmlElement {
    // One link element encloses the whole group of spans, so a link with a bold word in it stays a
    // single link.
    const content = spansByLink(spans).flatMap(({ link, spans: own }) => {
      const nodes = own.flatMap(contentOf);
      return link ? element("a", { href: link }, nodes) : nodes;
    });
    // An element can have one id, so the first name is taken.
    const [name] = bookmarks ?? [];
    // An empty paragraph gets a line break, without which it would have no height. The style keeps
    // several spaces in a row, which HTML would otherwise show as one.
    return element(
      tag,
      {
        ...(name && { id: name }),
        ...(isRightToLeft && { dir: "rtl" }),
        style: "white-space:pre-wrap",
      },
      [...(content.length > 0 ? content : [element("br")]), ...lists],
    );
  }

  // A picture for which the callback gives nothing is left out without a trace.
  function contentOf(span: Span): XmlNode[] {
    if (span.picture) {
      const attributes = attributesOf(span.picture);
      return attributes ? [element("img", attributes)] : [];
    }
    // Breaks stand between lines and empty lines add no text: "a\n\nb" gives a, two breaks and b.
    const lines = span.text
      .split("\n")
      .flatMap((line, index) => [...(index > 0 ? [element("br")] : []), ...(line ? [line] : [])]);
    const tags = TAGS.flatMap(([key, tag]) => (span[key] ? tag : []));
    const height = span.verticalAlign ? [HEIGHT_TAGS[span.verticalAlign]] : [];
    // Wraps from the last tag to the first, so bold superscript comes out as b around sup around
    // the text.
    return [...tags, ...height].reduceRight(
      (inner: XmlNode[], tag) => [element(tag, undefined, inner)],
      lines,
    );
  }

  // The number of a list would stand small beside a heading.
  const titled = mapParagraphs(outline, (each) => (each.heading ? withNumberInText(each) : each));
  // Places are named last, on the outline that already has its numbers as they will be written.
  return elementsFor(withPlacesNamed(withNumbersKept(titled)))
    .map(markupOf)
    .join("");
}

/**
 * Removes the space around paragraphs in cells; headings, lists and tables keep theirs. It appends
 * to the style that paragraphOf sets, so that style must stay present.
 */
function withoutMargins(block: XmlElement): XmlElement {
  if (block.name !== "p") return block;
  return withAttributes(block, { style: `${block.attributes.style};margin:0` });
}

/**
 * A red line of half a point at the top gives "border-top:0.5pt solid rgb(255,0,0)". Without a
 * colour the line is black, and a side without a stroke is left out.
 */
function linesOf(look: CellLook): string {
  const lineOf = ({ width, color }: Stroke) =>
    `${width}pt solid ${color ? `rgb(${color.join(",")})` : "black"}`;
  const sides = SIDES.flatMap((side) => {
    const stroke = look[side];
    return stroke ? `border-${side}:${lineOf(stroke)}` : [];
  });
  return sides.join(";");
}

/*
 * Builds a new document package from plain text, a single picture or an outline of blocks. Each
 * way starts from the same blank package and ends by putting the finished elements into its body.
 * Text is first turned into an outline, so the outline path does most of the work: blocks become
 * paragraphs and tables, and tables call back into the same code for the blocks in their cells.
 * Lists, styles, pictures and link targets live outside the body, so making an element can also
 * yield a new package state, which has to be carried on to the next step.
 */
import { formattingChange, withValue } from "../edits/formatting.ts";
import { withClosingParagraph } from "../edits/joins.ts";
import { contentOfText, namedForDeletion } from "../edits/leaves.ts";
import { addList, listItemChange } from "../edits/lists.ts";
import { addPicture } from "../edits/pictures.ts";
import { updateElement } from "../edits/rewrite.ts";
import { ensureStyle } from "../edits/styles.ts";
import { tableOf } from "../edits/tables.ts";
import { newBookmark } from "../model/bookmarks.ts";
import { LIST_LEVELS } from "../model/numbering.ts";
import {
  bodyOf,
  mainPartOf,
  packageAround,
  relationshipType,
  updateSidePart,
} from "../model/parts.ts";
import { updateProperties, valued, withProperty } from "../model/properties.ts";
import type { PackageState } from "../package/package.ts";
import { addRelationship } from "../package/relationships.ts";
import { declarations } from "../xml/namespaces.ts";
import { element, elementsOf, mapChildren, withChildren, type XmlElement } from "../xml/tree.ts";
import {
  leadsOutside,
  type OutlineBlock,
  type OutlineCell,
  type OutlineItem,
  type OutlineParagraph,
  RIGHT_TO_LEFT,
  type Span,
  spansByLink,
  startOf,
  withEmptyCells,
} from "./outline.ts";
import { withPlacesNamed } from "./places.ts";

/** A letter page with margins of an inch, in twips. */
const PAGE = { width: 12_240, height: 15_840, margin: 1440 };

/** In points. */
const TEXT_WIDTH = (PAGE.width - 2 * PAGE.margin) / 20;

/** A document with one paragraph per line. */
export function documentOfText(text: string): PackageState {
  // Only one final line break is dropped: "a\n" gives one paragraph, "a\n\n" gives two, and an
  // empty text still gives one empty paragraph.
  const lines = text.replace(/\r?\n$/, "").split(/\r\n?|\n/);
  return documentOfOutline(
    lines.map((line) => ({ kind: "paragraph", spans: line ? [{ text: line }] : [] })),
  );
}

/** A document that shows one picture. */
export function documentOfImage(bytes: Uint8Array): PackageState {
  const blank = blankDocument();
  // The blocks must go into the returned state, since `blank` doesn't have the picture. TEXT_WIDTH
  // is (12240 - 2 * 1440) / 20 = 468 points.
  const { state, content } = addPicture(blank, mainPartOf(blank), bytes, TEXT_WIDTH);
  return withBlocks(state, [
    element("w:p", undefined, [element("w:r", undefined, [content.element])]),
  ]);
}

/** A document with these blocks. */
export function documentOfOutline(outline: readonly OutlineBlock[]): PackageState {
  // The helpers below read this and replace it with what they get back. Going on from an older
  // value would lose whatever was added in between.
  let state = blankDocument();
  const numIds = new Map<string, string>();

  function numIdOf(item: OutlineItem): string {
    // Items with the same id but another kind get a list of their own. The first item met under a
    // key sets the start of its list, and later ones only reuse the number.
    const key = `${item.id} ${item.kind}`;
    if (!numIds.has(key)) {
      const added = addList(state, item.kind, startOf(item));
      state = added.state;
      numIds.set(key, added.numId);
    }
    return numIds.get(key)!;
  }

  function runWith(span: Span): XmlElement {
    // A span with a picture becomes a run with that alone; its text and emphasis aren't written.
    if (!span.picture) return runOf(span);
    const { bytes, width } = span.picture;
    const added = addPicture(state, mainPartOf(state), bytes, TEXT_WIDTH, width);
    state = added.state;
    return element("w:r", undefined, [added.content.element]);
  }

  let changeCount = 0;
  function withChange(run: XmlElement, { change }: Span): XmlElement {
    if (!change) return run;
    const { mark, author, date } = change;
    const attributes = {
      "w:id": String(++changeCount),
      "w:author": author,
      ...(date && { "w:date": date }),
    };
    // The format keeps deleted text in an element of another name than usual text, so the content
    // of the run is passed through `namedForDeletion` before it is wrapped.
    const isDeleted = mark === "w:del";
    const content = mapChildren(run, (each) => namedForDeletion(each, isDeleted));
    return element(mark, attributes, [content]);
  }

  function contentOf(spans: readonly Span[]): XmlElement[] {
    return spansByLink(spans).flatMap(({ link, spans: own }) => {
      // Runs stay in step with `own`, so that each finds its change by index. The change is
      // wrapped around last, because the link style has to be set on the run itself and not on the
      // wrapper.
      const runs = own.map(runWith);
      const changed = (run: XmlElement, index: number) => withChange(run, own[index]!);
      if (!link) return runs.map(changed);
      // A link to a place in the document needs no relationship: "#terms" becomes the anchor
      // "terms". It doesn't get the Hyperlink style either.
      if (!leadsOutside(link))
        return element("w:hyperlink", { "w:anchor": link.slice(1) }, runs.map(changed));
      const style = ensureStyle(state, "character", "Hyperlink");
      state = style.state;
      const linked = runs.map((run) =>
        updateProperties(run, "w:rPr", (old) => withValue(old, "w:rStyle", style.id)),
      );
      const type = relationshipType(state, "hyperlink");
      const target = { type, target: link, external: true };
      const added = addRelationship(state, mainPartOf(state), target);
      state = added.state;
      return element("w:hyperlink", { "r:id": added.id }, linked.map(changed));
    });
  }

  let bookmarkCount = 0;
  const bookmarkOf = (name: string) => newBookmark(String(++bookmarkCount), name);

  function paragraphOf(paragraph: OutlineParagraph): XmlElement {
    const { spans, heading, item, isRightToLeft, bookmarks = [] } = paragraph;
    const style = heading
      ? ensureStyle(state, "paragraph", `heading ${Math.min(heading, 9)}`)
      : undefined;
    if (style) state = style.state;
    // Bookmarks come before the runs, so a reference to one leads to the beginning of the
    // paragraph.
    const content = [...bookmarks.flatMap(bookmarkOf), ...contentOf(spans)];
    return updateProperties(element("w:p", undefined, content), "w:pPr", (properties) => {
      const named = withValue(properties, "w:pStyle", style?.id ?? null);
      const styled = isRightToLeft ? withProperty(named, "w:bidi", element("w:bidi")) : named;
      // An item that is nested deeper than the numbering allows takes the deepest level.
      return item
        ? listItemChange(numIdOf(item), Math.min(item.level, LIST_LEVELS - 1))(styled)
        : styled;
    });
  }

  const cellOf = ({ blocks, alignment }: OutlineCell) => {
    // Alignment reaches only the paragraphs directly in the cell, not those of a table inside it.
    const content = elementsFor(blocks).map((each) =>
      alignment && each.name === "w:p"
        ? updateProperties(each, "w:pPr", (old) => withValue(old, "w:jc", alignment))
        : each,
    );
    // The format wants a paragraph at the end of a cell, even if it is empty or ends with a table.
    // The `w:tc` here is only a holder: its children are what goes to `tableOf`.
    return elementsOf(withClosingParagraph(element("w:tc", undefined, content)));
  };
  const elementsFor = (blocks: readonly OutlineBlock[]): XmlElement[] =>
    blocks.flatMap((block) => {
      if (block.kind === "paragraph") return paragraphOf(block);
      // Rows without cells are left out before the table is made, so that `withMergedCells` can
      // match these rows to the `w:tr` elements by position.
      const rows = block.rows.filter((cells) => cells.length > 0);
      if (rows.length === 0) return [];
      const table = tableOf(rows.map((cells) => withEmptyCells(cells).map(cellOf)));
      return withMergedCells(table, rows);
    });

  // This has to finish before `state` is read in the next line. As an argument after `state` in
  // that call, it would run too late, and the added lists, styles and pictures would be missing.
  const blocks = elementsFor(withPlacesNamed(outline));
  return withBlocks(state, blocks);
}

/** Joins the cells that stand for the columns of a wide one. */
function withMergedCells(table: XmlElement, rows: readonly OutlineCell[][]): XmlElement {
  if (rows.flat().every(({ columns }) => columns === 1)) return table;
  let row = 0;
  return mapChildren(table, (each) => {
    if (each.name !== "w:tr") return each;
    const cells = elementsOf(each);
    let at = 0;
    // Takes the first cell of each span and skips the others. With columns of 2, 1 and 1, `at` is
    // 0, 2 and 3: cell 0 gets a `w:gridSpan` of 2, and cell 1 is dropped. This counts on a row
    // having nothing but cells, one for each column.
    const merged = rows[row++]!.map(({ columns }) => {
      const cell = cells[at]!;
      at += columns;
      return columns === 1
        ? cell
        : updateProperties(cell, "w:tcPr", (properties) =>
            withProperty(properties, "w:gridSpan", valued("w:gridSpan", columns)),
          );
    });
    return withChildren(each, merged);
  });
}

/**
 * The named properties are taken out so that only emphasis gets to `formattingChange`.
 */
function runOf({
  text,
  look: _,
  link: _link,
  picture: _picture,
  change: _change,
  ...emphasis
}: Span): XmlElement {
  const run = element(
    "w:r",
    undefined,
    contentOfText(text).map((content) => content.element),
  );
  return updateProperties(run, "w:rPr", (properties) => {
    const formatted = formattingChange(emphasis)(properties);
    return RIGHT_TO_LEFT.test(text)
      ? withProperty(formatted, "w:rtl", element("w:rtl"))
      : formatted;
  });
}

function withBlocks(state: PackageState, blocks: readonly XmlElement[]): PackageState {
  // The blocks go before what the body has, since its section properties must stay last.
  return updateElement(state, bodyOf(state).key, (body) =>
    withClosingParagraph(withChildren(body, [...blocks, ...body.children])),
  );
}

function blankDocument(): PackageState {
  const margins = Object.fromEntries(
    ["top", "right", "bottom", "left"].map((side) => [`w:${side}`, String(PAGE.margin)]),
  );
  const section = element("w:sectPr", undefined, [
    element("w:pgSz", { "w:w": String(PAGE.width), "w:h": String(PAGE.height) }),
    element("w:pgMar", { ...margins, "w:header": "720", "w:footer": "720", "w:gutter": "0" }),
  ]);
  const document = element("w:document", declarations(["w", "r"]), [
    element("w:body", undefined, [section]),
  ]);
  return updateSidePart(packageAround(document), "styles", (root) =>
    withChildren(root, basicStyles()),
  );
}

function basicStyles(): XmlElement[] {
  // Wraps from the inside out: the last name holds the content, and the first is the outermost
  // element.
  const nested = (names: string[], content: XmlElement[]) =>
    names.reduceRight((children, name) => [element(name, undefined, children)], content);
  const font = element("w:rFonts", {
    "w:ascii": "Calibri",
    "w:hAnsi": "Calibri",
    "w:cs": "Calibri",
  });
  // This is 160 / 20 = 8 points after a paragraph, and lines of 259 / 240, or about 1.08 times
  // single spacing.
  const spacing = element("w:spacing", { "w:after": "160", "w:line": "259", "w:lineRule": "auto" });
  const cellMargins = ["w:left", "w:right"].map((name) =>
    element(name, { "w:w": "108", "w:type": "dxa" }),
  );
  return [
    element("w:docDefaults", undefined, [
      ...nested(["w:rPrDefault", "w:rPr"], [font, valued("w:sz", 22), valued("w:szCs", 22)]),
      ...nested(["w:pPrDefault", "w:pPr"], [spacing]),
    ]),
    element("w:style", { "w:type": "paragraph", "w:default": "1", "w:styleId": "Normal" }, [
      valued("w:name", "Normal"),
      element("w:qFormat"),
    ]),
    element("w:style", { "w:type": "table", "w:default": "1", "w:styleId": "TableNormal" }, [
      valued("w:name", "Normal Table"),
      ...nested(["w:tblPr", "w:tblCellMar"], cellMargins),
    ]),
  ];
}

import { cached, child, type XmlElement } from "../xml/tree.ts";
import { columnsIn, propertyValue } from "./properties.ts";

/** Elements that group blocks, rows or cells without being one. */
export const BLOCK_WRAPPERS: ReadonlySet<string> = new Set([
  "w:sdt",
  "w:sdtContent",
  "w:customXml",
  "w:ins",
  "w:del",
  "w:moveFrom",
  "w:moveTo",
]);

/** Whether the element is a paragraph or a table. */
export function isBlock({ name }: XmlElement): boolean {
  return name === "w:p" || name === "w:tbl";
}

/** The paragraphs and tables of a body, cell, note or text box. Every caller numbers blocks by this. */
export const blocksOf = cached((container: XmlElement): readonly XmlElement[] =>
  collect(container, isBlock),
);

/** The rows of a table. */
export const rowsOf = cached((table: XmlElement): readonly XmlElement[] =>
  collect(table, ({ name }) => name === "w:tr"),
);

/** The cells of a row. */
export const cellsOf = cached((row: XmlElement): readonly XmlElement[] =>
  collect(row, ({ name }) => name === "w:tc"),
);

/** How many of its table's columns a cell takes. */
export function columnsOf(cell: XmlElement): number {
  return columnsIn(child(cell, "w:tcPr"), "w:gridSpan", 1);
}

/** Whether a cell belongs to a vertical merge that began above it. Such a cell is not shown. */
export function continuesMerge(cell: XmlElement): boolean {
  const properties = child(cell, "w:tcPr");
  return (
    child(properties, "w:vMerge") !== undefined &&
    propertyValue(properties, "w:vMerge") !== "restart"
  );
}

/**
 * The paragraphs under an element in reading order, including those in tables but not those in text
 * boxes.
 */
export function paragraphsOf(parent: XmlElement, found: XmlElement[] = []): XmlElement[] {
  for (const node of parent.children) {
    if (typeof node === "string") continue;
    if (node.name === "w:p") found.push(node);
    else paragraphsOf(node, found);
  }
  return found;
}

/** The paragraphs of the blocks as they are numbered. A cell that continues a vertical merge is not shown, so its paragraphs are not counted. */
export function shownParagraphsIn(blocks: readonly XmlElement[]): XmlElement[] {
  return blocks.flatMap((block) =>
    block.name === "w:p"
      ? block
      : rowsOf(block)
          .flatMap((row) => cellsOf(row))
          .filter((cell) => !continuesMerge(cell))
          .flatMap((cell) => shownParagraphsIn(blocksOf(cell))),
  );
}

/** The section properties that a paragraph's mark carries, when it ends a section. */
export function sectionOf(paragraph: XmlElement): XmlElement | undefined {
  return child(child(paragraph, "w:pPr"), "w:sectPr");
}

function collect(
  parent: XmlElement,
  test: (candidate: XmlElement) => boolean,
  found: XmlElement[] = [],
) {
  for (const node of parent.children) {
    if (typeof node === "string") continue;
    if (test(node)) found.push(node);
    else if (BLOCK_WRAPPERS.has(node.name)) collect(node, test, found);
  }
  return found;
}

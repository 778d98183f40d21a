// A table of contents repeats headings. Each of its lines refers to the page of one.
import type { PackageState } from "../package/package.ts";
import { cached, characterDataOf, type XmlElement } from "../xml/tree.ts";
import { blocksOf, paragraphsOf, sectionOf, shownParagraphsIn } from "./blocks.ts";
import { bookmarkedParagraphs } from "./bookmarks.ts";
import { computedFieldsIn, holdsFields, paragraphsWithFields } from "./computed-fields.ts";
import { type Instruction, instructionIn } from "./field-instructions.ts";
import { fieldsBetween } from "./fields.ts";
import { labelCounter, listReaderOf } from "./numbering.ts";
import { bodyOf } from "./parts.ts";
import { deletionOf, isFieldCode, isLink, type Piece, piecesOf } from "./pieces.ts";
import { headingLevelOf, styleIdOf, styleSheetOf } from "./styles.ts";

/** A line of a table of contents. */
export interface ContentsLine {
  readonly paragraph: XmlElement;
  /** The bookmark of its heading, in lower case. */
  readonly target: string;
  /** What it repeats of the heading: its number and text. */
  readonly title: readonly Piece[];
  /** What it shows of its heading's page, if that is no field. */
  readonly page: readonly Piece[];
}

/** What a line repeats, and the heading's place in the document. */
export interface Heading {
  readonly paragraph: XmlElement;
  readonly number: string;
  readonly text: string;
  /** What the text of a caption begins with, up to the number that a field counts, such as "Table 2". */
  readonly label: string;
  /** Whether it is a heading by its look, and not just a place to which its bookmark came. */
  readonly isTitle: boolean;
  readonly index: number;
}

/** The lines of each table of contents in the body. */
export const tablesOfContents = cached((state: PackageState): readonly ContentsLine[][] => {
  const starts = new Set(paragraphsWithFields(state).filter(startsContents));
  if (starts.size === 0) return [];
  const tables: ContentsLine[][] = [];
  let open: ContentsLine[] | undefined;
  for (const paragraph of paragraphsOf(bodyOf(state))) {
    if (starts.has(paragraph)) {
      open = [];
      tables.push(open);
    }
    const line = open && contentsLineIn(paragraph);
    if (line) open?.push(line);
    else open = undefined;
  }
  return tables;
});

/** Matches what can be the number of a page. */
const PAGE_NUMBER = /^\s*(?:\d+|[ivxlcdm]+)\s*$/i;

/**
 * The page numbers that are only text, by the lines' paragraphs and the elements that show them, as references to the
 * pages of the headings. Some programs write no such fields, but a link around each line.
 */
export const writtenPagesOf = cached(
  (state: PackageState): ReadonlyMap<XmlElement, ReadonlyMap<XmlElement, Instruction>> =>
    new Map(
      tablesOfContents(state)
        .flat()
        .filter(({ page }) => PAGE_NUMBER.test(page.map(({ text }) => text).join("")))
        .map(({ paragraph, target, page }) => {
          const reference = instructionIn(`PAGEREF ${target}`);
          return [paragraph, new Map(page.map(({ element }) => [element, reference]))];
        }),
    ),
);

/**
 * The paragraphs of lines whose headings were removed. The bookmark of such a heading has come to a neighbour, which
 * is a heading with a line of its own, or none in a table that only lists headings.
 */
export const outdatedLinesOf = cached((state: PackageState): ReadonlySet<XmlElement> => {
  const headings = headingsOfContents(state);
  const outdated = tablesOfContents(state).flatMap((table) => {
    const repeating = table.filter((line) => repeats(line, headings.get(line.target)));
    const listed = new Set(repeating.map(({ target }) => headings.get(target)!.paragraph));
    const listsOnlyTitles = repeating.every(({ target }) => headings.get(target)!.isTitle);
    return table.filter((line) => {
      const place = headings.get(line.target);
      if (!place || repeating.includes(line) || sectionOf(line.paragraph)) return false;
      return listed.has(place.paragraph) || (listsOnlyTitles && !place.isTitle && listed.size > 0);
    });
  });
  return new Set(outdated.map(({ paragraph }) => paragraph));
});

function repeats({ title }: ContentsLine, heading: Heading | undefined): boolean {
  const plain = (text: string) => text.replace(/\s+/g, " ").trim();
  const line = plain(title.map(({ text }) => text).join(""));
  return heading !== undefined && heading.text !== "" && line.endsWith(plain(heading.text));
}

/** Whether a table of contents goes on from these paragraphs to the ones below. */
export function hasContentsBetween(
  above: readonly XmlElement[],
  below: readonly XmlElement[],
): boolean {
  const start = above.findLastIndex(
    (paragraph) => holdsFields(paragraph) && startsContents(paragraph),
  );
  return start >= 0 && fieldsBetween(above.slice(start), below).has("toc");
}

function startsContents(paragraph: XmlElement): boolean {
  return piecesOf(paragraph).some(
    ({ element }) => isFieldCode(element) && /^\s*TOC\b/i.test(characterDataOf(element)),
  );
}

/** The headings to which the lines refer, by their bookmarks. */
export const headingsOfContents = cached((state: PackageState): ReadonlyMap<string, Heading> => {
  const targets = new Set(tablesOfContents(state).flatMap((table) => table.map(targetOf)));
  const names = Map.groupBy(bookmarkedParagraphs(state, targets), ([, paragraph]) => paragraph);
  const itemOf = listReaderOf(state);
  const nextLabel = labelCounter();
  const styles = styleSheetOf(state);
  const headings = new Map<string, Heading>();
  shownParagraphsIn(blocksOf(bodyOf(state))).forEach((paragraph, index) => {
    const item = itemOf(paragraph);
    const label = item ? nextLabel(item).trim() : "";
    const number = item?.kind === "numbered" ? label : "";
    for (const [name] of names.get(paragraph) ?? []) {
      const isTitle = headingLevelOf(styles, paragraph) !== null;
      const texts = { text: headingTextOf(paragraph), label: captionLabelOf(paragraph) };
      headings.set(name, { paragraph, number, ...texts, isTitle, index });
    }
  });
  return headings;
});

/**
 * Whether headings like those that a table of contents lists were added since it was made. Programs mark all headings
 * that they list, so one that has a mark and no line was taken out of the table.
 */
export function lacksHeadings(state: PackageState): boolean {
  const listed = [...headingsOfContents(state).values()].filter(({ isTitle }) => isTitle);
  if (listed.length === 0) return false;
  const listedStyles = new Set(listed.map(({ paragraph }) => styleIdOf(paragraph)));
  const marked = new Set<XmlElement>();
  for (const [name, paragraph] of bookmarkedParagraphs(state))
    if (HEADING_MARK.test(name)) marked.add(paragraph);
  const styles = styleSheetOf(state);
  return shownParagraphsIn(blocksOf(bodyOf(state))).some(
    (paragraph) =>
      !marked.has(paragraph) &&
      listedStyles.has(styleIdOf(paragraph)) &&
      headingLevelOf(styles, paragraph) !== null &&
      headingTextOf(paragraph) !== "",
  );
}

/** The text of a heading as other places repeat it. */
export function headingTextOf(paragraph: XmlElement): string {
  return headingTextIn(piecesOf(paragraph));
}

function captionLabelOf(paragraph: XmlElement): string {
  const counter = computedFieldsIn(paragraph).find(
    ({ instruction, isDeleted }) => instruction.keyword === "seq" && !isDeleted,
  );
  return counter ? headingTextIn(piecesOf(paragraph).slice(0, counter.last + 1)) : "";
}

function headingTextIn(pieces: readonly Piece[]): string {
  return pieces
    .filter((piece) => !deletionOf(piece))
    .map(({ type, text }) => (type === "text" ? text : type === "tab" || text === "\n" ? " " : ""))
    .join("")
    .trim();
}

function targetOf({ target }: ContentsLine): string {
  return target;
}

/** Matches the bookmarks that programs make for contents. */
const HEADING_MARK = /^_+(toc|refheading)/i;

/** A line ends in a tab and the number of a page, and leads to its heading by a link or that number. */
export function contentsLineIn(paragraph: XmlElement): ContentsLine | undefined {
  const shown = piecesOf(paragraph).filter((piece) => piece.text !== "" && !deletionOf(piece));
  const tab = shown.findLastIndex(({ type }) => type === "tab");
  if (tab < 1 || tab === shown.length - 1) return undefined;
  const link = shown[tab]!.wrappers.find(isLink)?.attributes["w:anchor"];
  const page = computedFieldsIn(paragraph).findLast(
    ({ instruction: { keyword } }) => keyword === "pageref",
  );
  const target = page?.instruction.target ?? link ?? "";
  if (!HEADING_MARK.test(target)) return undefined;
  return {
    paragraph,
    target: target.toLowerCase(),
    title: shown.slice(0, tab),
    page: page ? [] : shown.slice(tab + 1).filter(({ type }) => type === "text"),
  };
}

// A paragraph that a script adds borrows the look of the text around it. Many documents format their
// text directly, so one in the default style would stand out in another font.
import { isRunningText } from "@kyr/node-kit/prose.ts";
import { blocksOf, sectionOf } from "../model/blocks.ts";
import { fieldLinksIn } from "../model/fields.ts";
import { isOnIn, propertyIn, valueIn } from "../model/layers.ts";
import { type Look as DocumentLook, lookOf, paragraphLayers, runLayers } from "../model/look.ts";
import { listReaderOf } from "../model/numbering.ts";
import { isLink, piecesOf, plainTextOf } from "../model/pieces.ts";
import { markPropertiesOf, propertyValue, updateMark } from "../model/properties.ts";
import { headingLevelOf, styleIdOf, styleSheetOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import {
  child,
  element,
  elementsOf,
  isSameXml,
  mapChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";
import { newParagraph } from "./blocks.ts";
import type { Editing } from "./editing.ts";
import {
  formatMark,
  formatParagraph,
  formatRange,
  HIDING_PROPERTIES,
  untrackedProperties,
  withMissing,
} from "./formatting.ts";
import { insertText } from "./text.ts";

/** The paragraph properties and run properties that one paragraph lends to another. */
export interface Look {
  readonly paragraph: readonly XmlElement[];
  readonly run: readonly XmlElement[];
}

/** The look of the paragraph's own style. */
export const NO_LOOK: Look = { paragraph: [], run: [] };

/** What remains of a look when its paragraph gets a style, which seldom says where lines begin. */
export function directionIn({ paragraph, run }: Look): Look {
  return {
    paragraph: paragraph.filter(({ name }) => name === "w:bidi"),
    run: run.filter(({ name }) => name === "w:rtl"),
  };
}

/** How many blocks on each side are searched for a paragraph to copy the formatting from. */
const REACH = 50;

/** A typed number with a tab, as in "1.1\tThe rent", hangs to the left of its text. */
const TYPED_LABEL = /^\s*\S{1,12}\t/;
const NOT_RUNNING_TEXT = /title|toc|caption|quote/i;

/** The look of the running text nearest to a position among a container's blocks. */
export function lookAt(state: PackageState, container: XmlElement, at: number): Look {
  const models = paragraphsNear(container, at).filter(
    (each) => container.name === "w:tc" || hasRunningText(state, each),
  );
  const itemOf = listReaderOf(state);
  const unlabelled = models.filter((each) => !TYPED_LABEL.test(plainTextOf(each)));
  const [model = models[0]] = unlabelled;
  if (!model) return NO_LOOK;
  // The font is that of the nearest text, but the style, the indents and the spaces of a list item belong to its list.
  const text = unlabelled.find((each) => !itemOf(each)) ?? model;
  const placing = itemOf(text) ? [] : ["w:pStyle", "w:ind"];
  const paragraph = named(child(text, "w:pPr"), [...placing, "w:bidi", "w:spacing", "w:jc"]);
  return { ...fontOf(model), paragraph };
}

/** The face, size and direction of a paragraph's longest run. */
export function fontOf(model: XmlElement): Look {
  const [longest] = piecesOf(model)
    .filter(({ type }) => type === "text")
    .toSorted((a, b) => b.text.length - a.text.length);
  const properties = longest ? child(longest.run, "w:rPr") : markPropertiesOf(model);
  return { paragraph: [], run: named(properties, ["w:rFonts", "w:sz", "w:szCs", "w:rtl"]) };
}

/** What says where a paragraph stands rather than what it looks like. */
const NOT_SHARED = ["w:rPr", "w:pPrChange", "w:sectPr", "w:framePr", "w:pageBreakBefore"];
/** What a new text takes over from the longest run; anything else only if all text has it. */
const OF_LONGEST_RUN = ["w:rFonts", "w:color", "w:sz", "w:szCs", "w:rtl", "w:lang"];
const NEVER_TAKEN_OVER = [...HIDING_PROPERTIES, "w:highlight", "w:vertAlign"];

/** A new paragraph with this text that looks like another one, its number included, and is in its list. */
export function paragraphLike(model: XmlElement, text: string, editing: Editing): XmlElement {
  const written = piecesOf(model)
    .filter((piece) => piece.type === "text" && piece.text.trim() !== "")
    .toSorted((a, b) => b.text.length - a.text.length)
    .map(({ run }) => untrackedProperties(child(run, "w:rPr")));
  const mark = elementsOf(
    without(untrackedProperties(markPropertiesOf(model)), ...HIDING_PROPERTIES),
  );
  const run = elementsOf(without(written[0] ?? element("w:rPr"), ...NEVER_TAKEN_OVER)).filter(
    (each) =>
      OF_LONGEST_RUN.includes(each.name) ||
      written.every((one) => isSameXml(child(one, each.name), each)),
  );
  const paragraph = elementsOf(without(child(model, "w:pPr") ?? element("w:pPr"), ...NOT_SHARED));
  const look = { run, paragraph: paragraph.map((each) => without(each, "w:ins")) };
  const empty = withLook(newParagraph(editing), NO_LOOK, look, editing);
  const filled = insertText(empty, { offset: 0, side: "after" }, text, editing).paragraph;
  return updateMark(filled, (properties) =>
    withMissing(without(properties, ...run.map(({ name }) => name)), mark),
  );
}

/** The paragraphs around a position among a container's blocks, the nearest first. */
export function paragraphsNear(container: XmlElement, at: number): XmlElement[] {
  const blocks = blocksOf(container);
  return Array.from({ length: REACH }, (_, step) => [blocks[at - 1 - step], blocks[at + step]])
    .flat()
    .flatMap((block) => (block?.name === "w:p" ? block : []));
}

/**
 * Replaces the look that a new paragraph has borrowed. Properties set on it since then are kept.
 */
export function withLook(
  paragraph: XmlElement,
  old: Look,
  look: Look,
  editing: Editing,
): XmlElement {
  const exchange = (kind: keyof Look) => (properties: XmlElement) =>
    withMissing(
      mapChildren(properties, (each) => (old[kind].includes(each) ? [] : each)),
      look[kind],
    );
  const all = { begin: 0, end: plainTextOf(paragraph).length };
  const written = formatRange(paragraph, all, exchange("run"), editing);
  return formatParagraph(
    formatMark(written, exchange("run"), editing),
    exchange("paragraph"),
    editing,
  );
}

/** Titles are shorter, also those with a full stop, as in "Section 2. Salary." */
const LONGEST_TITLE = 60;

/** Whether a paragraph stands out as a title, although it is no heading. */
export function isTitle(look: DocumentLook, paragraph: XmlElement): boolean {
  const text = plainTextOf(paragraph);
  if (!/\p{L}/u.test(text) || text.length >= LONGEST_TITLE || look.itemOf(paragraph)) return false;
  if (headingLevelOf(look.styles, paragraph) !== null) return false;
  // A link, such as an e-mail address, is underlined wherever it stands.
  if (hasLink(paragraph)) return false;
  const isCentred = valueIn(paragraphLayers(look, paragraph), "w:jc") === "center";
  return (isCentred && !isRunningText(text)) || isEmphasised(look, paragraph);
}

/** Whether all text of a paragraph is bold or underlined. */
export function isEmphasised(look: DocumentLook, paragraph: XmlElement): boolean {
  return piecesOf(paragraph)
    .filter((piece) => piece.type === "text" && piece.text.trim() !== "")
    .every(({ run }) => {
      const layers = runLayers(look, paragraph, child(run, "w:rPr"));
      return isOnIn(layers, "w:b") || (valueIn(layers, "w:u") ?? "none") !== "none";
    });
}

function hasLink(paragraph: XmlElement): boolean {
  return (
    fieldLinksIn(paragraph).size > 0 ||
    piecesOf(paragraph).some(({ wrappers }) => wrappers.some(isLink))
  );
}

/** Whether a paragraph is nothing but space between others: no text, number, border, heading or new page or section. */
export function isBlank(state: PackageState, paragraph: XmlElement): boolean {
  if (plainTextOf(paragraph) !== "" || sectionOf(paragraph)) return false;
  const look = lookOf(state);
  const layers = paragraphLayers(look, paragraph);
  return (
    !look.itemOf(paragraph) &&
    headingLevelOf(look.styles, paragraph) === null &&
    !propertyIn(layers, "w:pBdr") &&
    !isOnIn(layers, "w:pageBreakBefore")
  );
}

function hasRunningText(state: PackageState, paragraph: XmlElement): boolean {
  const styles = styleSheetOf(state);
  const styleName = styles.chain("paragraph", styleIdOf(paragraph)).at(-1)?.name ?? "";
  return (
    isRunningText(plainTextOf(paragraph)) &&
    !isTitle(lookOf(state), paragraph) &&
    headingLevelOf(styles, paragraph) === null &&
    !NOT_RUNNING_TEXT.test(styleName) &&
    propertyValue(child(paragraph, "w:pPr"), "w:jc") !== "center"
  );
}

function named(properties: XmlElement | undefined, names: readonly string[]): XmlElement[] {
  return elementsOf(properties).filter(({ name }) => names.includes(name));
}

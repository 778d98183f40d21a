import { blocksOf } from "../model/blocks.ts";
import { type ListItem, type ListReader, listReaderOf } from "../model/numbering.ts";
import { propertyValue, valued } from "../model/properties.ts";
import { mustLocate } from "../model/stories.ts";
import { type Style, styleIdOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import { markupOf } from "../xml/serialize.ts";
import { child, element, type XmlElement } from "../xml/tree.ts";
import { isStoryContainer } from "./joins.ts";
import { addLists, nextListIds } from "./lists.ts";
import { plainProperties, plainProperty } from "./plain-properties.ts";

/** What a level of a list consists of besides its looks, in the order of the schema. */
const LEVEL_PARTS = ["start", "numFmt", "lvlRestart", "isLgl", "suff", "lvlText", "lvlJc"];

/** Brings lists of one document into another. */
export interface ListCopier {
  /**
   * The numbering of a paragraph's copy, whose style is `style`. What is numbered by its style has none if that is
   * numbered there, too.
   */
  numberingFor(paragraph: XmlElement, style: XmlElement | undefined): XmlElement | undefined;
  /** The numbering of a paragraph style's copy. */
  numberingOfStyle(style: Style): XmlElement | undefined;
  /** Adds the lists that were copied to the other document. */
  withCopies(state: PackageState): PackageState;
}

/**
 * Items that are put at a place among those of a list which is defined alike continue it, as the clauses of a
 * contract do. Other lists come along.
 */
export function listCopier(
  source: PackageState,
  document: PackageState,
  place: XmlElement | undefined,
): ListCopier {
  const read = listReaderOf(source);
  const readCopy = listReaderOf(document);
  const around = place && listAround(document, place);
  const newId = nextListIds(document);
  const numIds = new Map<string, string>();
  const copies = new Map<string, XmlElement[]>();

  function listFor(item: ListItem): string {
    const known = numIds.get(item.numId);
    if (known) return known;
    const levels = levelsOf(item);
    const isAlike = around && markupOf(listOf(levels)) === markupOf(listOf(levelsOf(around)));
    const numId = isAlike ? around.numId : newId();
    if (!isAlike) copies.set(numId, levels);
    numIds.set(item.numId, numId);
    return numId;
  }

  function numberingIn(owner: XmlElement, item: ListItem | null): XmlElement | undefined {
    if (item) return numberingOf(item.level, listFor(item));
    const isTakenOut = propertyValue(child(child(owner, "w:pPr"), "w:numPr"), "w:numId") === "0";
    return isTakenOut ? numberingOf(0, "0") : undefined;
  }

  function isNumberedThere(paragraph: XmlElement, style: XmlElement | undefined): boolean {
    const [item, ofStyle] = [read(paragraph), itemOfStyle(read, styleIdOf(paragraph))];
    if (!item || item.numId !== ofStyle?.numId || item.level !== ofStyle.level) return false;
    const there = itemOfStyle(readCopy, style?.attributes["w:val"]);
    return there?.kind === item.kind && there.level === item.level;
  }

  return {
    numberingFor: (paragraph, style) =>
      isNumberedThere(paragraph, style) ? undefined : numberingIn(paragraph, read(paragraph)),
    numberingOfStyle: ({ id, element: style }) =>
      child(child(style, "w:pPr"), "w:numPr") && numberingIn(style, itemOfStyle(read, id)),
    withCopies: (state) => addLists(state, copies),
  };
}

/** The place in a list that a style gives to its paragraphs. */
function itemOfStyle(read: ListReader, id: string | undefined): ListItem | null {
  const properties = element("w:pPr", undefined, id ? [valued("w:pStyle", id)] : []);
  return read(element("w:p", undefined, [properties]));
}

function numberingOf(level: number, numId: string): XmlElement {
  return element("w:numPr", undefined, [valued("w:ilvl", level), valued("w:numId", numId)]);
}

function listOf(levels: readonly XmlElement[]): XmlElement {
  return element("w:abstractNum", undefined, levels);
}

function levelsOf({ list }: ListItem): XmlElement[] {
  return list.levels.flatMap(({ element: level, start }, index) => {
    if (!level) return [];
    const parts = LEVEL_PARTS.flatMap((name) => {
      if (name === "start") return valued("w:start", start);
      const part = child(level, `w:${name}`);
      return part ? plainProperty(part) : [];
    });
    const looks = [...plainProperties(level, "w:pPr"), ...plainProperties(level, "w:rPr")];
    return element("w:lvl", { "w:ilvl": String(index) }, [...parts, ...looks]);
  });
}

/**
 * The list that a place is in: that of its paragraph or the one before it, or one that goes on through other text
 * around it.
 */
function listAround(state: PackageState, place: XmlElement): ListItem | undefined {
  const read = listReaderOf(state);
  const container = mustLocate(state, place.key).ancestors.findLast(isStoryContainer)!;
  const blocks = blocksOf(container);
  const at = blocks.findIndex(({ key }) => key === place.key);
  const isItem = (block: XmlElement | undefined) => block?.name === "w:p" && read(block);
  const beside = isItem(blocks[at]) || isItem(blocks[at - 1]);
  if (beside) return beside;
  const last = blocks.slice(0, at).findLast(isItem);
  const item = last && read(last);
  return item && goesOnThroughText(blocks, item.numId, read) ? item : undefined;
}

function goesOnThroughText(
  blocks: readonly XmlElement[],
  numId: string,
  read: ListReader,
): boolean {
  const numIds = blocks.map((block) => (block.name === "w:p" ? read(block)?.numId : undefined));
  const uses = numIds.slice(numIds.indexOf(numId), numIds.lastIndexOf(numId));
  return uses.includes(undefined);
}

import { blocksOf, paragraphsOf, shownParagraphsIn } from "../model/blocks.ts";
import { type ListItem, type ListReader, levelCounter, listReaderOf } from "../model/numbering.ts";
import { bodyOf } from "../model/parts.ts";
import { propertyValue, valued } from "../model/properties.ts";
import { mustLocate } from "../model/stories.ts";
import { type Style, styleIdOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import { markupOf } from "../xml/serialize.ts";
import { cached, child, element, type XmlElement } from "../xml/tree.ts";
import { isStoryContainer } from "./joins.ts";
import { addLists, nextListIds, numberingOf } from "./lists.ts";
import type { Excerpt } from "./moved-ranges.ts";
import { plainProperties, plainProperty } from "./plain-properties.ts";

/** What a level of a list consists of besides its start and looks, in the order of the schema. */
const LEVEL_PARTS = ["numFmt", "lvlRestart", "isLgl", "suff", "lvlText", "lvlJc"];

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
 * contract do. Other lists come along, and keep the numbers by which texts call their items.
 */
export function listCopier(
  excerpt: Excerpt,
  document: PackageState,
  place: XmlElement | undefined,
): ListCopier {
  const read = listReaderOf(excerpt.state);
  const readCopy = listReaderOf(document);
  const around = place && listAround(document, place);
  const newId = nextListIds(document);
  const numIds = new Map<string, string>();
  const copies = new Map<string, XmlElement[]>();

  function listFor(item: ListItem): string {
    const known = numIds.get(item.numId);
    if (known) return known;
    const isAlike =
      around && markupOf(listOf(levelsOf(item))) === markupOf(listOf(levelsOf(around)));
    const numId = isAlike ? around.numId : newId();
    if (!isAlike) copies.set(numId, levelsOf(item, startsOf(excerpt).get(item.numId) ?? []));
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

function listOf(levels: readonly XmlElement[]): XmlElement {
  return element("w:abstractNum", undefined, levels);
}

/**
 * Where the copied items of each list begin to count, on each level. A level that one of them starts anew begins as it
 * does in the whole list.
 */
const startsOf = cached(({ state, blocks }: Excerpt): ReadonlyMap<string, number[]> => {
  const read = listReaderOf(state);
  const all = paragraphsOf(element("w:body", undefined, blocks));
  const copied = new Set(all.map(({ key }) => key));
  const countsOf = levelCounter();
  const starts = new Map<string, number[]>();
  /** For each list, the outermost level that was copied so far. */
  const outermost = new Map<string, number>();
  for (const paragraph of shownParagraphsIn(blocksOf(bodyOf(state)))) {
    const item = read(paragraph);
    const counts = item ? countsOf(item) : [];
    if (!item || !copied.has(paragraph.key)) continue;
    const { numId, level } = item;
    const outer = outermost.get(numId) ?? level;
    const own = starts.get(numId) ?? counts.slice(0, level + 1);
    starts.set(numId, level > outer ? own.slice(0, outer + 1) : own);
    outermost.set(numId, Math.min(outer, level));
  }
  return starts;
});

/** The levels of a list, with their starts if these are given. */
function levelsOf({ list }: ListItem, starts?: readonly number[]): XmlElement[] {
  return list.levels.flatMap(({ element: level, start }, index) => {
    if (!level) return [];
    const first = starts ? valued("w:start", starts[index] ?? start) : [];
    const parts = LEVEL_PARTS.flatMap((name) => {
      const part = child(level, `w:${name}`);
      return part ? plainProperty(part) : [];
    });
    const looks = [...plainProperties(level, "w:pPr"), ...plainProperties(level, "w:rPr")];
    return element("w:lvl", { "w:ilvl": String(index) }, [first, parts, looks].flat());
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

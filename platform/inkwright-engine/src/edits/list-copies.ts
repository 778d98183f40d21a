import { blocksOf } from "../model/blocks.ts";
import { type ListItem, type ListReader, listReaderOf } from "../model/numbering.ts";
import { propertyValue, valued } from "../model/properties.ts";
import { mustLocate } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { markupOf } from "../xml/serialize.ts";
import { child, element, type XmlElement } from "../xml/tree.ts";
import { isStoryContainer } from "./joins.ts";
import { addListOf } from "./lists.ts";
import { plainProperties, plainProperty } from "./plain-properties.ts";

/** What a level of a list consists of besides its looks, in the order of the schema. */
const LEVEL_PARTS = ["start", "numFmt", "lvlRestart", "isLgl", "suff", "lvlText", "lvlJc"];

/**
 * Returns a function that gives the copy of a paragraph its numbering, if it has its own, and the state with the
 * list that this names. Items that are put among those of a list which is defined alike continue it, as the
 * clauses of a contract do. Other lists come along.
 */
export function listCopier(
  source: PackageState,
  document: PackageState,
  place: XmlElement | undefined,
): (
  paragraph: XmlElement,
  state: PackageState,
) => { state: PackageState; numbering?: XmlElement | undefined } {
  const read = listReaderOf(source);
  const around = place && listAround(document, place);
  const numIds = new Map<string, string>();

  function listFor(item: ListItem, state: PackageState): PackageState {
    if (numIds.has(item.numId)) return state;
    const levels = levelsOf(item);
    const isAlike = around && markupOf(listOf(levels)) === markupOf(listOf(levelsOf(around)));
    const list = isAlike ? { state, numId: around.numId } : addListOf(state, levels);
    numIds.set(item.numId, list.numId);
    return list.state;
  }

  return (paragraph, state) => {
    const own = child(child(paragraph, "w:pPr"), "w:numPr");
    if (!own) return { state };
    const item = read(paragraph);
    if (!item) {
      const isTakenOut = propertyValue(own, "w:numId") === "0";
      return { state, numbering: isTakenOut ? numberingOf(0, "0") : undefined };
    }
    const changed = listFor(item, state);
    return { state: changed, numbering: numberingOf(item.level, numIds.get(item.numId)!) };
  };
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

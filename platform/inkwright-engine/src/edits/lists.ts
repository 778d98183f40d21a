import { LIST_LEVELS, type ListKind, listReaderOf } from "../model/numbering.ts";
import { relatedXml, updateSidePart } from "../model/parts.ts";
import { valued, withProperty } from "../model/properties.ts";
import { headingLevelOf, styleSheetOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import {
  child,
  childrenNamed,
  element,
  elementsOf,
  withChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";
import { type PropertiesChange, withMissing } from "./formatting.ts";

const BULLETS = ["•", "◦", "▪"];
/** The number formats that the levels of a new numbered list cycle through. */
export const NUMBER_FORMATS = ["decimal", "lowerLetter", "lowerRoman"];
/** In twips. */
const INDENT_PER_LEVEL = 720;

/**
 * The properties that a new item copies from an existing item of the list, unless it has its own.
 */
const ITEM_PROPERTIES = ["w:bidi", "w:spacing", "w:contextualSpacing", "w:jc"];

/** Defines a new list, whose top level counts from `start`. */
export function addList(
  state: PackageState,
  kind: ListKind,
  start = 1,
): { state: PackageState; numId: string } {
  if (kind !== "bullet" && kind !== "numbered") {
    throw new Error(`A list is "bullet" or "numbered", not ${JSON.stringify(kind)}.`);
  }
  const levels = Array.from({ length: LIST_LEVELS }, (_, level) =>
    levelDefinition(kind, level, level === 0 ? start : 1),
  );
  const numId = nextListIds(state)();
  return { state: addLists(state, new Map([[numId, levels]])), numId };
}

/** Returns a function that gives ids which no list of the document has, each once. */
export function nextListIds(state: PackageState): () => string {
  let id = highestIdIn(relatedXml(state, "numbering"), "w:num", "w:numId");
  return () => String(++id);
}

/** Defines new lists. `lists` has their `w:lvl` elements by the new list's id. */
export function addLists(
  state: PackageState,
  lists: ReadonlyMap<string, readonly XmlElement[]>,
): PackageState {
  if (lists.size === 0) return state;
  return updateSidePart(state, "numbering", (root) => {
    let abstractId = highestIdIn(root, "w:abstractNum", "w:abstractNumId");
    const added = [...lists].map(([numId, levels]) => {
      const id = String(++abstractId);
      return {
        abstract: element("w:abstractNum", { "w:abstractNumId": id }, [
          valued("w:multiLevelType", "hybridMultilevel"),
          ...levels,
        ]),
        instance: element("w:num", { "w:numId": numId }, [valued("w:abstractNumId", id)]),
      };
    });
    const named = (...names: string[]) =>
      elementsOf(root).filter(({ name }) => names.includes(name));
    const rest = elementsOf(without(root, "w:numPicBullet", "w:abstractNum", "w:num"));
    return withChildren(root, [
      ...named("w:numPicBullet", "w:abstractNum"),
      ...added.map(({ abstract }) => abstract),
      ...named("w:num"),
      ...added.map(({ instance }) => instance),
      ...rest,
    ]);
  });
}

function highestIdIn(root: XmlElement | undefined, name: string, attribute: string): number {
  const ids = childrenNamed(root, name).map((each) => Number(each.attributes[attribute]) || 0);
  return ids.reduce((most, id) => Math.max(most, id), 0);
}

/** The state with another list like that of an item, and the change that makes the item its first one. */
export function restartList(
  state: PackageState,
  paragraph: XmlElement,
): { state: PackageState; change: PropertiesChange } {
  const item = listReaderOf(state)(paragraph);
  if (!item) throw new Error("That paragraph is in no list.");
  const levels = item.list.levels.flatMap(({ element: level, start }) =>
    level ? withProperty(without(level, "w:pStyle"), "w:start", valued("w:start", start)) : [],
  );
  // With the definition of another list it would share its numbers, and move on those below.
  const numId = nextListIds(state)();
  const changed = addLists(state, new Map([[numId, levels]]));
  const numbering = numberingOf(item.level, numId);
  return { state: changed, change: (old) => withProperty(old, "w:numPr", numbering) };
}

/** The property that makes a paragraph an item of a list. */
export function numberingOf(level: number, numId: string): XmlElement {
  return element("w:numPr", undefined, [valued("w:ilvl", level), valued("w:numId", numId)]);
}

/** The change that makes a paragraph an item of a list, with the indents of that level. */
export function listItemChange(numId: string, level: number): PropertiesChange {
  if (!Number.isInteger(level) || level < 0 || level >= LIST_LEVELS) {
    throw new Error(`A list level is 0 to ${LIST_LEVELS - 1}, not ${level}.`);
  }
  const numbering = numberingOf(level, numId);
  return (properties) => withProperty(without(properties, "w:ind"), "w:numPr", numbering);
}

/** The change that makes a paragraph an item of the list that `model` is in, and makes it look alike. */
export function joinListChange(
  state: PackageState,
  model: XmlElement,
  level: number | undefined,
): PropertiesChange {
  const item = listReaderOf(state)(model);
  if (!item) throw new Error("That paragraph is in no list.");
  const join = listItemChange(item.numId, level ?? item.level);
  const ofModel = (name: string) => child(child(model, "w:pPr"), name);
  // A subclause must not get the style of its heading.
  const styleAt = (at: number) => child(item.list.levels[at]?.element, "w:pStyle");
  const isHeading = styleAt(item.level) || headingLevelOf(styleSheetOf(state), model) !== null;
  const placing =
    level === undefined || level === item.level
      ? [ofModel("w:pStyle"), ofModel("w:ind")]
      : [styleAt(level) ?? (isHeading ? undefined : ofModel("w:pStyle"))];
  const copied = [...placing, ...ITEM_PROPERTIES.map(ofModel)].flatMap((each) => each ?? []);
  return (properties) => withMissing(join(properties), copied);
}

/**
 * The change that takes a paragraph out of its list. A list that comes from its style is
 * overridden.
 */
export function leaveListChange(state: PackageState): PropertiesChange {
  return (properties) => {
    const plain = without(properties, "w:numPr", "w:ind");
    if (!listReaderOf(state)(element("w:p", undefined, [plain]))) return plain;
    return withProperty(plain, "w:numPr", element("w:numPr", undefined, [valued("w:numId", 0)]));
  };
}

function levelDefinition(kind: ListKind, level: number, start: number): XmlElement {
  const indent = { "w:left": String(INDENT_PER_LEVEL * (level + 1)), "w:hanging": "360" };
  return element("w:lvl", { "w:ilvl": String(level) }, [
    valued("w:start", start),
    valued(
      "w:numFmt",
      kind === "bullet" ? "bullet" : NUMBER_FORMATS[level % NUMBER_FORMATS.length]!,
    ),
    valued("w:lvlText", kind === "bullet" ? BULLETS[level % BULLETS.length]! : `%${level + 1}.`),
    valued("w:lvlJc", "left"),
    element("w:pPr", undefined, [element("w:ind", indent)]),
  ]);
}

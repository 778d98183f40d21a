import type { PackageState } from "../package/package.ts";
import { cached, child, childrenNamed, element, type XmlElement } from "../xml/tree.ts";
import { formatNumber, isKnownFormat } from "./number-formats.ts";
import { relatedXml } from "./parts.ts";
import { markPropertiesOf, propertyValue, switchOf } from "./properties.ts";
import { paragraphLayersOf, type StyleSheet, styleIdOf, styleSheetOf } from "./styles.ts";

/** The two kinds of list. */
export type ListKind = "bullet" | "numbered";

/** A list has at most this many levels. */
export const LIST_LEVELS = 9;

/** One level of a list, with the list's overrides applied. */
interface Level {
  /** The `w:lvl` element. */
  readonly element: XmlElement | undefined;
  readonly format: string;
  readonly start: number;
  /**
   * Whether the list restarts this level instead of continuing from lists that share its counters.
   */
  readonly restarts: boolean;
  /** The lowest level, counted from 1, whose items start this one anew; 0 for none. */
  readonly restartedBy: number;
}

interface List {
  /** Lists with the same abstract definition share their counters. */
  readonly counters: string;
  readonly levels: readonly Level[];
}

/** A paragraph's place in a list. */
export interface ListItem {
  readonly numId: string;
  /** From 0. */
  readonly level: number;
  readonly kind: ListKind;
  /** The `w:lvl` element, which has the indents and the look of the label. */
  readonly definition: XmlElement;
  /** The language of its label, such as "fr-FR". */
  readonly language: string | undefined;
  readonly list: List;
}

/** Returns a paragraph's place in a list, or `null`. */
export type ListReader = (paragraph: XmlElement) => ListItem | null;

const NO_NUMBERING = element("w:numbering");

/**
 * The lists of a document. Cached, because each paragraph asks for it. States with the same styles and numbering share
 * one reader.
 */
export const listReaderOf = cached(
  (state: PackageState): ListReader =>
    readersOf(styleSheetOf(state))(relatedXml(state, "numbering") ?? NO_NUMBERING),
);

/**
 * Returns a function that counts the items given to it in reading order, and returns each one's label. For
 * an item on trial it returns the label that it would have, and doesn't count it.
 */
export function labelCounter(): (item: ListItem, isTrial?: boolean) => string {
  const countsOf = levelCounter();
  return (item, isTrial) => {
    const { list, definition, language } = item;
    const counts = countsOf(item, isTrial);
    return (propertyValue(definition, "w:lvlText") ?? "").replace(NUMBER, (_, digit) => {
      const { start } = list.levels[digit - 1]!;
      return formatNumber(counts[digit - 1] ?? start, formatIn(item, digit), language);
    });
  };
}

/** As `labelCounter`, but returns the item's number on each level, which the next item changes. */
export function levelCounter(): (item: ListItem, isTrial?: boolean) => readonly number[] {
  const counters = new Map<string, number[]>();
  const started = new Set<string>();
  return ({ numId, level, list }, isTrial = false) => {
    const known = counters.get(list.counters) ?? [];
    const counts = isTrial ? known.slice() : known;
    if (!isTrial) counters.set(list.counters, counts);
    const { start, restarts } = list.levels[level]!;
    const isFirst = restarts && !started.has(`${numId} ${level}`);
    if (isFirst) {
      if (!isTrial) started.add(`${numId} ${level}`);
      counts[level] = start - 1;
    }
    countItem(
      counts,
      level,
      (each) => list.levels[each]!.start,
      (each) => list.levels[each]!.restartedBy > level,
    );
    return counts;
  };
}

/** Matches the places of numbers in the text of a label, such as "%1". */
const NUMBER = /%([1-9])/g;

/** The format in which an item's label has the number of this level, counted from 1. */
function formatIn({ definition, list }: ListItem, level: string): string {
  const { format } = list.levels[Number(level) - 1]!;
  const isLegal = switchOf(child(definition, "w:isLgl"));
  return isLegal && format !== "decimalZero" ? "decimal" : format;
}

/** Whether an item's label reads as a word processor writes it. */
export function hasKnownLabel(item: ListItem): boolean {
  const levels = (propertyValue(item.definition, "w:lvlText") ?? "").matchAll(NUMBER);
  return levels.every(([, level]) => isKnownFormat(formatIn(item, level!), item.language));
}

/**
 * Counts the next item of a list. `counts` holds the number of the last item on each level. Those levels
 * below the item's own that `restarts` names start anew.
 */
export function countItem(
  counts: number[],
  level: number,
  startOf: (level: number) => number,
  restarts: (level: number) => boolean = () => true,
): void {
  for (let outer = 0; outer < level; outer++) counts[outer] ??= startOf(outer);
  counts[level] = (counts[level] ?? startOf(level) - 1) + 1;
  for (let inner = level + 1; inner < counts.length; inner++)
    if (restarts(inner)) delete counts[inner];
}

const readersOf = cached((styles: StyleSheet) =>
  cached((root: XmlElement): ListReader => {
    const lists = readLists(root, styles);
    return cached((paragraph: XmlElement) => readItem(paragraph, lists, styles));
  }),
);

function readItem(
  paragraph: XmlElement,
  lists: Map<string, List>,
  styles: StyleSheet,
): ListItem | null {
  if (lists.size === 0) return null;
  const layers = paragraphLayersOf(styles, paragraph).map((layer) => child(layer, "w:numPr"));
  const strongest = (name: string) =>
    layers.map((layer) => propertyValue(layer, name)).find(Boolean);
  const numId = strongest("w:numId") ?? "0";
  const list = numId === "0" ? undefined : lists.get(numId);
  if (!list) return null;
  const styleId = styleIdOf(paragraph);
  const ofStyle = list.levels.findIndex(
    (each) => styleId && propertyValue(each.element, "w:pStyle") === styleId,
  );
  const level = Number(strongest("w:ilvl") ?? Math.max(0, ofStyle));
  const { element: definition, format } = list.levels[level] ?? {};
  if (!definition) return null;
  const kind = format === "bullet" ? "bullet" : "numbered";
  const language = languageOf(paragraph, definition, styles);
  return { numId, level, kind, definition, language, list };
}

function languageOf(paragraph: XmlElement, level: XmlElement, styles: StyleSheet) {
  const owners = styles.chain("paragraph", styleIdOf(paragraph)).map(({ element }) => element);
  const layers = [
    child(level, "w:rPr"),
    markPropertiesOf(paragraph),
    ...owners.reverse().map((owner) => child(owner, "w:rPr")),
    child(child(styles.defaults, "w:rPrDefault"), "w:rPr"),
  ];
  return layers.map((layer) => propertyValue(layer, "w:lang")).find(Boolean);
}

function readLists(root: XmlElement, styles: StyleSheet): Map<string, List> {
  const byId = (name: string, id: string) =>
    new Map(childrenNamed(root, name).map((each) => [each.attributes[id] ?? "", each]));
  const abstracts = byId("w:abstractNum", "w:abstractNumId");
  const instances = byId("w:num", "w:numId");
  const abstractOf = (instance: XmlElement | undefined) =>
    abstracts.get(propertyValue(instance, "w:abstractNumId") ?? "");

  const lists = new Map<string, List>();
  for (const [numId, instance] of instances) {
    const own = abstractOf(instance);
    const link = propertyValue(own, "w:numStyleLink");
    const linkedStyle = link ? styles.find("numbering", link)?.element : undefined;
    const linkedId = propertyValue(child(child(linkedStyle, "w:pPr"), "w:numPr"), "w:numId");
    const abstract = abstractOf(instances.get(linkedId ?? "")) ?? own;
    const levels = Array.from({ length: LIST_LEVELS }, (_, level) =>
      readLevel(abstract, instance, level),
    );
    if (levels.every(isInvisible)) continue;
    lists.set(numId, { counters: abstract?.attributes["w:abstractNumId"] ?? "", levels });
  }
  return lists;
}

/**
 * Whether a level gives its paragraphs neither a label nor an indent. Some programs put all headings
 * into a list of such levels, which is none to a reader.
 */
function isInvisible({ element: definition, format }: Level): boolean {
  const indents = child(child(definition, "w:pPr"), "w:ind")?.attributes ?? {};
  return (
    format === "none" &&
    !propertyValue(definition, "w:lvlText") &&
    propertyValue(definition, "w:suff") === "nothing" &&
    Object.values(indents).every((indent) => Number(indent) === 0)
  );
}

function readLevel(abstract: XmlElement | undefined, instance: XmlElement, level: number): Level {
  const isLevel = ({ attributes }: XmlElement) => Number(attributes["w:ilvl"]) === level;
  const override = childrenNamed(instance, "w:lvlOverride").find(isLevel);
  const definition = child(override, "w:lvl") ?? childrenNamed(abstract, "w:lvl").find(isLevel);
  const restart = propertyValue(override, "w:startOverride");
  const restartedBy = propertyValue(definition, "w:lvlRestart");
  return {
    element: definition,
    format: formatOf(definition),
    start: Number(restart ?? propertyValue(definition, "w:start")) || 0,
    restarts: restart !== undefined,
    restartedBy: restartedBy === undefined ? level : Number(restartedBy),
  };
}

/** A format by example, such as "001, 002, ...", has a simple one beside it for older programs. */
function formatOf(definition: XmlElement | undefined): string {
  const chosen = child(child(definition, "mc:AlternateContent"), "mc:Choice");
  const format = child(definition, "w:numFmt") ?? child(chosen, "w:numFmt");
  return format?.attributes["w:format"] ?? format?.attributes["w:val"] ?? "decimal";
}

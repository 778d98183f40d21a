// The numbers that fields state for numbered paragraphs. They have the signs of the labels, as in "III.A.", because word
// processors write them so.
import type { PackageState } from "../package/package.ts";
import type { XmlElement } from "../xml/tree.ts";
import { blocksOf, shownParagraphsIn } from "./blocks.ts";
import { hasKnownLabel, type ListItem, labelCounter, listReaderOf } from "./numbering.ts";
import { bodyOf } from "./parts.ts";
import { propertyValue } from "./properties.ts";

/** A numbered paragraph, or one that a list skips. */
interface Numbered {
  /** Its place among the paragraphs of the body. */
  readonly index: number;
  readonly label: string;
  /** Whether its label and those around it read as a word processor writes them. */
  readonly isKnown: boolean;
  /** The outermost of its levels that its label names. */
  readonly outermost: number;
  /** From the outermost to itself. */
  readonly path: readonly Numbered[];
}

/** "own" is the number alone, "full" has those of all outer items, "relative" those that the place isn't in. */
export type NumberScope = "own" | "full" | "relative";

/**
 * Returns a function that gives the number of a paragraph as a reference in another one states it; nothing for
 * one without a number, or with one that can't be told. `from` are the paragraphs with references.
 */
export function referenceNumbers(
  state: PackageState,
  from: ReadonlySet<XmlElement>,
): (target: XmlElement, scope: NumberScope, place: XmlElement) => string | undefined {
  const itemOf = listReaderOf(state);
  const nextLabel = labelCounter();
  const lists = new Map<string, Numbered[]>();
  const numbered = new Map<XmlElement, { entry: Numbered; list: Numbered[] }>();
  const places = new Map<XmlElement, number>();
  shownParagraphsIn(blocksOf(bodyOf(state))).forEach((paragraph, index) => {
    if (from.has(paragraph)) places.set(paragraph, index);
    const item = itemOf(paragraph);
    if (!item) return;
    const list = lists.get(item.list.counters) ?? [];
    const entry = entryOf(item, nextLabel(item), index, list.at(-1)?.path ?? []);
    lists.set(item.list.counters, list);
    list.push(entry);
    numbered.set(paragraph, { entry, list });
  });

  /** The item in which a place lies, or behind which it comes. */
  function itemBefore(place: XmlElement, list: readonly Numbered[]): Numbered | undefined {
    const at = places.get(place);
    if (at === undefined) return undefined;
    let [low, high] = [0, list.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (list[middle]!.index <= at) low = middle + 1;
      else high = middle;
    }
    return list[low - 1];
  }

  return (target: XmlElement, scope: NumberScope, place: XmlElement): string | undefined => {
    const found = numbered.get(target);
    if (!found?.entry.label || !found.entry.isKnown) return undefined;
    const { path } = found.entry;
    if (scope === "own") return numberOf(found.entry, path.length);
    const around = scope === "relative" ? itemBefore(place, found.list)?.path : undefined;
    const own = path.findIndex((each, level) => each !== around?.[level]);
    return numberOf(found.entry, own < 0 ? path.length : own);
  };
}

function entryOf(
  item: ListItem,
  label: string,
  index: number,
  before: readonly Numbered[],
): Numbered {
  const { level, kind, definition } = item;
  const skipped = (outermost: number): Numbered => ({
    index,
    label: "",
    isKnown: true,
    outermost,
    path: [],
  });
  const outer = Array.from({ length: level }, (_, at) => before[at] ?? skipped(at));
  const named = propertyValue(definition, "w:lvlText")?.match(/(?<=%)[1-9]/g) ?? [];
  const path = [...outer];
  const entry: Numbered = {
    index,
    label: kind === "numbered" ? label.trim() : "",
    isKnown: hasKnownLabel(item) && outer.every(({ isKnown }) => isKnown),
    outermost: Math.min(level, ...named.map((digit) => Number(digit) - 1)),
    path,
  };
  path.push(entry);
  return entry;
}

/** The number with those of the outer items from this level on that it doesn't name itself. */
function numberOf(entry: Numbered, from: number): string {
  let number = "";
  let next: Numbered | undefined = entry;
  while (next) {
    // A full stop separates two numbers, unless the second stands in brackets.
    const label: string = /^[\p{L}\p{N}]/u.test(number)
      ? next.label
      : next.label.replace(/\.$/, "");
    number = label + number;
    const outer: number = next.outermost - 1;
    next = outer >= from ? entry.path[outer] : undefined;
  }
  return number;
}

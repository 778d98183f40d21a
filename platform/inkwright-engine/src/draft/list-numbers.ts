// The names by which people call numbered paragraphs, such as "III(A)". Fields state other numbers; see
// `reference-numbers.ts`.
import { blocksOf, shownParagraphsIn } from "../model/blocks.ts";
import { type ListItem, labelCounter, listReaderOf } from "../model/numbering.ts";
import { bodyOf } from "../model/parts.ts";
import type { PackageState } from "../package/package.ts";
import { cached } from "../xml/tree.ts";

/** Matches a label that is unique only within its parent item: "(a)", "bb", "iv." or "2)". */
const RELATIVE_LABEL = /^\(?((\p{L})\2*|[ivxlc]+|\d+(?=\)))\)?$/iu;

/** Matches a number such as "1)", whose bracket would look odd before another one. */
const OPEN_NUMBER = /^([^()]+)\)$/;

/**
 * Returns a function that counts the items given to it in reading order, and returns the number by which each
 * is referred to, such as "4.2(a)", and the label that it shows, if that is another one; nothing for a bullet. An item
 * on trial isn't counted.
 */
export function itemCounter(): (item: ListItem, isTrial?: boolean) => string[] {
  const nextLabel = labelCounter();
  /** For each list, the latest number of each level. */
  const latest = new Map<string, string[]>();
  return (item, isTrial = false) => {
    const label = nextLabel(item, isTrial).trim().replace(/\.$/, "");
    const outer = latest.get(item.list.counters)?.slice(0, item.level) ?? [];
    if (!isTrial) latest.set(item.list.counters, outer);
    if (item.kind !== "numbered" || !label) return [];
    const above = outer.findLast(Boolean);
    const [, relative] = RELATIVE_LABEL.exec(label) ?? [];
    const number = above && relative ? `${above.replace(OPEN_NUMBER, "$1")}(${relative})` : label;
    outer[item.level] = number;
    return number === label ? [number] : [number, label];
  };
}

/** The numbers of the body's numbered paragraphs, by key. */
export const listNumbersOf = cached((state: PackageState): ReadonlyMap<number, string> => {
  const itemOf = listReaderOf(state);
  const count = itemCounter();
  const numbers = new Map<number, string>();
  for (const paragraph of shownParagraphsIn(blocksOf(bodyOf(state)))) {
    const item = itemOf(paragraph);
    const [number] = item ? count(item) : [];
    if (number) numbers.set(paragraph.key, number);
  }
  return numbers;
});

import { continuesMerge } from "../edits/merges.ts";
import { blocksOf, cellsOf, rowsOf } from "../model/blocks.ts";
import { labelCounter, listReaderOf } from "../model/numbering.ts";
import { bodyOf } from "../model/parts.ts";
import type { PackageState } from "../package/package.ts";
import { cached, type XmlElement } from "../xml/tree.ts";

/** Matches a label that is unique only within its parent item: "(a)", "bb", "iv." or "2)". */
const RELATIVE_LABEL = /^\(?((\p{L})\2*|[ivxlc]+|\d+(?=\)))\)?$/iu;

/** Matches a number such as "1)", whose bracket would look odd before another one. */
const OPEN_NUMBER = /^([^()]+)\)$/;

/** The number by which each numbered paragraph of the body is referred to, such as "4.2(a)", by key. */
export const listNumbersOf = cached((state: PackageState): ReadonlyMap<number, string> => {
  const itemOf = listReaderOf(state);
  const nextLabel = labelCounter();
  const numbers = new Map<number, string>();
  /** For each list, the latest number of each level. */
  const latest = new Map<string, string[]>();
  for (const paragraph of shownParagraphsOf(bodyOf(state))) {
    const item = itemOf(paragraph);
    if (!item) continue;
    const label = nextLabel(item).trim().replace(/\.$/, "");
    const outer = latest.get(item.list.counters)?.slice(0, item.level) ?? [];
    const above = outer.findLast(Boolean);
    const [, relative] = RELATIVE_LABEL.exec(label) ?? [];
    const number = above && relative ? `${above.replace(OPEN_NUMBER, "$1")}(${relative})` : label;
    if (item.kind === "numbered" && label) {
      outer[item.level] = number;
      numbers.set(paragraph.key, number);
    }
    latest.set(item.list.counters, outer);
  }
  return numbers;
});

/** A cell that continues a vertical merge is not shown, so its paragraphs are not counted. */
function shownParagraphsOf(container: XmlElement): XmlElement[] {
  return blocksOf(container).flatMap((block) =>
    block.name === "w:p"
      ? block
      : rowsOf(block)
          .flatMap((row) => cellsOf(row))
          .filter((cell) => !continuesMerge(cell))
          .flatMap(shownParagraphsOf),
  );
}

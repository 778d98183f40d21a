import { NUMBER_FORMATS } from "../edits/lists.ts";
import { formatNumber } from "../model/number-formats.ts";
import {
  flattened,
  mapParagraphs,
  type OutlineBlock,
  type OutlineItem,
  type OutlineParagraph,
  startOf,
} from "./outline.ts";

/**
 * Exports and imports count a list as 1., a., i. by level. A list that is numbered otherwise, as with
 * "4.2" or "Article IV", gets its numbers as text, so that references to its clauses stay true.
 */
export function withNumbersKept(outline: readonly OutlineBlock[]): OutlineBlock[] {
  const items = flattened(outline).flatMap(({ item }) => (item?.kind === "numbered" ? item : []));
  const lists = Map.groupBy(items, ({ id }) => id);
  const asText = new Set(lists.keys().filter((id) => !isCountedPlainly(lists.get(id)!)));

  return mapParagraphs(outline, (paragraph) =>
    paragraph.item && asText.has(paragraph.item.id) ? withNumberInText(paragraph) : paragraph,
  );
}

/** A paragraph with the number of its list, if it has one, as the beginning of its text. */
export function withNumberInText(paragraph: OutlineParagraph): OutlineParagraph {
  const { item, ...others } = paragraph;
  if (item?.kind !== "numbered") return paragraph;
  const number = item.label ? [{ text: `${item.label} ` }] : [];
  return { ...others, spans: [...number, ...others.spans] };
}

function isCountedPlainly(items: readonly OutlineItem[]): boolean {
  const counts = [startOf(items[0]!) - 1];
  return items.every(({ level, label }) => {
    for (let outer = 0; outer < level; outer++) counts[outer] ||= 1;
    counts[level] = (counts[level] ?? 0) + 1;
    counts.length = level + 1;
    const format = NUMBER_FORMATS[level % NUMBER_FORMATS.length]!;
    return label === `${formatNumber(counts[level], format)}.`;
  });
}

import { opensWithFigure } from "@kyr/node-kit/prose.ts";
import type { List, Root, RootContent } from "mdast";

/** In characters; more than the opening that tells a date. */
const LINE_START = 100;

/**
 * A remark plugin that shows the items of a list with the numbers they were written with. Markdown counts
 * on from the first, which makes "31. Dezember" below "24. Dezember" the 25th. Items that all have the same
 * number are still counted, unless it is a day.
 */
export function remarkWrittenNumbers() {
  return (tree: Root, source: { toString(): string }) => {
    const markdown = String(source);
    const walk = (node: Root | RootContent) => {
      if (node.type === "list" && node.ordered) keepNumbers(node, markdown);
      if ("children" in node) node.children.forEach(walk);
    };
    walk(tree);
  };
}

function keepNumbers({ children: items }: List, markdown: string): void {
  const lines = items.map(({ position }) => {
    const start = position?.start.offset ?? 0;
    return markdown.slice(start, start + LINE_START);
  });
  const numbers = lines.map((line) => Number.parseInt(line, 10));
  const areAlike = numbers.every((number) => number === numbers[0]);
  for (const [index, item] of items.entries()) {
    if (areAlike && !opensWithFigure(lines[index]!)) continue;
    item.data = { ...item.data, hProperties: { value: String(numbers[index]) } };
  }
}

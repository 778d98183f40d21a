import { opensWithFigure } from "@kyr/node-kit/prose.ts";
import type { List, Nodes, PhrasingContent, Root } from "mdast";

/** In characters; more than the opening that tells a date. */
const LINE_START = 100;

/** The signs of "12*950" and "5~10", which Markdown takes for emphasis if there are two of them. */
const SIGN_IN_FIGURES = /^\d([*~]+)\d/;

/** A remark plugin that leaves figures as they were written where Markdown would change them. */
export function remarkWrittenFigures() {
  return (tree: Root, source: { toString(): string }) => {
    const markdown = String(source);
    const walk = (node: Nodes) => {
      if (node.type === "list" && node.ordered) keepNumbers(node, markdown);
      if (!("children" in node)) return;
      node.children.forEach(walk);
      const children = node.children.flatMap((child) => withSigns(child, markdown));
      Object.assign(node, { children });
    };
    walk(tree);
  };
}

function withSigns(node: Nodes, markdown: string): Nodes | PhrasingContent[] {
  if (node.type !== "emphasis" && node.type !== "strong" && node.type !== "delete") return node;
  const start = node.position?.start.offset ?? 0;
  const [, value] = SIGN_IN_FIGURES.exec(markdown.slice(Math.max(0, start - 1), start + 4)) ?? [];
  if (!value) return node;
  const sign = { type: "text", value } as const;
  return [sign, ...node.children, sign];
}

/**
 * Gives a list's items the numbers that they were written with. Markdown counts on from the first, which
 * makes "31. Dezember" below "24. Dezember" the 25th. Items that all have the same number are still
 * counted, unless it is a day.
 */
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

import { BEFORE_TYPED_ASTERISK, opensWithFigure } from "@kyr/node-kit/prose.ts";
import type { List, ListItem, Nodes, Root } from "mdast";

/** In characters; more than the opening that tells a date. */
const LINE_START = 100;

/** The signs of "12*950", "5~10" and "Mieter*innen", which Markdown takes for emphasis if there are two. */
const TYPED_SIGN = new RegExp(`^(?:\\d(?=[*~]+\\d)|${BEFORE_TYPED_ASTERISK})([*~]+)`, "u");

/** A remark plugin that leaves figures as they were written where Markdown would change them. */
export function remarkWrittenFigures() {
  return (tree: Root, source: { toString(): string }) => {
    const markdown = String(source);
    const walk = (node: Nodes) => {
      if (!("children" in node)) return;
      node.children.forEach(walk);
      const children = node.children.flatMap((child) =>
        child.type === "list" && child.ordered
          ? withNumbers(child, markdown)
          : withSigns(child, markdown),
      );
      Object.assign(node, { children });
    };
    walk(tree);
  };
}

function withSigns(node: Nodes, markdown: string): Nodes | Nodes[] {
  if (node.type !== "emphasis" && node.type !== "strong" && node.type !== "delete") return node;
  const start = node.position?.start.offset ?? 0;
  const [, value] =
    TYPED_SIGN.exec(markdown.slice(Math.max(0, start - 1), start + LINE_START)) ?? [];
  if (!value) return node;
  const sign = { type: "text", value } as const;
  return [sign, ...node.children, sign];
}

/**
 * A list with the numbers that it was written with, unless all are the same. Markdown counts on from the
 * first, so that clause 7 below clause 4 would be the 5th. What only looks like a list, as "31. Dezember"
 * below "24. Dezember", becomes text, which can also be copied with its days.
 */
function withNumbers(list: List, markdown: string): Nodes | Nodes[] {
  const lines = list.children.map(({ position }) => {
    const start = position?.start.offset ?? 0;
    return markdown.slice(start, start + LINE_START);
  });
  const numbers = lines.map((line) => String(Number.parseInt(line, 10)));
  if (lines.every(opensWithFigure)) {
    return list.children.flatMap((item, index) => asText(item, `${numbers[index]}. `));
  }
  if (numbers.some((number) => number !== numbers[0])) {
    for (const [index, item] of list.children.entries()) {
      item.data = { ...item.data, hProperties: { value: numbers[index]! } };
    }
  }
  return list;
}

function asText({ children: [first, ...others] }: ListItem, value: string): Nodes[] {
  const start = { type: "text", value } as const;
  if (first?.type !== "paragraph") return [start, ...(first ? [first] : []), ...others];
  return [{ ...first, children: [start, ...first.children] }, ...others];
}

import { BEFORE_TYPED_ASTERISK, opensWithFigure, SIGNED_FIGURE } from "@kyr/node-kit/prose.ts";
import type { Definition, List, Nodes, Root } from "mdast";

/** In characters; more than the opening that tells a date. */
const LINE_START = 100;

/** The signs of "12*950", "5~10" and "Mieter*innen", which Markdown takes for emphasis if there are two. */
const TYPED_SIGN = new RegExp(`^(?:\\d(?=[*~]+\\d)|${BEFORE_TYPED_ASTERISK})([*~]+)`, "u");

/** The lines of a sum, such as "+ 19 % VAT" and "- 50 euros", which Markdown takes for lists. */
const ADDEND = new RegExp(String.raw`^\+${SIGNED_FIGURE}`, "u");
const SIGNED = new RegExp(`^[+-]${SIGNED_FIGURE}`, "u");

/** The sign of ">65 years" or ">= 5 mg", which Markdown takes for a quotation. Those have a space. */
const GREATER = /^>(?:=|\p{Sc}?\d)/u;
const GREATER_IN_ITEM = /^>\s*(?:=|\p{Sc}?\d)/u;

/** A web address or a file's name, unlike "Smith/Jones", "15.06.2026", "a@smith.com" and "www.smith.com". */
const ADDRESS = /:\/\/|^(?!.*@|www\.).*\.\p{L}/u;

/** Whether "[1]: lease.pdf" defines a link, and isn't a placeholder with its value, such as "[Tenant]: Smith". */
export function definesLink({ url }: Definition): boolean {
  return ADDRESS.test(url);
}

/** A node with all that is in it, in the order of the text. */
export function* descendants(node: Nodes): Generator<Nodes> {
  yield node;
  if ("children" in node) for (const child of node.children) yield* descendants(child);
}

/**
 * A remark plugin that leaves figures as they were written where Markdown would change them, and definitions
 * where it would hide them although no link or note refers to them.
 */
export function remarkWrittenFigures() {
  return (tree: Root, source: { toString(): string }) => {
    const markdown = String(source);
    const references = new Set<string>();
    for (const node of descendants(tree)) {
      if ("identifier" in node && node.type.endsWith("Reference")) references.add(node.identifier);
    }
    const lineOf = (node: Nodes) => markdown.slice(startOf(node), startOf(node) + LINE_START);
    const withFigures = (node: Nodes, parent: Nodes, isSum: boolean): Nodes | Nodes[] => {
      if (node.type === "definition" || node.type === "footnoteDefinition") {
        const isDefinition = node.type !== "definition" || definesLink(node);
        if (!isDefinition || !references.has(node.identifier)) return asText(node, markdown);
        // A source in a list is shown as well, or its item would be empty.
        const isSource = node.type === "definition" && parent.type === "listItem";
        return isSource ? [node, ...asText(node, markdown)] : node;
      }
      if (node.type === "list") {
        const lines = node.children.map(lineOf);
        const isText = node.ordered
          ? (line: string) => opensWithFigure(line)
          : (line: string) => isSum && SIGNED.test(line);
        if (lines.every(isText)) return node.children.flatMap((item) => asText(item, markdown));
        return node.ordered ? withNumbers(node, lines) : node;
      }
      if (node.type === "blockquote") {
        const greater = parent.type === "listItem" ? GREATER_IN_ITEM : GREATER;
        return greater.test(lineOf(node)) ? asText(node, markdown) : node;
      }
      return withSigns(node, markdown);
    };
    const walk = (node: Nodes) => {
      if (!("children" in node)) return;
      node.children.forEach(walk);
      const isSum = node.children.some(
        (child) => child.type === "list" && ADDEND.test(lineOf(child)),
      );
      const children = node.children.flatMap((child) => withFigures(child, node, isSum));
      Object.assign(node, { children });
    };
    walk(tree);
  };
}

const startOf = (node: Nodes) => node.position?.start.offset ?? 0;

function withSigns(node: Nodes, markdown: string): Nodes | Nodes[] {
  if (node.type !== "emphasis" && node.type !== "strong" && node.type !== "delete") return node;
  const start = startOf(node);
  const [, value] =
    TYPED_SIGN.exec(markdown.slice(Math.max(0, start - 1), start + LINE_START)) ?? [];
  if (!value) return node;
  const sign = { type: "text", value } as const;
  return [sign, ...node.children, sign];
}

/**
 * A list with the numbers that it was written with, unless all are the same. Markdown counts on from the
 * first, so that clause 7 below clause 4 would be the 5th.
 */
function withNumbers(list: List, lines: readonly string[]): List {
  const numbers = lines.map((line) => String(Number.parseInt(line, 10)));
  if (numbers.some((number) => number !== numbers[0])) {
    for (const [index, item] of list.children.entries()) {
      item.data = { ...item.data, hProperties: { value: numbers[index]! } };
    }
  }
  return list;
}

/**
 * What only looks like a list or a quotation, as "31. Dezember" below "24. Dezember", with its marker as
 * text, which can also be copied. That of "24. 12. 2026" looks like a list in a list.
 */
function asText(node: Nodes, markdown: string): Nodes[] {
  if (node.type === "definition") {
    const value = markdown.slice(startOf(node), node.position?.end.offset);
    return [{ type: "paragraph", position: node.position, children: [{ type: "text", value }] }];
  }
  const [first, ...others] = "children" in node ? node.children : [];
  if (!first) return [node];
  const [text, ...further] = first.type === "paragraph" ? [first] : asText(first, markdown);
  if (text?.type !== "paragraph") return [node];
  const value = markdown.slice(startOf(node), startOf(text));
  const children = [{ type: "text", value } as const, ...text.children];
  return [{ ...text, position: node.position, children }, ...further, ...others];
}

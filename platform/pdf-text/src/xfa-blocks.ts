import type { TextBlock } from "./blocks.ts";
import { type Bounds, type Point, rounded } from "./geometry.ts";

/** A node of the HTML in which pdf.js describes a page that is made of XML (XFA). */
export interface XfaNode {
  name: string;
  value?: string;
  attributes?: {
    class?: string[];
    style?: Partial<Record<"left" | "top" | "width" | "height", string>>;
    /** For an input element. */
    type?: string;
    value?: string;
    checked?: boolean;
    /** For a text area. */
    textContent?: string;
    /** For an option of a list. */
    selected?: boolean;
  };
  children?: (XfaNode | null)[];
}

/** The texts and fields of such a page, one block each, in the order of the form. */
export function xfaBlocks(page: XfaNode): TextBlock[] {
  const blocks: TextBlock[] = [];
  place(page, { x: 0, y: 0, width: 0, height: 0 }, blocks);
  return blocks;
}

/** Adds the blocks in a node and returns its area. A node has its parent's size if it names none. */
function place(node: XfaNode, parent: Bounds, blocks: TextBlock[]): Bounds {
  const { style = {} } = node.attributes ?? {};
  const area = {
    x: parent.x + pixels(style.left),
    y: parent.y + pixels(style.top),
    width: pixels(style.width) || parent.width,
    height: pixels(style.height) || parent.height,
  };
  if (hasClass(node, "xfaDraw", "xfaField")) {
    const text = textOf(node).replace(/\s+/g, " ").trim();
    if (text) blocks.push({ text, bounds: rounded(area) });
    return area;
  }
  const [right, down] = directionOf(node);
  let [x, y]: Point = [area.x, area.y];
  for (const child of node.children ?? []) {
    if (!child) continue;
    const placed = place(child, { ...area, x, y }, blocks);
    x += right * placed.width;
    y += down * placed.height;
  }
  return area;
}

/** In which direction a container puts one child after the other, if it doesn't place them freely. */
function directionOf(node: XfaNode): Point {
  if (hasClass(node, "xfaTb", "xfaLrTb", "xfaRlTb", "xfaTable")) return [0, 1];
  return hasClass(node, "xfaLr", "xfaRow") ? [1, 0] : [0, 0];
}

/** What a text or a field with its caption says. Entries stand in brackets, as in other forms. */
function textOf({ name, value = "", attributes = {}, children = [] }: XfaNode): string {
  const { type, checked } = attributes;
  if (type === "checkbox") return checked ? " [x] " : " [ ] ";
  if (type === "radio") return checked ? " (x) " : " ( ) ";
  if (name === "input" || name === "textarea") {
    const entry = (attributes.value ?? attributes.textContent ?? "").trim();
    return type === "password" || !entry ? "" : ` [${entry}] `;
  }
  if (name === "select") {
    const chosen = children.filter((option) => option?.attributes?.selected);
    const entry = chosen.map((option) => option!.value).join(", ");
    return entry.trim() && ` [${entry}] `;
  }
  const isInline = name === "span" || name === "#text";
  return `${isInline ? "" : " "}${value}${children.map((child) => child && textOf(child)).join("")}`;
}

function hasClass({ attributes }: XfaNode, ...names: string[]): boolean {
  return names.some((name) => attributes?.class?.includes(name));
}

function pixels(length: string | undefined): number {
  return Number.parseFloat(length ?? "") || 0;
}

import {
  type Attrs,
  DOMSerializer,
  type Fragment,
  type MarkSpec,
  type Node,
  type NodeSpec,
  Schema,
} from "prosemirror-model";
import { createTab } from "./tabs.ts";

/** The attributes of an element; those without a value are left out. */
export type DomAttributes = Record<string, string | null | undefined>;

/** How an object in the text is drawn: a picture, a box with a label, or a box of blocks. */
export interface ObjectDrawing {
  dom: DomAttributes;
  text?: string;
  blocks?: Fragment;
}

/** A node whose element's attributes the projection has worked out. */
function drawnAs(tag: string, spec: NodeSpec): NodeSpec {
  return {
    ...spec,
    attrs: { dom: {}, ...spec.attrs },
    toDOM({ attrs }) {
      const dom = elementWith(tag, attrs.dom);
      return spec.content ? { dom, contentDOM: dom } : dom;
    },
  };
}

/** A mark that the view recognises again when an input method has changed the text in it. */
function markDrawnAs(tag: string): MarkSpec {
  const drawn = new WeakMap<HTMLElement, Attrs>();
  return {
    attrs: { dom: {} },
    toDOM({ attrs }) {
      const dom = elementWith(tag, attrs.dom);
      drawn.set(dom, attrs);
      return dom;
    },
    parseDOM: [{ tag, getAttrs: (dom) => drawn.get(dom) ?? false }],
  };
}

const atom = { inline: true, group: "inline", atom: true, selectable: false };

/**
 * The view's schema. Nothing is ever converted back from it. Each
 * inline atom stands for one character, so that a paragraph's offsets are the engine's.
 */
export const schema: Schema = new Schema({
  nodes: {
    doc: { content: "sheet*" },
    sheet: {
      content: "(block | note)*",
      // `width` is in pixels.
      attrs: { dom: {}, width: {}, header: {}, footer: {} },
      isolating: true,
      toDOM: drawSheet,
    },
    paragraph: drawnAs("p", {
      group: "block",
      content: "inline*",
      whitespace: "pre",
      attrs: { key: { default: 0 }, dom: { default: {} } },
    }),
    table: {
      group: "block",
      content: "row*",
      // `rows` is set for a part of a long table, and sizes it until it has been on screen.
      attrs: { dom: {}, columns: {}, rows: { default: null } },
      toDOM: ({ attrs }) => [
        "div",
        { class: "table", style: attrs.rows && `--rows:${attrs.rows}` },
        [
          "table",
          attrs.dom,
          ["colgroup", ...attrs.columns.map((style: string) => ["col", { style }])],
          ["tbody", 0],
        ],
      ],
    },
    longTable: {
      group: "block",
      content: "table*",
      toDOM: () => ["div", { class: "long-table" }, 0],
    },
    row: drawnAs("tr", { content: "(cell | gap)*" }),
    cell: drawnAs("td", { content: "block*", isolating: true }),
    gap: drawnAs("td", { selectable: false }),
    note: drawnAs("aside", { content: "block*", isolating: true }),
    text: { group: "inline" },
    tab: { ...atom, toDOM: createTab, leafText: () => "\t" },
    lineBreak: { ...atom, toDOM: () => ["br"], leafText: () => "\n" },
    object: { ...atom, attrs: { drawing: {} }, toDOM: ({ attrs }) => drawObject(attrs.drawing) },
  },
  marks: { look: markDrawnAs("span"), inserted: markDrawnAs("ins"), deleted: markDrawnAs("del") },
});

/** Draws nodes outside an editor. */
export function drawStatic(content: Fragment, into: HTMLElement): HTMLElement {
  DOMSerializer.fromSchema(schema).serializeFragment(content, {}, into);
  return into;
}

const MAX_TEMPLATES = 1000;
const templates = new Map<string, HTMLElement>();

/** Copies an element that was made before with the same attributes, which saves parsing its style. */
export function elementWith(tag: string, attributes: DomAttributes): HTMLElement {
  const set = Object.entries(attributes).filter(
    ([, value]) => value !== undefined && value !== null,
  );
  const key = `${tag} ${set.join()}`;
  let template = templates.get(key);
  if (!template) {
    template = document.createElement(tag);
    for (const [name, value] of set) template.setAttribute(name, value!);
    if (templates.size === MAX_TEMPLATES) templates.clear();
    templates.set(key, template);
  }
  return template.cloneNode() as HTMLElement;
}

/** Draws a sheet with its header and footer, and returns it with the element for its text. */
export function drawSheet({ attrs }: Node): { dom: HTMLElement; contentDOM: HTMLElement } {
  const margin = (tag: string, content: Fragment) =>
    drawStatic(content, elementWith(tag, { contenteditable: "false" }));
  const contentDOM = elementWith("div", { class: "text" });
  const dom = elementWith("section", attrs.dom);
  dom.append(margin("header", attrs.header), contentDOM, margin("footer", attrs.footer));
  return { dom, contentDOM };
}

function drawObject({ dom, text, blocks }: ObjectDrawing): HTMLElement {
  // In the cache, a picture would stay in memory when its document has gone.
  const { src, ...rest } = dom;
  const object = elementWith(src ? "img" : "span", rest);
  if (src) object.setAttribute("src", src);
  if (text) object.textContent = text;
  return blocks ? drawStatic(blocks, object) : object;
}

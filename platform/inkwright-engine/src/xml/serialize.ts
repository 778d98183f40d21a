import type { XmlElement } from "./tree.ts";

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n';

const ENTITIES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "\t": "&#9;",
  "\n": "&#10;",
  "\r": "&#13;",
};

const FORBIDDEN = /[\x00-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu;
const SPECIAL_IN_TEXT = /[\x00-\x08\x0b-\x1f&<>\ufffe\uffff]/g;
const SPECIAL_IN_VALUE = /[\x00-\x1f&<>"\ufffe\uffff]/g;

/** Writes a tree as a UTF-8 document. */
export function serializeXml(root: XmlElement): Uint8Array {
  return new TextEncoder().encode(DECLARATION + markupOf(root));
}

/** The markup of one element. */
export function markupOf({ name, attributes, children }: XmlElement): string {
  let markup = `<${name}`;
  for (const attribute in attributes) {
    markup += ` ${attribute}="${attributes[attribute]!.replace(SPECIAL_IN_VALUE, entityOf)}"`;
  }
  if (children.length === 0) return `${markup}/>`;
  markup += ">";
  for (const node of children) {
    markup += typeof node === "string" ? node.replace(SPECIAL_IN_TEXT, entityOf) : markupOf(node);
  }
  return `${markup}</${name}>`;
}

/** Drops the characters that XML can't hold. */
export function withoutForbidden(text: string): string {
  return text.replace(FORBIDDEN, "");
}

function entityOf(character: string): string {
  return ENTITIES[character] ?? "";
}

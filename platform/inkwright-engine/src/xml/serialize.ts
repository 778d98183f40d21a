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

/**
 * Markup is encoded in chunks of about this length, because building one large string causes heavy
 * garbage collection.
 */
const CHUNK_LENGTH = 16_384;

/** Writes a tree as a UTF-8 document. */
export function serializeXml(root: XmlElement): Uint8Array {
  const encoder = new TextEncoder();
  const chunks: Uint8Array[] = [];
  const rest = appendMarkup(DECLARATION, root, (markup) => chunks.push(encoder.encode(markup)));
  chunks.push(encoder.encode(rest));
  const bytes = new Uint8Array(chunks.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}

/** The markup of one element. */
export function markupOf(root: XmlElement): string {
  return appendMarkup("", root);
}

/** Drops the characters that XML can't hold. */
export function withoutForbidden(text: string): string {
  return text.replace(FORBIDDEN, "");
}

function escaped(text: string, special: RegExp): string {
  return text.search(special) < 0
    ? text
    : text.replace(special, (character) => ENTITIES[character] ?? "");
}

/** Returns `before` followed by an element's markup, without the text already passed to `flush`. */
function appendMarkup(
  before: string,
  { name, attributes, children }: XmlElement,
  flush?: (markup: string) => void,
): string {
  let markup = `${before}<${name}`;
  for (const attribute of Object.keys(attributes)) {
    markup += ` ${attribute}="${escaped(attributes[attribute]!, SPECIAL_IN_VALUE)}"`;
  }
  if (children.length === 0) return `${markup}/>`;
  markup += ">";
  if (flush && markup.length > CHUNK_LENGTH) {
    flush(markup);
    markup = "";
  }
  for (const node of children) {
    markup =
      typeof node === "string"
        ? markup + escaped(node, SPECIAL_IN_TEXT)
        : appendMarkup(markup, node, flush);
  }
  return `${markup}</${name}>`;
}

import { SaxesParser } from "saxes";
import { prefixInTree } from "./namespaces.ts";
import { type Attributes, element, type XmlElement, type XmlNode } from "./tree.ts";

/** Deeper trees would overflow the stack of the functions that walk them. */
const MAX_DEPTH = 400;

/** The prefixes in scope that the tree writes differently from the file; "" is the default one. */
type Renames = ReadonlyMap<string, string>;

const NO_RENAMES: Renames = new Map();

/** An element whose end has not been read yet. */
interface OpenElement {
  readonly name: string;
  readonly attributes: Attributes | undefined;
  /** The prefixes in scope inside it. */
  readonly renames: Renames;
  /** Where its children start among the nodes read so far. */
  readonly start: number;
}

/** Attributes whose values are lists of prefixes. */
const PREFIX_LISTS = new Set(["mc:Ignorable", "Requires"]);

/**
 * Parses a document. Known namespaces get their usual prefixes, so that callers can compare names.
 * Throws on malformed XML and on a DOCTYPE.
 */
export function parseXml(source: string | Uint8Array): XmlElement {
  // The parser's own namespace handling would double the time.
  const parser = new SaxesParser({ position: false, xmlns: false } as const);
  // Holds the children of all open elements. When an element closes, its own are copied into a list of
  // the right size, because a list that grows reserves far more room than most elements fill.
  const nodes: XmlNode[] = [];
  let count = 0;
  const open: OpenElement[] = [];
  let attributes: Record<string, string> | undefined;
  let declares = false;
  // All elements with the same name share one string, which makes comparing names faster.
  const names: Record<string, string> = Object.create(null);

  parser.on("attribute", ({ name, value }) => {
    attributes ??= {};
    attributes[name] = value;
    if (name.startsWith("xmlns")) declares = true;
  });
  parser.on("opentag", ({ name }) => {
    if (open.length >= MAX_DEPTH) throw new Error("its elements are nested too deeply");
    const outer = open.at(-1)?.renames ?? NO_RENAMES;
    const renames = declares ? renamesWith(outer, attributes ?? {}) : outer;
    const isRenamed = renames.size > 0;
    const ownName = isRenamed ? renamed(name, renames) : name;
    names[ownName] ??= ownName;
    open.push({
      name: names[ownName],
      attributes: isRenamed ? renamedAttributes(attributes ?? {}, renames) : attributes,
      renames,
      start: count,
    });
    attributes = undefined;
    declares = false;
  });
  parser.on("closetag", () => {
    const { name, attributes, start } = open.pop()!;
    const children = count === start ? undefined : nodes.slice(start, count);
    nodes[start] = element(name, attributes, children);
    count = start + 1;
  });
  const addText = (text: string) => {
    nodes[count++] = text;
  };
  parser.on("text", addText);
  parser.on("cdata", addText);
  parser.on("doctype", () => {
    throw new Error("it has a DOCTYPE, which documents may not have");
  });
  const text = typeof source === "string" ? source : decodeText(source);
  parser.write(text).close();
  const root = nodes.find((node) => typeof node !== "string")!;
  if (!text.includes("instr")) withoutFields.add(root);
  return root;
}

/** Searching the text of a part is many times faster than searching its tree. */
const withoutFields = new WeakSet<XmlElement>();

/** Whether a tree is as it was read, and had no field. */
export function wasReadWithoutFields(root: XmlElement): boolean {
  return withoutFields.has(root);
}

/** Decodes UTF-8, or UTF-16 that starts with a byte-order mark. The mark is dropped. */
export function decodeText(bytes: Uint8Array): string {
  const mark = ((bytes[0] ?? 0) << 8) | (bytes[1] ?? 0);
  const encoding = mark === 0xfffe ? "utf-16le" : mark === 0xfeff ? "utf-16be" : "utf-8";
  return new TextDecoder(encoding).decode(bytes);
}

function declaredPrefix(attribute: string): string | undefined {
  if (attribute === "xmlns") return "";
  return attribute.startsWith("xmlns:") ? attribute.slice(6) : undefined;
}

function renamesWith(outer: Renames, attributes: Attributes): Renames {
  const renames = new Map(outer);
  for (const [name, uri] of Object.entries(attributes)) {
    const declared = declaredPrefix(name);
    if (declared === undefined) continue;
    const prefix = prefixInTree(declared, uri);
    if (prefix === declared) renames.delete(declared);
    else renames.set(declared, prefix);
  }
  return renames;
}

function renamed(name: string, renames: Renames): string {
  const colon = name.indexOf(":");
  const prefix = renames.get(colon < 0 ? "" : name.slice(0, colon));
  return prefix === undefined ? name : `${prefix}:${name.slice(colon + 1)}`;
}

function renamedAttributes(attributes: Attributes, renames: Renames): Attributes {
  const result: Record<string, string> = Object.create(null);
  for (const [name, value] of Object.entries(attributes)) {
    const declared = declaredPrefix(name);
    if (declared === undefined) {
      const own = name.includes(":") ? renamed(name, renames) : name;
      result[own] = PREFIX_LISTS.has(own)
        ? value.replace(/\S+/g, (prefix) => renames.get(prefix) ?? prefix)
        : value;
      continue;
    }
    const prefix = renames.get(declared);
    if (prefix !== undefined) result[`xmlns:${prefix}`] = value;
    // The file's own declaration stays, unless the engine needs its prefix.
    if (prefixInTree(declared, "") === declared || prefix === undefined) result[name] = value;
  }
  return result;
}

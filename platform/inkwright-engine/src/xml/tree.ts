/** An immutable XML element. Edits make new elements and share everything that they leave alone. */
export interface XmlElement {
  /** The qualified name, with the usual prefix of its namespace whatever the file used. */
  readonly name: string;
  readonly attributes: Attributes;
  readonly children: readonly XmlNode[];
  /** Identifies the element across edits. It is never written to a file. */
  readonly key: number;
}

/** An element, or character data. */
export type XmlNode = XmlElement | string;

/** Attribute values by qualified name. */
export type Attributes = Readonly<Record<string, string>>;

const NO_ATTRIBUTES: Attributes = {};
let lastKey = 0;

/** Makes an element with a fresh key. */
export function element(
  name: string,
  attributes: Attributes = NO_ATTRIBUTES,
  children: readonly XmlNode[] = [],
): XmlElement {
  return { name, attributes, children, key: ++lastKey };
}

/** The same element, key included, with other children. */
export function withChildren(parent: XmlElement, children: readonly XmlNode[]): XmlElement {
  return { name: parent.name, attributes: parent.attributes, children, key: parent.key };
}

/** The same element with attributes added or replaced; `undefined` removes one. */
export function withAttributes(
  target: XmlElement,
  changes: Readonly<Record<string, string | undefined>>,
): XmlElement {
  const attributes = { ...target.attributes };
  for (const [name, value] of Object.entries(changes)) {
    if (value === undefined) delete attributes[name];
    else attributes[name] = value;
  }
  return { name: target.name, attributes, children: target.children, key: target.key };
}

/** The same element with more children at its end. */
export function withAppended(parent: XmlElement, ...added: XmlNode[]): XmlElement {
  return withChildren(parent, [...parent.children, ...added]);
}

/** The same element without the child elements of these names. */
export function without(parent: XmlElement, ...names: string[]): XmlElement {
  return mapChildren(parent, (each) => (names.includes(each.name) ? [] : each));
}

/**
 * Replaces each child element by what `change` returns, which may be any number of elements.
 * Returns `parent` itself when nothing changed.
 */
export function mapChildren(
  parent: XmlElement,
  change: (child: XmlElement) => XmlElement | readonly XmlElement[],
): XmlElement {
  let children: XmlNode[] | undefined;
  for (let index = 0; index < parent.children.length; index++) {
    const node = parent.children[index]!;
    const changed = typeof node === "string" ? node : change(node);
    if (changed !== node) children ??= parent.children.slice(0, index);
    if (!children) continue;
    if (typeof changed === "string" || "key" in changed) children.push(changed);
    else for (const each of changed) children.push(each);
  }
  return children ? withChildren(parent, children) : parent;
}

/** The child elements, without character data. */
export function elementsOf(parent: XmlElement | undefined): XmlElement[] {
  return parent ? parent.children.filter((node) => typeof node !== "string") : [];
}

/** The first child element of that name. */
export function child(parent: XmlElement | null | undefined, name: string): XmlElement | undefined {
  if (!parent) return undefined;
  for (const node of parent.children) {
    if (typeof node !== "string" && node.name === name) return node;
  }
  return undefined;
}

/** All child elements of that name. */
export function childrenNamed(parent: XmlElement | undefined, name: string): XmlElement[] {
  return elementsOf(parent).filter((each) => each.name === name);
}

/** The first element of that name at any depth, in document order. */
export function descendant(parent: XmlElement | undefined, name: string): XmlElement | undefined {
  for (const node of parent?.children ?? []) {
    if (typeof node === "string") continue;
    const found = node.name === name ? node : descendant(node, name);
    if (found) return found;
  }
  return undefined;
}

/** The elements that pass the test, in document order. It does not look inside a match. */
export function descendants(
  parent: XmlElement,
  test: (candidate: XmlElement) => boolean,
  found: XmlElement[] = [],
): XmlElement[] {
  for (const node of parent.children) {
    if (typeof node === "string") continue;
    if (test(node)) found.push(node);
    else descendants(node, test, found);
  }
  return found;
}

/** All character data inside a node. */
export function characterDataOf(node: XmlNode): string {
  if (typeof node === "string") return node;
  return node.children.length === 1
    ? characterDataOf(node.children[0]!)
    : node.children.map(characterDataOf).join("");
}

/** A name without its prefix. */
export function localName(name: string): string {
  return name.slice(name.indexOf(":") + 1);
}

/** A deep copy with fresh keys. */
export function copyOf(original: XmlElement): XmlElement {
  const children = original.children.map((node) =>
    typeof node === "string" ? node : copyOf(node),
  );
  return element(original.name, original.attributes, children);
}

/** Whether two nodes have the same names, attributes and content. Keys don't count. */
export function isSameXml(a: XmlNode | undefined, b: XmlNode | undefined): boolean {
  if (a === b) return true;
  if (typeof a !== "object" || typeof b !== "object") return false;
  return (
    a.name === b.name &&
    a.children.length === b.children.length &&
    isSameAttributes(a.attributes, b.attributes) &&
    a.children.every((node, index) => isSameXml(node, b.children[index]))
  );
}

/** Whether two elements have the same attributes, in any order. */
export function isSameAttributes(a: Attributes, b: Attributes): boolean {
  const names = Object.keys(a);
  return names.length === Object.keys(b).length && names.every((name) => a[name] === b[name]);
}

/** Remembers a function's result for as long as its immutable argument lives. */
export function cached<Key extends object, Value>(
  compute: (key: Key) => Value,
): (key: Key) => Value {
  const results = new WeakMap<Key, Value>();
  return (key) => {
    const known = results.get(key);
    if (known !== undefined) return known;
    const value = compute(key);
    results.set(key, value);
    return value;
  };
}

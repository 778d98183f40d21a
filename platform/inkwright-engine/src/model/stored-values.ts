// Templates keep values, such as a party's name, in a part of their own. Every content control that is bound to one
// shows it.
import { type PackageState, partXml, withPartXml } from "../package/package.ts";
import { PACKAGE_ROOT, relationshipsOf } from "../package/relationships.ts";
import {
  characterDataOf,
  elementsOf,
  localName,
  mapChildren,
  withChildren,
  type XmlElement,
} from "../xml/tree.ts";
import { mainPartOf } from "./parts.ts";

/** A value in a part of the package. */
export interface StoredValue {
  readonly part: string;
  /** The key of the element that holds nothing else. */
  readonly key: number;
  readonly text: string;
}

/** The stores that every document has, by the ids that the format gives them. */
const PROPERTIES = new Map([
  ["{6C3C8BC8-F283-45AE-878A-BAB7291924A1}", "core-properties"],
  ["{6668398D-A668-4E3E-A5EB-62B293D839F1}", "extended-properties"],
]);

/** The value that a `w:dataBinding` names, the same for all ways to write its path. */
export function valueNameOf({ attributes }: XmlElement): string {
  const uris = urisOf(attributes["w:prefixMappings"]);
  const path = attributes["w:xpath"]
    ?.replace(/(?<![^/])([^/:]+):/g, (_, prefix) => `{${uris.get(prefix)}}`)
    .replaceAll("[1]", "");
  return `${attributes["w:storeItemID"]?.toUpperCase()} ${path}`;
}

function urisOf(prefixMappings = ""): ReadonlyMap<string, string> {
  const mappings = prefixMappings.matchAll(/xmlns:([^\s=:]+)\s*=\s*(["'])(.*?)\2/g);
  return new Map([...mappings].map(([, prefix, , uri]) => [prefix!, uri!]));
}

/** What a `w:dataBinding` leads to, if that is one element with nothing but text. */
export function storedValueOf(state: PackageState, binding: XmlElement): StoredValue | undefined {
  try {
    return findValue(state, binding);
  } catch {
    // Documents open without such parts being read, so a damaged one holds up no edit.
    return undefined;
  }
}

function findValue(state: PackageState, binding: XmlElement): StoredValue | undefined {
  const { "w:storeItemID": id, "w:xpath": path, "w:prefixMappings": prefixes } = binding.attributes;
  const part = id && storeOf(state, id.toUpperCase());
  if (!part || !path || !/^(\/[^/[\]@()*]+(\[\d+\])?)+$/.test(path)) return undefined;
  const declared = urisOf(prefixes);
  const root = partXml(state, part);
  let found: XmlElement | undefined;
  let candidates = root ? [root] : [];
  let scope: Scope = new Map();
  for (const step of path.slice(1).split("/")) {
    const [, prefix, name, position = "1"] =
      /^(?:([^:]+):)?([^[]+)(?:\[(\d+)\])?$/.exec(step) ?? [];
    const uri = prefix === undefined ? "" : declared.get(prefix);
    found = candidates.filter(
      (each) => localName(each.name) === name && namespaceOf(each, scope) === uri,
    )[Number(position) - 1];
    if (!found) return undefined;
    scope = scopeWithin(found, scope);
    candidates = elementsOf(found);
  }
  if (!found || candidates.length > 0) return undefined;
  return { part, key: found.key, text: characterDataOf(found) };
}

/** The document with another text for a value. */
export function withStoredValue(
  state: PackageState,
  { part, key }: StoredValue,
  text: string,
): PackageState {
  const change = (each: XmlElement): XmlElement =>
    each.key === key ? withChildren(each, text ? [text] : []) : mapChildren(each, change);
  return withPartXml(state, part, change(partXml(state, part)!));
}

function storeOf(state: PackageState, id: string): string | undefined {
  const targetOf = (source: string, kind: string) =>
    relationshipsOf(state, source).find((link) => link.kind === kind && !link.external)?.target;
  const properties = PROPERTIES.get(id);
  if (properties) return targetOf(PACKAGE_ROOT, properties);
  return relationshipsOf(state, mainPartOf(state))
    .filter((link) => link.kind === "customXml" && !link.external)
    .map(({ target }) => target)
    .find((target) => {
      const attributes = partXml(state, targetOf(target, "customXmlProps"))?.attributes ?? {};
      return Object.entries(attributes).some(
        ([name, value]) => localName(name) === "itemID" && value.toUpperCase() === id,
      );
    });
}

/** The addresses of the namespaces in scope, by prefix; "" is the default one. */
type Scope = ReadonlyMap<string, string>;

function scopeWithin({ attributes }: XmlElement, outer: Scope): Scope {
  const declared = Object.entries(attributes).flatMap(([name, uri]): [string, string][] =>
    name === "xmlns" ? [["", uri]] : name.startsWith("xmlns:") ? [[name.slice(6), uri]] : [],
  );
  return declared.length > 0 ? new Map([...outer, ...declared]) : outer;
}

function namespaceOf(named: XmlElement, outer: Scope): string {
  const prefix = named.name.slice(0, Math.max(0, named.name.indexOf(":")));
  return scopeWithin(named, outer).get(prefix) ?? "";
}

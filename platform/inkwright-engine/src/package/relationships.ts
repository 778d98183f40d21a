import {
  cached,
  element,
  elementsOf,
  mapChildren,
  withAppended,
  type XmlElement,
} from "../xml/tree.ts";
import { withContentType } from "./content-types.ts";
import { type PackageState, partXml, withPartXml } from "./package.ts";

/** A link from a part to another part or to an outside address. */
export interface Relationship {
  readonly id: string;
  /** The address that names what kind of link this is. */
  readonly type: string;
  /** The last segment of the type, such as "styles", which the strict format shares. */
  readonly kind: string;
  /** A part name, or the address as it stands when `external`. An address is never fetched. */
  readonly target: string;
  readonly external: boolean;
}

/** Stands for the package itself as the source of relationships. */
export const PACKAGE_ROOT = "";

const CONTENT_TYPE = "application/vnd.openxmlformats-package.relationships+xml";
const NAMESPACE = "http://schemas.openxmlformats.org/package/2006/relationships";
const lists = new WeakMap<XmlElement, readonly Relationship[]>();

/** The relationships that start at a part. */
export function relationshipsOf(state: PackageState, source: string): readonly Relationship[] {
  const root = partXml(state, listPartOf(source));
  if (!root) return [];
  const list = lists.get(root) ?? elementsOf(root).map((entry) => readRelationship(entry, source));
  lists.set(root, list);
  return list;
}

/** The relationship of a part that has this id. */
export function relationshipById(
  state: PackageState,
  source: string,
  id: string | undefined,
): Relationship | undefined {
  return id === undefined ? undefined : byId(relationshipsOf(state, source)).get(id);
}

/** If several have the same id, the first one counts. */
const byId = cached(
  (list: readonly Relationship[]) => new Map(list.toReversed().map((each) => [each.id, each])),
);

/** Adds a relationship under a free id. `target` is a part name, or an address when `external`. */
export function addRelationship(
  state: PackageState,
  source: string,
  { type, target, external }: { type: string; target: string; external?: boolean },
): { state: PackageState; id: string } {
  const others = relationshipsOf(state, source);
  let number = others.length + 1;
  const isTaken = (id: string) => others.some((other) => other.id === id);
  while (isTaken(`rId${number}`)) number++;
  const id = `rId${number}`;
  const listPart = listPartOf(source);
  const known = partXml(state, listPart);
  const declared = known ? state : withContentType(state, listPart, CONTENT_TYPE);
  const root = known ?? element("Relationships", { xmlns: NAMESPACE });
  const folder = folderOf(source);
  const path = target.startsWith(folder) ? target.slice(folder.length) : `/${target}`;
  const entry = element(root.name.replace(/s$/, ""), {
    Id: id,
    Type: type,
    ...(external ? { Target: target, TargetMode: "External" } : { Target: path }),
  });
  const added = withAppended(root, entry);
  // Reading all of them again for each link of a pasted page would take long.
  lists.set(added, [...others, readRelationship(entry, source)]);
  return { state: withPartXml(declared, listPart, added), id };
}

/** Removes a relationship, and leaves its target. */
export function removeRelationship(state: PackageState, source: string, id: string): PackageState {
  const root = partXml(state, listPartOf(source));
  if (!root) return state;
  const rest = mapChildren(root, (entry) => (entry.attributes.Id === id ? [] : entry));
  return withPartXml(state, listPartOf(source), rest);
}

/** The folder of a part with its closing slash, or nothing at the top. */
export function folderOf(part: string): string {
  return part.slice(0, part.lastIndexOf("/") + 1);
}

function listPartOf(source: string): string {
  const folder = folderOf(source);
  return `${folder}_rels/${source.slice(folder.length)}.rels`;
}

function readRelationship({ attributes }: XmlElement, source: string): Relationship {
  const { Id: id = "", Type: type = "", Target: target = "" } = attributes;
  const external = attributes.TargetMode === "External";
  const kind = type.slice(type.lastIndexOf("/") + 1);
  return { id, type, kind, external, target: external ? target : resolve(source, target) };
}

function resolve(source: string, target: string): string {
  const path = target.replaceAll("\\", "/");
  const segments: string[] = [];
  for (const segment of (path.startsWith("/") ? path : folderOf(source) + path).split("/")) {
    if (segment === "..") segments.pop();
    else if (segment !== "" && segment !== ".") segments.push(segment);
  }
  return segments.join("/");
}

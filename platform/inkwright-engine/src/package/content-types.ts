import { element, elementsOf, mapChildren, withAppended, type XmlElement } from "../xml/tree.ts";
import { type PackageState, partXml, withPartXml } from "./package.ts";

const PART = "[Content_Types].xml";

/** Declares the content type of one part; `null` withdraws the declaration. */
export function withContentType(
  state: PackageState,
  part: string,
  type: string | null,
): PackageState {
  if (type !== null && contentTypeOf(state, part) === type) return state;
  const root = partXml(state, PART) ?? emptyTypes();
  const others = mapChildren(root, (entry) => (isAbout(entry, part) ? [] : entry));
  if (type === null) return withPartXml(state, PART, others);
  const name = root.name.replace("Types", "Override");
  const entry = element(name, { PartName: `/${part}`, ContentType: type });
  return withPartXml(state, PART, withAppended(others, entry));
}

/** The content type of a part: its own, or else that of its extension. */
export function contentTypeOf(state: PackageState, part: string): string | undefined {
  const entries = elementsOf(partXml(state, PART));
  const extension = part.slice(part.lastIndexOf(".") + 1).toLowerCase();
  const entry =
    entries.find((each) => isAbout(each, part)) ??
    entries.find(({ attributes }) => attributes.Extension?.toLowerCase() === extension);
  return entry?.attributes.ContentType;
}

function isAbout(entry: XmlElement, part: string): boolean {
  return entry.attributes.PartName?.toLowerCase() === `/${part.toLowerCase()}`;
}

function emptyTypes(): XmlElement {
  return element(
    "Types",
    { xmlns: "http://schemas.openxmlformats.org/package/2006/content-types" },
    [
      element("Default", {
        Extension: "rels",
        ContentType: "application/vnd.openxmlformats-package.relationships+xml",
      }),
      element("Default", { Extension: "xml", ContentType: "application/xml" }),
    ],
  );
}

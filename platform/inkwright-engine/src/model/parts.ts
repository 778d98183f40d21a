import { withContentType } from "../package/content-types.ts";
import {
  EMPTY_PACKAGE,
  hasPart,
  type PackageState,
  partXml,
  withPartXml,
} from "../package/package.ts";
import {
  addRelationship,
  folderOf,
  PACKAGE_ROOT,
  relationshipsOf,
} from "../package/relationships.ts";
import { declarations, namespaceUri } from "../xml/namespaces.ts";
import { cached, child, element, elementsOf, type XmlElement } from "../xml/tree.ts";

/** The kinds of text flow that a document has. */
export type StoryKind = "body" | "header" | "footer" | "footnote" | "endnote" | "textbox";

/** A part that holds text of the document. */
export interface StoryPart {
  readonly kind: StoryKind;
  readonly name: string;
  readonly root: XmlElement;
}

/** The parts besides the main one that the engine creates when it needs them. */
export type SidePart =
  "styles" | "numbering" | "comments" | "commentsExtended" | "settings" | "footnotes" | "endnotes";

const WORD_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml";

/** The content type of the main part of a plain document. */
export const MAIN_CONTENT_TYPE = `${WORD_TYPE}.document.main+xml`;

const STORY_KINDS = new Map<string, StoryKind>([
  ["header", "header"],
  ["footer", "footer"],
  ["footnotes", "footnote"],
  ["endnotes", "endnote"],
]);

/** The name of the part that holds the body. Throws when the package has none. */
export const mainPartOf = cached((state: PackageState): string => {
  const main = relationshipsOf(state, PACKAGE_ROOT).find(({ kind }) => kind === "officeDocument");
  if (!main || !hasPart(state, main.target)) throw new Error("it has no main document part");
  return main.target;
});

/** The `w:body` element. Throws when the package is not a word-processing document. */
export function bodyOf(state: PackageState): XmlElement {
  const body = child(partXml(state, mainPartOf(state)), "w:body");
  if (!body) throw new Error("it is not a word-processing document");
  return body;
}

/** Whether the document uses the strict namespaces, which new parts then follow. */
export function isStrict(state: PackageState): boolean {
  return partXml(state, mainPartOf(state))?.attributes["xmlns:w"] === namespaceUri("w", true);
}

/** The name of the part that the main part links to with this kind of relationship. */
export function relatedPart(state: PackageState, kind: string): string | undefined {
  return relationshipsOf(state, mainPartOf(state)).find(
    (link) => link.kind === kind && !link.external && hasPart(state, link.target),
  )?.target;
}

/** The tree of `relatedPart`. */
export function relatedXml(state: PackageState, kind: string): XmlElement | undefined {
  return partXml(state, relatedPart(state, kind));
}

/** The note or comment with this id, in the part that the main part links to with this kind of relationship. */
export function entryById(
  state: PackageState,
  kind: string,
  id: string | undefined,
): XmlElement | undefined {
  const root = relatedXml(state, kind);
  return root && entriesById(root).get(id);
}

const entriesById = cached(
  (root: XmlElement) => new Map(elementsOf(root).map((each) => [each.attributes["w:id"], each])),
);

/** The main part, then the parts of headers, footers and notes. */
export const storyPartsOf = cached((state: PackageState): readonly StoryPart[] => {
  const main = mainPartOf(state);
  const stories: StoryPart[] = [{ kind: "body", name: main, root: partXml(state, main)! }];
  for (const { kind: linkKind, target: name, external } of relationshipsOf(state, main)) {
    const kind = STORY_KINDS.get(linkKind);
    const root = kind && !external ? partXml(state, name) : undefined;
    if (kind && root && !stories.some((story) => story.root === root))
      stories.push({ kind, name, root });
  }
  return stories;
});

/** The type of a standard relationship, in the document's flavour of the format. */
export function relationshipType(state: PackageState, kind: string): string {
  return `${namespaceUri("r", isStrict(state))}/${kind}`;
}

/** Changes a side part. A missing one is created first, with its relationship and content type. */
export function updateSidePart(
  state: PackageState,
  kind: SidePart,
  change: (root: XmlElement) => XmlElement,
): PackageState {
  const existing = relatedPart(state, kind);
  if (existing) return withPartXml(state, existing, change(partXml(state, existing)!));
  const main = mainPartOf(state);
  const extended = kind === "commentsExtended";
  const root = extended
    ? element("w15:commentsEx", declarations(["w15"]))
    : element(`w:${kind}`, declarations(["w"], isStrict(state)));
  const type = extended
    ? "http://schemas.microsoft.com/office/2011/relationships/commentsExtended"
    : relationshipType(state, kind);
  // A relationship whose part is missing is reused, as a second one of its kind would be invalid.
  const dangling = relationshipsOf(state, main).find(
    (link) => link.kind === kind && !link.external,
  );
  const name = dangling?.target ?? freePartName(state, `${folderOf(main)}${kind}`, "xml");
  const linked = dangling ? state : addRelationship(state, main, { type, target: name }).state;
  return withPartXml(withContentType(linked, name, `${WORD_TYPE}.${kind}+xml`), name, change(root));
}

/** A part name that is not taken: the stem, a number if needed, and the extension. */
export function freePartName(state: PackageState, stem: string, extension: string): string {
  let name = `${stem}.${extension}`;
  for (let number = 2; hasPart(state, name); number++) name = `${stem}${number}.${extension}`;
  return name;
}

/** A package that has only a main part with this tree. */
export function packageAround(document: XmlElement): PackageState {
  const target = "word/document.xml";
  const typed = withContentType(EMPTY_PACKAGE, target, MAIN_CONTENT_TYPE);
  const type = `${namespaceUri("r")}/officeDocument`;
  return withPartXml(
    addRelationship(typed, PACKAGE_ROOT, { type, target }).state,
    target,
    document,
  );
}

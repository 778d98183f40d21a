import type { PackageState } from "../package/package.ts";
import { cached, element, type XmlElement } from "../xml/tree.ts";
import { storyPartsOf } from "./parts.ts";
import { deletionOf, type Piece, piecesOf } from "./pieces.ts";

/** The paragraphs in which bookmarks begin, all or those of these names. Names are in lower case. */
export function bookmarkedParagraphs(
  state: PackageState,
  wanted?: ReadonlySet<string>,
): ReadonlyMap<string, XmlElement> {
  const found = new Map<string, XmlElement>();
  const note = (name: string, paragraph: XmlElement) => {
    if ((!wanted || wanted.has(name)) && !found.has(name)) found.set(name, paragraph);
  };
  /** Those that stand between blocks, and begin with the next one. */
  let waiting: string[] = [];
  const visit = ({ children }: XmlElement) => {
    for (const node of children) {
      if (typeof node === "string") continue;
      if (node.name === "w:p") {
        for (const [name, paragraph] of bookmarksWithin(node)) note(name, paragraph);
        for (const name of waiting) note(name, node);
        waiting = [];
      } else if (node.name === "w:bookmarkStart") {
        waiting.push((node.attributes["w:name"] ?? "").toLowerCase());
      } else visit(node);
    }
  };
  for (const { root } of storyPartsOf(state)) visit(root);
  return found;
}

/** The two ends of a new bookmark. */
export function newBookmark(id: string, name: string): [start: XmlElement, end: XmlElement] {
  return [
    element("w:bookmarkStart", { "w:id": id, "w:name": name }),
    element("w:bookmarkEnd", { "w:id": id }),
  ];
}

/** The bookmarks of a paragraph and of the text boxes in it. */
const bookmarksWithin = cached((paragraph: XmlElement) => {
  const found: [name: string, paragraph: XmlElement][] = [];
  const visit = (parent: XmlElement, around: XmlElement) => {
    for (const node of parent.children) {
      if (typeof node === "string" || node.name === "mc:Fallback") continue;
      if (node.name === "w:bookmarkStart")
        found.push([(node.attributes["w:name"] ?? "").toLowerCase(), around]);
      else visit(node, node.name === "w:p" ? node : around);
    }
  };
  visit(paragraph, paragraph);
  return found;
});

/** Whether a bookmark begins in a paragraph, and not between blocks. Its name is in lower case. */
export function holdsBookmark(paragraph: XmlElement | undefined, name: string): boolean {
  return paragraph !== undefined && bookmarksWithin(paragraph).some(([each]) => each === name);
}

/** The text that a bookmark marks in the paragraph in which it begins, if it ends there. Its name is in lower case. */
export function bookmarkedPieces(
  paragraph: XmlElement,
  name: string,
  withDeleted = false,
): readonly Piece[] | undefined {
  const extent = extentsIn(paragraph).get(name);
  if (!extent) return undefined;
  return piecesOf(paragraph)
    .slice(...extent)
    .filter((piece) => piece.text !== "" && (withDeleted || !deletionOf(piece)));
}

/** Between which of a paragraph's pieces its bookmarks lie. */
const extentsIn = cached((paragraph: XmlElement) => {
  const starts = new Map<string | undefined, { name: string; index: number }>();
  const extents = new Map<string, [begin: number, end: number]>();
  for (const [index, { element }] of piecesOf(paragraph).entries()) {
    const { "w:id": id, "w:name": name = "" } = element.attributes;
    if (element.name === "w:bookmarkStart") starts.set(id, { name: name.toLowerCase(), index });
    const start = element.name === "w:bookmarkEnd" ? starts.get(id) : undefined;
    if (start && !extents.has(start.name)) extents.set(start.name, [start.index, index]);
  }
  return extents;
});

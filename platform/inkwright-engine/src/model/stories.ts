import type { PackageState } from "../package/package.ts";
import { cached, type XmlElement } from "../xml/tree.ts";
import { paragraphsOf } from "./blocks.ts";
import { entryById, type StoryPart, storyPartsOf } from "./parts.ts";
import { textBoxesIn } from "./pieces.ts";

/** The two kinds of note. */
export type NoteKind = "footnote" | "endnote";

/** The kinds of note by the names of their references. */
export const NOTE_REFERENCES: ReadonlyMap<string, NoteKind> = new Map([
  ["w:footnoteReference", "footnote"],
  ["w:endnoteReference", "endnote"],
]);

/** Where an element stands in a document. */
export interface Location {
  readonly part: StoryPart;
  readonly element: XmlElement;
  /** From the part's root down to the element's parent. */
  readonly ancestors: readonly XmlElement[];
}

/** Every paragraph of every story, each followed by those of its text boxes. */
export function allParagraphsOf(state: PackageState): XmlElement[] {
  return storyPartsOf(state).flatMap(allParagraphsIn);
}

/** The same for one part. */
export function allParagraphsIn({ root }: StoryPart): XmlElement[] {
  const found: XmlElement[] = [];
  const visit = (parent: XmlElement) => {
    for (const paragraph of paragraphsOf(parent)) {
      found.push(paragraph);
      textBoxesIn(paragraph).forEach(visit);
    }
  };
  visit(root);
  return found;
}

/** The keys of all paragraphs, for who looks for many: `locate` searches the document for each. */
export const paragraphKeysOf = cached(
  (state: PackageState): ReadonlySet<number> =>
    new Set(allParagraphsOf(state).map(({ key }) => key)),
);

/** The note that a reference names. */
export function noteOf(
  state: PackageState,
  kind: NoteKind,
  id: string | undefined,
): XmlElement | undefined {
  return entryById(state, `${kind}s`, id);
}

/** Finds the element with this key in any story. */
export function locate(state: PackageState, key: number): Location | undefined {
  // Only text boxes lie inside paragraphs, so the first, much faster search stays out of those.
  for (const intoParagraphs of [false, true]) {
    for (const part of storyPartsOf(state)) {
      const path = part.root.key === key ? [part.root] : pathTo(part.root, key, intoParagraphs);
      if (path) return { part, element: path.at(-1)!, ancestors: path.slice(0, -1) };
    }
  }
  return undefined;
}

/** As `locate`, but throws when the element is gone. */
export function mustLocate(state: PackageState, key: number): Location {
  const location = locate(state, key);
  if (!location) throw new Error("That element is no longer in the document.");
  return location;
}

function pathTo(
  parent: XmlElement,
  key: number,
  intoParagraphs: boolean,
): XmlElement[] | undefined {
  for (const node of parent.children) {
    if (typeof node === "string") continue;
    if (node.key === key) return [parent, node];
    if (node.name === "w:p" && !intoParagraphs) continue;
    const path = pathTo(node, key, intoParagraphs);
    if (path) return [parent, ...path];
  }
  return undefined;
}

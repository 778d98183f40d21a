// References to the numbers of clauses that go into another document together with them. The clauses may get other
// numbers there, so the references go on following them.
import { paragraphsOf } from "../model/blocks.ts";
import { newBookmark } from "../model/bookmarks.ts";
import { computedFieldsIn } from "../model/computed-fields.ts";
import { type Leaf, piecesOf } from "../model/pieces.ts";
import type { PackageState } from "../package/package.ts";
import { element, type XmlElement } from "../xml/tree.ts";
import type { Editing } from "./editing.ts";
import { markerLeaf } from "./leaves.ts";
import { bookmarkNamesOf } from "./moved-ranges.ts";

/** What the references of a copy need there. */
export interface ClauseReferences {
  /** The new fields around the texts of references, by the elements that show them. */
  readonly fields: ReadonlyMap<XmlElement, XmlElement>;
  /** The bookmarks that begin a paragraph to which they lead. */
  readonly bookmarksIn: (paragraph: XmlElement) => readonly Leaf[];
}

/** The switches that make a reference state a number. */
const NUMBERS = ["n", "r", "w"];

/** Finds the references between blocks. Names and codes are new in the other document, so nothing hidden comes along. */
export function clauseReferencesIn(
  parent: XmlElement,
  document: PackageState,
  editing: Editing,
): ClauseReferences {
  const paragraphs = paragraphsOf(parent);
  const clauses = new Map<string, XmlElement>();
  for (const paragraph of paragraphs) {
    for (const { element: each } of piecesOf(paragraph)) {
      const name = each.name === "w:bookmarkStart" && each.attributes["w:name"]?.toLowerCase();
      if (name && !clauses.has(name)) clauses.set(name, paragraph);
    }
  }
  const newId = bookmarkIdsFor(document, editing);
  const fields = new Map<XmlElement, XmlElement>();
  const ids = new Map<XmlElement, string>();
  for (const { instruction, isOpen, isDeleted, result } of paragraphs.flatMap(computedFieldsIn)) {
    const { keyword, target = "", switches } = instruction;
    const clause = clauses.get(target.toLowerCase());
    const scope = NUMBERS.find((each) => switches.has(each));
    if (keyword !== "ref" || !isOpen || isDeleted || !clause || !scope) continue;
    const id = ids.get(clause) ?? newId();
    ids.set(clause, id);
    const field = element("w:fldSimple", { "w:instr": ` REF ${nameOf(id)} \\${scope} \\h ` });
    for (const piece of result) fields.set(piece.element, field);
  }
  return {
    fields,
    bookmarksIn(paragraph) {
      const id = ids.get(paragraph);
      return id ? newBookmark(id, nameOf(id)).map(markerLeaf) : [];
    },
  };
}

/** Returns a function that gives new bookmarks their ids, of which their names are made. */
export function bookmarkIdsFor(document: PackageState, editing: Editing): () => string {
  // Other programs number bookmarks anew and keep their names, so a new id may be part of a known name.
  const names = new Set(bookmarkNamesOf(document).values());
  return () => {
    let id = editing.newId();
    while (names.has(nameOf(id))) id = editing.newId();
    return id;
  };
}

/** The names of bookmarks that begin so are hidden in word processors. */
export function nameOf(id: string): string {
  return `_Ref${id}`;
}

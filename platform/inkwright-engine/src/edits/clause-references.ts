// References to the numbers of clauses and notes that go into another document together with them. These may get other
// numbers there, so the references go on following them.
import { paragraphsOf } from "../model/blocks.ts";
import { bookmarkedPieces, newBookmark } from "../model/bookmarks.ts";
import { computedFieldsIn } from "../model/computed-fields.ts";
import { type Leaf, piecesOf } from "../model/pieces.ts";
import { NOTE_REFERENCES, noteOf } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { element, type XmlElement } from "../xml/tree.ts";
import type { Editing } from "./editing.ts";
import { markerLeaf } from "./leaves.ts";
import { bookmarkNamesOf } from "./moved-ranges.ts";

/** What the references of a copy need there. */
export interface ClauseReferences {
  /** The new fields around the texts of references, by the elements that show them. */
  readonly fields: ReadonlyMap<XmlElement, XmlElement>;
  /** The two ends of the bookmark for a paragraph or the mark of a note, if any lead there. */
  readonly bookmarkFor: (place: XmlElement) => readonly Leaf[];
}

/** The switches that make a reference state a number. */
const NUMBERS = ["n", "r", "w"];

/**
 * Finds the references between blocks of a source, and those in their notes. Names and codes are new in the other
 * document, so nothing hidden comes along.
 */
export function clauseReferencesIn(
  parent: XmlElement,
  source: PackageState,
  document: PackageState,
  editing: Editing,
): ClauseReferences {
  const paragraphs = paragraphsOf(parent);
  const notes = paragraphs.flatMap(piecesOf).flatMap(({ element: { name, attributes } }) => {
    const kind = NOTE_REFERENCES.get(name);
    return (kind && noteOf(source, kind, attributes["w:id"])) ?? [];
  });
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
  const referring = [...paragraphs, ...notes.flatMap((note) => paragraphsOf(note))];
  for (const { instruction, isOpen, isDeleted, result } of referring.flatMap(computedFieldsIn)) {
    const { keyword, target = "", switches } = instruction;
    const name = target.toLowerCase();
    const clause = clauses.get(name);
    if (!clause || !isOpen || isDeleted) continue;
    const scope = NUMBERS.find((each) => switches.has(each));
    const isToClause = keyword === "ref" && scope !== undefined;
    const place = keyword === "noteref" ? noteMarkIn(clause, name) : isToClause && clause;
    if (!place) continue;
    const id = ids.get(place) ?? newId();
    ids.set(place, id);
    const code = isToClause
      ? `REF ${hiddenBookmarkName(id)} \\${scope}`
      : `NOTEREF ${hiddenBookmarkName(id)}`;
    const field = element("w:fldSimple", { "w:instr": ` ${code} \\h ` });
    for (const piece of result) fields.set(piece.element, field);
  }
  return {
    fields,
    bookmarkFor(place) {
      const id = ids.get(place);
      return id ? newBookmark(id, hiddenBookmarkName(id)).map(markerLeaf) : [];
    },
  };
}

/** The mark of the note that a bookmark marks. */
function noteMarkIn(paragraph: XmlElement, bookmark: string): XmlElement | undefined {
  const marked = bookmarkedPieces(paragraph, bookmark) ?? [];
  return marked.find(({ element: { name } }) => NOTE_REFERENCES.has(name))?.element;
}

/** Returns a function that gives new bookmarks their ids, of which their names are made. */
export function bookmarkIdsFor(document: PackageState, editing: Editing): () => string {
  // Other programs number bookmarks anew and keep their names, so a new id may be part of a known name.
  const names = new Set(bookmarkNamesOf(document).values());
  return () => {
    let id = editing.newId();
    while (names.has(hiddenBookmarkName(id))) id = editing.newId();
    return id;
  };
}

/** The name of a new bookmark. Word processors hide those whose names begin so. */
export function hiddenBookmarkName(id: string): string {
  return `_Ref${id}`;
}

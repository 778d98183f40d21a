// References to clauses, notes and captions that go into another document together with them. These may get other
// numbers there, so captions are counted on, and the references go on following them.
import { paragraphsOf } from "../model/blocks.ts";
import { bookmarkedPieces, newBookmark } from "../model/bookmarks.ts";
import { type ComputedField, computedFieldsIn } from "../model/computed-fields.ts";
import { hasKnownFormat, type Instruction, numberFormatIn } from "../model/field-instructions.ts";
import { type Leaf, piecesOf, plainTextOf } from "../model/pieces.ts";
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
  /** The ends of bookmarks that stand before and behind a paragraph's content, or one of its pieces. */
  readonly marksAround: (place: XmlElement) => readonly [before: Leaf[], behind: Leaf[]];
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
  const names = new Map<string, string>();
  const marks = new Map<XmlElement, readonly [before: Leaf[], behind: Leaf[]]>();
  const marksAround = (place: XmlElement) => marks.get(place) ?? ([[], []] as const);

  function bookmarkAround([first, last]: Place): string {
    const id = newId();
    const [start, end] = newBookmark(id, hiddenBookmarkName(id)).map(markerLeaf) as [Leaf, Leaf];
    const [before, behind] = marksAround(first);
    marks.set(first, [[...before, start], behind]);
    const [inner, after] = marksAround(last);
    marks.set(last, [inner, [end, ...after]]);
    return hiddenBookmarkName(id);
  }

  const referring = [...paragraphs, ...notes.flatMap((note) => paragraphsOf(note))];
  const open = referring
    .flatMap((paragraph) => computedFieldsIn(paragraph).map((field) => ({ ...field, paragraph })))
    .filter(({ isOpen, isDeleted }) => isOpen && !isDeleted);
  const fields = new Map<XmlElement, XmlElement>();
  const show = ({ result }: ComputedField, code: string) => {
    const field = element("w:fldSimple", { "w:instr": ` ${code} ` });
    for (const piece of result) fields.set(piece.element, field);
  };
  for (const field of open) {
    const name = captionNameIn(field, field.paragraph);
    if (name) show(field, `SEQ ${name} \\* ARABIC`);
  }
  const captions = new Set(fields.keys());
  for (const field of open) {
    const { keyword, target = "", switches } = field.instruction;
    const name = target.toLowerCase();
    const clause = clauses.get(name);
    const scope = keyword === "ref" ? NUMBERS.find((each) => switches.has(each)) : undefined;
    const place = clause && placeOf(field.instruction, clause, captions);
    if (!place) continue;
    const key = `${scope ? "number" : keyword} ${name}`;
    const bookmark = names.get(key) ?? bookmarkAround(place);
    names.set(key, bookmark);
    show(field, `${keyword.toUpperCase()} ${bookmark}${scope ? ` \\${scope}` : ""} \\h`);
  }
  return { fields, marksAround };
}

/** The first and the last of the pieces that a reference repeats or counts, or twice their paragraph. */
type Place = readonly [first: XmlElement, last: XmlElement];

/** What a reference leads to in a paragraph. One that repeats words needs no field, unless they count a caption. */
function placeOf(
  { keyword, target = "", switches }: Instruction,
  clause: XmlElement,
  captions: ReadonlySet<XmlElement>,
): Place | undefined {
  const pieces = bookmarkedPieces(clause, target.toLowerCase()) ?? [];
  const elements = pieces.map((piece) => piece.element);
  if (keyword === "noteref") {
    const mark = elements.find(({ name }) => NOTE_REFERENCES.has(name));
    return mark && [mark, mark];
  }
  if (keyword !== "ref") return undefined;
  if (NUMBERS.some((each) => switches.has(each))) return [clause, clause];
  const isPlain = [...switches.keys()].every((each) => each === "h" || each === "*");
  return isPlain && elements.some((each) => captions.has(each))
    ? [elements[0]!, elements.at(-1)!]
    : undefined;
}

/** The name under which a field counts a caption, if one reads it there, such as "Table". */
function captionNameIn({ instruction }: ComputedField, caption: XmlElement): string | undefined {
  const { keyword, target = "", hasMoreTargets, switches } = instruction;
  const isPlain = !hasMoreTargets && [...switches.keys()].every((each) => each === "*");
  if (keyword !== "seq" || !isPlain || !hasKnownFormat(instruction)) return undefined;
  const isCounted = (numberFormatIn(instruction) ?? "decimal") === "decimal";
  const isRead = /^\p{L}+$/u.test(target) && plainTextOf(caption).includes(target);
  return isCounted && isRead ? target : undefined;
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

import { paragraphsOf } from "../model/blocks.ts";
import { relatedPart, storyPartsOf } from "../model/parts.ts";
import {
  deletionOf,
  type Leaf,
  liveTextOf,
  OBJECT_CHARACTER,
  type Piece,
  piecesOf,
} from "../model/pieces.ts";
import { NOTE_REFERENCES, type NoteKind, noteOf } from "../model/stories.ts";
import { type PackageState, partXml, withPartXml } from "../package/package.ts";
import {
  cached,
  descendants,
  element,
  mapChildren,
  withAttributes,
  type XmlElement,
} from "../xml/tree.ts";
import type { Editing } from "./editing.ts";
import { contentOfText, withLeaves } from "./leaves.ts";
import type { Excerpt } from "./moved-ranges.ts";

/** Removes from `after` the notes whose references were in `before` and are gone. */
export function withoutOrphanedNotes(before: PackageState, after: PackageState): PackageState {
  const parts = ["footnotes", "endnotes"].flatMap((kind) => relatedPart(after, kind) ?? []);
  if (parts.length === 0 || before === after) return after;
  const orphans = referencedNotes(before).difference(referencedNotes(after));
  if (orphans.size === 0) return after;
  const isOrphan = ({ name, attributes }: XmlElement) =>
    orphans.has(`${name}Reference ${attributes["w:id"]}`);
  return parts.reduce(
    (state, part) =>
      withPartXml(
        state,
        part,
        mapChildren(partXml(state, part)!, (note) => (isOrphan(note) ? [] : note)),
      ),
    after,
  );
}

/**
 * Numbers the notes in the order of their references, as word processors do. Some of them find a note by its
 * place in that order, and would show it at another reference.
 */
export function withNotesInOrder(state: PackageState): PackageState {
  const references = [...referencedNotes(state)];
  const idOf = (reference: string) => Number(reference.split(" ")[1]);
  const ids = new Map(
    [...NOTE_REFERENCES.keys()].flatMap((name) => {
      const ofKind = references.filter((each) => each.startsWith(name) && idOf(each) > 0);
      const inOrder = ofKind.map(idOf).toSorted((a, b) => a - b);
      return ofKind.flatMap((each, index) =>
        idOf(each) === inOrder[index] ? [] : [[each, String(inOrder[index])] as const],
      );
    }),
  );
  if (ids.size === 0) return state;
  const numbered = (each: XmlElement, reference: string) => {
    const id = ids.get(`${reference} ${each.attributes["w:id"]}`);
    return id ? withAttributes(each, { "w:id": id }) : each;
  };
  const visit = (each: XmlElement): XmlElement => {
    if (NOTE_REFERENCES.has(each.name)) return numbered(each, each.name);
    const isWithout = each.name === "w:p" && referencesIn(each).length === 0;
    return isWithout ? each : mapChildren(each, visit);
  };
  const { name, root } = storyPartsOf(state)[0]!;
  const notes = ["footnotes", "endnotes"].flatMap((kind) => relatedPart(state, kind) ?? []);
  return notes.reduce(
    (changed, part) => {
      const all = mapChildren(partXml(state, part)!, (note) =>
        numbered(note, `${note.name}Reference`),
      );
      return withPartXml(changed, part, all);
    },
    withPartXml(state, name, visit(root)),
  );
}

/**
 * The paragraphs and tables of an excerpt that is put into a note. Notes can't have notes, so the words of each stand
 * in brackets in the place of its first reference.
 */
export function withNotesInBrackets({ state, blocks }: Excerpt, editing: Editing): XmlElement[] {
  const run = element("w:r");
  const written = new Set<XmlElement>();
  const wordsOf = ({ type, element: { attributes }, wrappers }: Piece): Leaf[] => {
    const note = noteOf(state, type as NoteKind, attributes["w:id"]);
    if (!note || written.has(note)) return [];
    written.add(note);
    const words = paragraphsOf(note).map(liveTextOf).join(" ").trim();
    const content = contentOfText(words && ` (${words.replaceAll(OBJECT_CHARACTER, "")})`);
    return content.map((each) => ({ ...each, run, wrappers }));
  };
  const visit = (each: XmlElement): XmlElement => {
    if (each.name !== "w:p") return mapChildren(each, visit);
    if (referencesIn(each).length === 0) return each;
    const leaves = piecesOf(each).flatMap((piece) =>
      NOTE_REFERENCES.has(piece.element.name) && !deletionOf(piece) ? wordsOf(piece) : piece,
    );
    return withLeaves(each, leaves, editing);
  };
  return blocks.map(visit);
}

const referencedNotes = cached((state: PackageState): Set<string> => {
  const paragraphs = descendants(storyPartsOf(state)[0]!.root, ({ name }) => name === "w:p");
  return new Set(paragraphs.flatMap(referencesIn));
});

const referencesIn = cached((paragraph: XmlElement): string[] =>
  descendants(paragraph, ({ name }) => NOTE_REFERENCES.has(name)).map(
    ({ name, attributes }) => `${name} ${attributes["w:id"]}`,
  ),
);

import type { PackageState } from "../package/package.ts";
import { child, type XmlElement } from "../xml/tree.ts";
import { blocksOf, sectionOf, shownParagraphsIn } from "./blocks.ts";
import { formatNumber } from "./number-formats.ts";
import { bodyOf, relatedXml } from "./parts.ts";
import { type Piece, piecesOf } from "./pieces.ts";
import { isTrue, propertyValue } from "./properties.ts";
import { NOTE_REFERENCES, type NoteKind, noteOf } from "./stories.ts";

/** A note, with its number as it is shown. */
export interface NumberedNote {
  readonly note: XmlElement;
  readonly number: string;
}

/** Numbers the notes of a story in reading order. */
export interface NoteCounter {
  /** Returns the number of the next reference, which is empty where the text has a mark of its own. */
  count(reference: Piece): string;
  /** Must be called where a section ends, since the numbers may start anew there. */
  endSection(): void;
  /** Whether the numbers start anew on each page, which only word processors can tell. */
  isByPage(kind: NoteKind): boolean;
  /** The notes of a kind whose references have been counted, each once. */
  counted(kind: NoteKind): NumberedNote[];
}

const USUAL_FORMATS = { footnote: "decimal", endnote: "lowerRoman" };

/** Starts counting at the first of these sections. Numbers that start anew on each page run on. */
export function createNoteCounter(
  state: PackageState,
  sections: readonly (XmlElement | undefined)[],
): NoteCounter {
  let section = 0;
  const rule = (kind: NoteKind, name: string) =>
    [sections[section], relatedXml(state, "settings")]
      .map((owner) => propertyValue(child(owner, `w:${kind}Pr`), name))
      .find(Boolean);
  const start = (kind: NoteKind) => Number(rule(kind, "w:numStart") ?? 1);
  const next = { footnote: start("footnote"), endnote: start("endnote") };
  const notes = { footnote: new Map<XmlElement, string>(), endnote: new Map<XmlElement, string>() };
  return {
    isByPage: (kind) => rule(kind, "w:numRestart") === "eachPage",
    counted: (kind) => [...notes[kind]].map(([note, number]) => ({ note, number })),
    count({ type, element: { attributes } }) {
      const kind = type as NoteKind;
      const number = isTrue(attributes["w:customMarkFollows"])
        ? ""
        : formatNumber(next[kind]++, rule(kind, "w:numFmt") ?? USUAL_FORMATS[kind]);
      const note = noteOf(state, kind, attributes["w:id"]);
      if (note && !notes[kind].has(note)) notes[kind].set(note, number);
      return number;
    },
    endSection() {
      section++;
      for (const kind of ["footnote", "endnote"] as const)
        if (rule(kind, "w:numRestart") === "eachSect") next[kind] = start(kind);
    },
  };
}

/** The numbers of the notes of a body, as far as they are known, by the elements that refer to them. */
export function noteNumbersOf(state: PackageState): ReadonlyMap<XmlElement, string> {
  const body = bodyOf(state);
  const paragraphs = shownParagraphsIn(blocksOf(body));
  const sections = paragraphs.flatMap((each) => sectionOf(each) ?? []);
  const notes = createNoteCounter(state, [...sections, child(body, "w:sectPr")]);
  const numbers = new Map<XmlElement, string>();
  for (const paragraph of paragraphs) {
    for (const piece of piecesOf(paragraph)) {
      const kind = NOTE_REFERENCES.get(piece.element.name);
      const number = kind && notes.count(piece);
      if (number && !notes.isByPage(kind)) numbers.set(piece.element, number);
    }
    if (sectionOf(paragraph)) notes.endSection();
  }
  return numbers;
}

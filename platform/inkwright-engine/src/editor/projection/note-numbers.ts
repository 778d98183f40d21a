import { formatNumber } from "../../model/number-formats.ts";
import { relatedXml } from "../../model/parts.ts";
import type { Piece } from "../../model/pieces.ts";
import { isTrue, propertyValue } from "../../model/properties.ts";
import type { NoteKind } from "../../model/stories.ts";
import type { PackageState } from "../../package/package.ts";
import { child, type XmlElement } from "../../xml/tree.ts";

/** A reference to a note, with its number as it is shown. */
export interface NumberedReference {
  readonly noteId: string | undefined;
  readonly number: string;
}

/** Numbers the notes of a story in reading order. */
export interface NoteCounter {
  /** Returns the number of the next reference, which is empty where the text has a mark of its own. */
  count(reference: Piece): string;
  /** Must be called where a section ends, since the numbers may start anew there. */
  endSection(): void;
  /** The references counted so far. */
  readonly references: Record<NoteKind, NumberedReference[]>;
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
  const references: NoteCounter["references"] = { footnote: [], endnote: [] };
  return {
    references,
    count({ type, element: { attributes } }) {
      const kind = type as NoteKind;
      const number = isTrue(attributes["w:customMarkFollows"])
        ? ""
        : formatNumber(next[kind]++, rule(kind, "w:numFmt") ?? USUAL_FORMATS[kind]);
      references[kind].push({ noteId: attributes["w:id"], number });
      return number;
    },
    endSection() {
      section++;
      for (const kind of ["footnote", "endnote"] as const)
        if (rule(kind, "w:numRestart") === "eachSect") next[kind] = start(kind);
    },
  };
}

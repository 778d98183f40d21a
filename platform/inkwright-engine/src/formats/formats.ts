/*
 * Turns files of several formats into one package state and writes that state out again. DOCX,
 * plain text and pictures become a state directly, while ODT, RTF and Markdown are first read into
 * an outline. For these the import at once writes the new state back in the source format and
 * compares the bytes, which decides whether export to that format will be refused later. The table
 * of writers therefore serves both directions, and its writers must give the same bytes for the
 * same state. State and lossy format have to stay together between import and export, because the
 * export relies on both.
 */
import { asReadNow } from "../edits/after-edit.ts";
import { withFieldsRenewed } from "../edits/field-renewal.ts";
import { revisionsOf } from "../model/revisions.ts";
import {
  hasPart,
  type PackageState,
  packageBytes,
  readPackage,
  withFileOf,
} from "../package/package.ts";
import { decodeText } from "../xml/parse.ts";
import { asPlainDocument, checkedDocument } from "./docx.ts";
import { withNumbersKept } from "./kept-numbers.ts";
import { documentOfImage, documentOfOutline, documentOfText } from "./new-document.ts";
import { readOdt } from "./odt-reader.ts";
import { writeOdt } from "./odt-writer.ts";
import type { OutlineBlock } from "./outline.ts";
import { outlineOf } from "./outline-reader.ts";
import type { FontFinder } from "./pdf-fonts.ts";
import { withPlacesNamed } from "./places.ts";
import { printedDocumentOf } from "./printed-document.ts";
import { readRtf } from "./rtf-reader.ts";
import { writeRtf } from "./rtf-writer.ts";

/** The formats that a document can be exported in. */
export type ExportFormat = "docx" | "rtf" | "odt" | "markdown" | "pdf";

/**
 * An imported document and, if the import lost content, the source format, to which it must not be
 * exported.
 */
export interface Imported {
  readonly state: PackageState;
  /**
   * Null puts no format out of bounds. It is null for DOCX, text and pictures, and for an outline
   * format when the file was reproduced byte for byte.
   */
  readonly lossyFormat: ExportFormat | null;
}

/**
 * Of the writers below, PDF alone makes use of the font finder, so the others can be called with
 * one that finds nothing.
 */
type Writer = (state: PackageState, findFont: FontFinder) => Uint8Array | Promise<Uint8Array>;

/** The outline for copies without pages, in which a link can lead to a place in the text. */
function copiedOutline(state: PackageState): OutlineBlock[] {
  return withPlacesNamed(withNumbersKept(outlineOf(state)));
}

/**
 * DOCX is missing because it is the package itself and needs no conversion. The keys are also the
 * list that a requested format is checked against at run time.
 */
const WRITERS: Record<Exclude<ExportFormat, "docx">, { label: string; write: Writer }> = {
  rtf: { label: "RTF", write: (state) => writeRtf(copiedOutline(state)) },
  odt: { label: "ODT", write: (state) => writeOdt(copiedOutline(state)) },
  markdown: {
    label: "Markdown",
    // The module is loaded on first use, so the other formats don't pay for it; the PDF writer is
    // treated the same way.
    write: async (state) => (await import("./markdown.ts")).writeMarkdown(copiedOutline(state)),
  },
  pdf: {
    label: "PDF",
    // PDF has pages, so it starts from the printed document and not from the outline that the
    // other copies share.
    write: async (state, findFont) =>
      (await import("./pdf-writer.ts")).writePdf(printedDocumentOf(state), findFont),
  },
};

/** Reads a file in the format that its extension names, or else detects it from the first bytes. */
export async function importFile(bytes: Uint8Array, extension: string): Promise<Imported> {
  // Expects the extension in small letters and without its dot; other spellings end in the default
  // case and are judged by their bytes.
  switch (extension) {
    case "docx":
    case "docm":
    case "dotx":
      return whole(asPlainDocument(checkedDocument(readPackage(bytes))));
    case "odt":
      // The numbers that the reader found become text, as in "I.01 Amount", so they don't depend
      // on list definitions that the new document lacks. The source bytes go along for the
      // comparison.
      return fromOutline(withNumbersKept(readOdt(readPackage(bytes))), "odt", bytes);
    case "rtf":
      return fromOutline(withNumbersKept(readRtf(bytes)), "rtf", bytes);
    case "md":
    case "markdown":
      return fromOutline(
        (await import("./markdown.ts")).readMarkdown(textOf(bytes)),
        "markdown",
        bytes,
      );
    case "txt":
      return whole(documentOfText(textOf(bytes)));
    case "png":
    case "jpg":
    case "jpeg":
    case "gif":
    case "bmp":
    case "webp":
      return whole(documentOfImage(bytes));
    default:
      // Recurses once at most, since the detected extension is one of docx, odt, rtf and txt,
      // which have cases of their own.
      return importFile(bytes, sniffedExtension(bytes));
  }
}

/** For places that can't read the fonts of the machine. */
export const noFonts: FontFinder = async () => undefined;

/**
 * Writes a document. Refuses the format whose import lost content, and any format but DOCX while
 * tracked changes are pending.
 */
export async function exportFile(
  { state, lossyFormat }: Imported,
  format: ExportFormat,
  findFont: FontFinder,
): Promise<Uint8Array> {
  // Comes before the checks, so a DOCX copy can be had with changes pending and after a lossy
  // import, as the messages below advise. The slice gives callers an array of their own to alter.
  if (format === "docx") return packageBytes(state).slice();
  // Callers at run time aren't bound by the type. An own key is required, so that an inherited
  // name such as "toString" is refused too, and this must precede the lookup.
  if (!Object.hasOwn(WRITERS, format))
    throw new Error(`There is no export format ${JSON.stringify(format)}.`);
  const { label, write } = WRITERS[format];
  if (format === lossyFormat) {
    throw new Error(
      `This document can't be written back as ${label}, because the file holds things that would be lost; save it as a new DOCX file instead.`,
    );
  }
  if (revisionsOf(state).length > 0) {
    throw new Error(
      `This document can't be written as ${label} while tracked changes are pending; accept or reject them first, in a DOCX copy if this one is read-only. To accept all at once, select the whole text in the editor, right-click it and choose "Accept All Changes".`,
    );
  }
  // The renewed fields go into the copy alone; the caller's state is not replaced.
  return write(withFieldsRenewed(state, "copy"), findFont);
}

function whole(state: PackageState): Imported {
  return { state: withFileOf(asReadNow(state), state), lossyFormat: null };
}

/**
 * Finds losses by trial instead of by tracking them in the readers. "See ![the site](a.png)" is
 * read as "See the site" and written without the picture, so the bytes differ and Markdown becomes
 * the lossy format. A mere difference in notation counts as a loss as well, which errs on the side
 * of refusing.
 */
async function fromOutline(
  outline: OutlineBlock[],
  format: keyof typeof WRITERS,
  source: Uint8Array,
): Promise<Imported> {
  const state = documentOfOutline(outline);
  // Calls the writer directly, without the refusals and the renewal of fields in the export. Its
  // callers pass outline formats, which need no fonts.
  const again = await WRITERS[format].write(state, noFonts);
  // The lengths must be compared too, because a copy that is merely the beginning of the source
  // would pass the check by bytes.
  const isWhole =
    again.length === source.length && again.every((byte, index) => byte === source[index]);
  return { state, lossyFormat: isWhole ? null : format };
}

function textOf(bytes: Uint8Array): string {
  const text = decodeText(bytes);
  // A zero character is the sign of binary data here, which catches pictures and other files that
  // were taken for text for want of a better match.
  if (text.includes("\0")) throw new Error("it is not text, nor in a format that can be read");
  return text;
}

function sniffedExtension(bytes: Uint8Array): string {
  const start = String.fromCharCode(...bytes.subarray(0, 5));
  // ODT and DOCX are both ZIP packages with the same first bytes, so a part that ODT has must tell
  // them apart.
  if (start.startsWith("PK\x03\x04"))
    return hasPart(readPackage(bytes), "content.xml") ? "odt" : "docx";
  return start === "{\\rtf" ? "rtf" : "txt";
}

/**
 * Some programs put a blank line, a byte-order mark or the commands of a print job before the header.
 */
const HEADER_REGEX = /^(?:\xef\xbb\xbf|\x1b%-12345X@PJL[^%]*)?[\0\s]*%PDF-/;
const HEADER_WINDOW = 1024;
const SIGNATURE_LENGTH = "%PDF-".length;

/**
 * How far a cross-reference section may lie from where it should be. Bytes that were added or lost in
 * an editor or on the way keep no reader from opening a file.
 */
const TOLERANCE = 32;
const DICTIONARY_WINDOW = 1024;
const SECTION_START_REGEX = /(?<!start)xref\b|\b\d+\s+\d+\s+obj\b/g;
const LATIN1 = new TextDecoder("latin1");
const STREAM_REGEX = /^\d+\s+\d+\s+obj\b(?:(?!endobj).)*?\/Type\s*\/XRef\b/s;

/** Where a PDF's header begins, from which its offsets count; -1 when the bytes are no PDF. */
export function pdfHeaderOffset(file: Uint8Array): number {
  const header = HEADER_REGEX.exec(latin1(file, 0, HEADER_WINDOW));
  return header ? header[0].length - SIGNATURE_LENGTH : -1;
}

/** A cross-reference section, which begins at `offset`. */
export interface PdfSection {
  kind: "table" | "stream";
  offset: number;
}

/** The section that begins at the offset or close to it, if the closest one holds cross-references. */
export function crossReferencesNear(file: Uint8Array, offset: number): PdfSection | undefined {
  const start = Math.max(0, offset - TOLERANCE);
  const around = latin1(file, start, offset + 2 * TOLERANCE);
  const sections = Array.from(around.matchAll(SECTION_START_REGEX), ({ 0: found, index }) => ({
    kind: found === "xref" ? ("table" as const) : ("stream" as const),
    offset: start + index,
  }));
  const distance = (section: PdfSection) => Math.abs(section.offset - offset);
  const [nearest] = sections.sort((a, b) => distance(a) - distance(b));
  if (nearest?.kind !== "stream") return nearest;
  const dictionary = latin1(file, nearest.offset, nearest.offset + DICTIONARY_WINDOW);
  return STREAM_REGEX.test(dictionary) ? nearest : undefined;
}

/** A part of a file as text, one character for each byte. */
export function latin1(file: Uint8Array, start: number, end = file.length): string {
  return LATIN1.decode(file.subarray(start, end));
}

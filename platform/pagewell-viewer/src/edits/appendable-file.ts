import { crossReferencesNear, latin1, pdfHeaderOffset } from "@kyr/node-kit/pdf-structure.ts";

/** A file in the form that pdf.js needs in order to append a revision that every reader follows. */
export interface AppendableFile {
  /** Where the header begins. pdf.js writes offsets that count from there, but are too high by it. */
  start: number;
  /** The file from its header on, with a correct reference to its objects and a whole ending. */
  bytes: Uint8Array;
}

const STARTXREF = "startxref";

/** Prepares a copy of the file. Returns null when its objects can't be referred to. */
export function appendableFile(file: Uint8Array): AppendableFile | null {
  const start = pdfHeaderOffset(file);
  if (start < 0) return null;
  const body = file.subarray(start);
  const startxref = lastOffsetOf(STARTXREF, body);
  const reference = /^startxref\s*(\d+)/.exec(latin1(body, startxref, startxref + 64));
  const section = reference && crossReferencesNear(body, Number(reference[1]));
  if (!section) return null;
  const digits = String(section.offset).padStart(reference[1]!.length, "0");
  if (digits.length > reference[1]!.length) return null;

  const missing = missingEnding(latin1(body, startxref));
  const bytes = new Uint8Array(body.length + missing.length);
  bytes.set(body);
  bytes.set(new TextEncoder().encode(digits), startxref + reference[0].length - digits.length);
  bytes.set(new TextEncoder().encode(missing), body.length);
  return { start, bytes };
}

/**
 * What a file lacks at its end to stay a revision of its own: the end marker, or the last line end.
 * pdf.js adds that one, which would count as the original's unless a blank comes before it.
 */
function missingEnding(end: string): string {
  if (!end.includes("%%EOF")) return "\n%%EOF";
  return /[\r\n]$/.test(end) ? "" : " ";
}

/** Where a text last begins in a file; -1 when it doesn't. */
function lastOffsetOf(text: string, file: Uint8Array): number {
  const first = text.charCodeAt(0);
  let offset = file.lastIndexOf(first);
  while (offset > 0 && latin1(file, offset, offset + text.length) !== text) {
    offset = file.lastIndexOf(first, offset - 1);
  }
  return offset > 0 ? offset : -1;
}

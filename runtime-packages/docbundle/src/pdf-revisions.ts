import { createHash } from "node:crypto";
import { crossReferencesNear, pdfHeaderOffset } from "@kyr/node-kit/pdf-structure.ts";
import { MalformedPdfError, NotAPdfError } from "./errors.ts";

const EOF_MARKER = "%%EOF";
const STARTXREF_MARKER = "startxref";
/** How far before its end-of-file marker a revision may name its cross-reference section. */
const STARTXREF_LOOKBACK = 2048;
const TRAILER = "trailer";
const TRAILER_REGEX = /\btrailer\b/;

/**
 * An earlier state of a PDF, or its present one. A PDF that was saved incrementally holds each of
 * its states as a prefix of its bytes.
 */
export interface PdfRevision {
  /** The length of the prefix, in bytes. */
  endOffset: number;
  /** The same number, as the size of the file that the revision was. */
  size: number;
  /** Lowercase SHA-256 hex of the prefix. */
  hash: string;
}

/** Whether the bytes begin with a PDF's signature, which white space may precede. */
export function isPdf(bytes: Uint8Array): boolean {
  return pdfHeaderOffset(bytes) >= 0;
}

/**
 * The number of a PDF's current version. Undefined for other files, and for a PDF that can be read
 * but is too damaged to tell its revisions apart.
 */
export function currentPdfVersion(bytes: Uint8Array): number | undefined {
  return (isPdf(bytes) && listRevisions(bufferOf(bytes)).length) || undefined;
}

/**
 * The revisions of a PDF, oldest first; the last is its present state. Bytes after the last valid
 * end-of-file marker belong to none. Takes time in proportion to the size of the file, however many
 * revisions it has and whatever it claims about itself.
 */
export function enumeratePdfRevisions(bytes: Uint8Array): PdfRevision[] {
  if (!isPdf(bytes)) throw new NotAPdfError("bytes do not start with the %PDF- signature");
  const revisions = listRevisions(bufferOf(bytes));
  if (revisions.length > 0) return revisions;
  throw new MalformedPdfError("no %PDF- boundary in these bytes validated as a revision");
}

function listRevisions(file: Buffer): PdfRevision[] {
  const header = pdfHeaderOffset(file);
  const lastTrailerBefore = lastBefore(trailerWords(file));
  const prefixHash = createHash("sha256");
  const revisions: PdfRevision[] = [];
  let hashed = 0;
  for (const startxref of occurrences(file, STARTXREF_MARKER)) {
    const { marker, endOffset } = endOfRevision(file, startxref);
    const target = findStartxrefOffset(file, startxref, marker);
    if (target === null || header + target >= marker) continue;
    const section = crossReferencesNear(file, header + target);
    if (!section || (section.kind === "table" && lastTrailerBefore(marker) < section.offset)) {
      continue;
    }
    prefixHash.update(file.subarray(hashed, endOffset));
    hashed = endOffset;
    revisions.push({ endOffset, size: endOffset, hash: prefixHash.copy().digest("hex") });
  }
  return revisions;
}

/** The end-of-file marker after "startxref", and what ends with it: the whole file if it was cut off. */
function endOfRevision(file: Buffer, startxref: number): { marker: number; endOffset: number } {
  const end = startxref + STARTXREF_LOOKBACK + EOF_MARKER.length;
  const distance = file.subarray(startxref, end).indexOf(EOF_MARKER, 0, "latin1");
  if (distance < 0) return { marker: file.length, endOffset: file.length };
  const marker = startxref + distance;
  return { marker, endOffset: skipLineEnd(file, marker + EOF_MARKER.length) };
}

/** The file as it was at a revision: a view of the same bytes. */
export function sliceRevision(bytes: Uint8Array, revision: PdfRevision): Uint8Array {
  return bytes.subarray(0, revision.endOffset);
}

/** The offset that stands between "startxref" and the end-of-file marker, or null. */
function findStartxrefOffset(file: Buffer, startxref: number, marker: number): number | null {
  if (marker - startxref > STARTXREF_LOOKBACK) return null;
  const between = file.toString("latin1", startxref + STARTXREF_MARKER.length, marker);
  const operand = between.replace(/%.*/g, "").trim();
  return /^\d+$/.test(operand) ? Number(operand) : null;
}

function skipLineEnd(file: Buffer, offset: number): number {
  if (startsWith(file, "\r\n", offset)) return offset + 2;
  return startsWith(file, "\n", offset) || startsWith(file, "\r", offset) ? offset + 1 : offset;
}

function* occurrences(file: Buffer, text: string): Generator<number> {
  const needle = Buffer.from(text, "latin1");
  let offset = file.indexOf(needle);
  while (offset !== -1) {
    yield offset;
    offset = file.indexOf(needle, offset + needle.length);
  }
}

function* trailerWords(file: Buffer): Generator<number> {
  for (const offset of occurrences(file, TRAILER)) {
    const around = file.toString("latin1", offset - 1, offset + TRAILER.length + 1);
    if (TRAILER_REGEX.test(around)) yield offset;
  }
}

/**
 * Returns the last of some rising offsets that lies before a limit, -1 without one. It is asked
 * with rising limits, so the file is searched once in all.
 */
function lastBefore(offsets: Generator<number>): (limit: number) => number {
  let last = -1;
  let next: IteratorResult<number> | undefined;
  return (limit) => {
    next ??= offsets.next();
    while (!next.done && next.value < limit) {
      last = next.value;
      next = offsets.next();
    }
    return last;
  };
}

function startsWith(file: Buffer, text: string, offset: number): boolean {
  return file.toString("latin1", offset, offset + text.length) === text;
}

function bufferOf(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

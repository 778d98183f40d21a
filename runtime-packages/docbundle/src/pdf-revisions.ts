import { createHash } from "node:crypto";
import { MalformedPdfError, NotAPdfError } from "./errors.ts";

const PDF_SIGNATURE = "%PDF-";
const EOF_MARKER = "%%EOF";
const STARTXREF_MARKER = "startxref";
const XREF_MARKER = "xref";
/** How far before its end-of-file marker a revision may name its cross-reference section. */
const STARTXREF_LOOKBACK = 2048;
const OBJECT_HEADER_WINDOW = 32;
const XREF_STREAM_DICT_WINDOW = 1024;
const TRAILER = "trailer";
const TRAILER_REGEX = /\btrailer\b/;
const OBJECT_HEADER_REGEX = /^\d+\s+\d+\s+obj\b/;
const XREF_STREAM_TYPE_REGEX = /\/Type\s*\/XRef\b/;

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

export function isPdf(bytes: Uint8Array): boolean {
  return startsWith(bufferOf(bytes), PDF_SIGNATURE, 0);
}

/**
 * The revisions of a PDF, oldest first; the last is its present state. Bytes after the last valid
 * end-of-file marker belong to none. Takes time in proportion to the size of the file, however many
 * revisions it has and whatever it claims about itself.
 */
export function enumeratePdfRevisions(bytes: Uint8Array): PdfRevision[] {
  if (!isPdf(bytes)) throw new NotAPdfError("bytes do not start with the %PDF- signature");
  const file = bufferOf(bytes);
  const lastStartxrefBefore = lastBefore(occurrences(file, STARTXREF_MARKER));
  const lastTrailerBefore = lastBefore(trailerWords(file));
  const prefixHash = createHash("sha256");
  const revisions: PdfRevision[] = [];
  let hashed = 0;
  for (const marker of occurrences(file, EOF_MARKER)) {
    const target = findStartxrefOffset(file, lastStartxrefBefore(marker), marker);
    if (target === null || target >= marker) continue;
    const isValid = startsWith(file, XREF_MARKER, target)
      ? lastTrailerBefore(marker) >= target
      : isXrefStream(file, target);
    if (!isValid) continue;
    const endOffset = skipLineEnd(file, marker + EOF_MARKER.length);
    prefixHash.update(file.subarray(hashed, endOffset));
    hashed = endOffset;
    revisions.push({ endOffset, size: endOffset, hash: prefixHash.copy().digest("hex") });
  }
  if (revisions.length === 0) {
    throw new MalformedPdfError("no %PDF- boundary in these bytes validated as a revision");
  }
  return revisions;
}

/** The file as it was at a revision: a view of the same bytes. */
export function sliceRevision(bytes: Uint8Array, revision: PdfRevision): Uint8Array {
  return bytes.subarray(0, revision.endOffset);
}

/** The offset that stands alone between "startxref" and the end-of-file marker, or null. */
function findStartxrefOffset(file: Buffer, startxref: number, marker: number): number | null {
  if (startxref < 0 || startxref < marker - STARTXREF_LOOKBACK) return null;
  const operand = file.toString("latin1", startxref + STARTXREF_MARKER.length, marker).trim();
  return /^\d+$/.test(operand) ? Number(operand) : null;
}

function isXrefStream(file: Buffer, offset: number): boolean {
  const start = file.toString("latin1", offset, offset + XREF_STREAM_DICT_WINDOW);
  return (
    OBJECT_HEADER_REGEX.test(start.slice(0, OBJECT_HEADER_WINDOW)) &&
    XREF_STREAM_TYPE_REGEX.test(start)
  );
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

import type { PDFDocumentProxy } from "pdfjs-dist";

/** Why a PDF cannot be annotated. */
export interface Restriction {
  /** One sentence for the person. */
  reason: string;
  /** Whether its form may still be filled in. */
  allowsFields: boolean;
}

/** For a file whose trial write has failed. */
export const UNWRITABLE: Restriction = {
  reason: "This PDF is read-only because changes cannot be saved to it.",
  allowsFields: false,
};

const DAMAGED: Restriction = {
  reason: "This PDF is read-only because the file is damaged.",
  allowsFields: false,
};

/** Bits of the permissions in a PDF's encryption dictionary. */
const MAY_ANNOTATE = 0x20;
const MAY_FILL_FORMS = 0x100;

/** How far from its end a file may name its cross-reference section. */
const TAIL_LENGTH = 4096;

/** What keeps a file from being edited, or null. `document` was opened from the bytes. */
export async function restrictionOf(
  bytes: Uint8Array,
  document: PDFDocumentProxy,
): Promise<Restriction | null> {
  if (!canBeAppendedTo(bytes)) return DAMAGED;
  const permissions = await document.getPermissions();
  if (!permissions || permissions.has(MAY_ANNOTATE)) return null;
  return permissions.has(MAY_FILL_FORMS)
    ? { reason: "The author of this PDF allows only filling in its form.", allowsFields: true }
    : { reason: "This PDF is read-only because its author forbids changes.", allowsFields: false };
}

/**
 * Whether the file starts with its header and its last cross-reference offset is valid. An appended
 * revision relies on both.
 */
function canBeAppendedTo(bytes: Uint8Array): boolean {
  const text = (start: number, length: number) =>
    new TextDecoder("latin1").decode(bytes.subarray(start, start + length));
  if (text(0, 5) !== "%PDF-") return false;
  const tail = text(Math.max(0, bytes.length - TAIL_LENGTH), TAIL_LENGTH);
  const offset = /^startxref\s*(\d+)/.exec(tail.slice(tail.lastIndexOf("startxref")))?.[1];
  if (offset === undefined) return false;
  return /^\s*(?:xref\b|\d+\s+\d+\s+obj\b(?:(?!endobj).)*?\/Type\s*\/XRef\b)/s.test(
    text(Number(offset), TAIL_LENGTH),
  );
}

import type { PDFDocumentProxy } from "pdfjs-dist";
import { appendableFile } from "./appendable-file.ts";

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

/** pdf.js draws such a form, but names its fields anew each time it opens the file. */
const XFA_FORM: Restriction = {
  reason: "This PDF is read-only because its form is of an old kind (XFA).",
  allowsFields: false,
};

/** Bits of the permissions in a PDF's encryption dictionary. */
const MAY_ANNOTATE = 0x20;
const MAY_FILL_FORMS = 0x100;

/** By the level of changes that the author's certificate allows. Other signatures allow all. */
const BY_CERTIFICATE: Record<number, Restriction> = {
  1: {
    reason: "This PDF is read-only because any change would break its certificate.",
    allowsFields: false,
  },
  2: {
    reason: "The certificate of this PDF allows only filling in its form.",
    allowsFields: true,
  },
};

/** What keeps a file from being edited, or null. `document` was opened from the bytes. */
export async function restrictionOf(
  bytes: Uint8Array,
  document: PDFDocumentProxy,
): Promise<Restriction | null> {
  if (document.isPureXfa) return XFA_FORM;
  if (!appendableFile(bytes)) return DAMAGED;
  const signatures = ((await document.getSignatures()) ?? []) as { allowedChanges: number }[];
  const levels = signatures.map(({ allowedChanges }) => allowedChanges);
  const byCertificate = BY_CERTIFICATE[Math.min(...levels)] ?? null;
  if (byCertificate?.allowsFields === false) return byCertificate;
  const permissions = await document.getPermissions();
  if (!permissions || permissions.has(MAY_ANNOTATE)) return byCertificate;
  return permissions.has(MAY_FILL_FORMS)
    ? { reason: "The author of this PDF allows only filling in its form.", allowsFields: true }
    : { reason: "This PDF is read-only because its author forbids changes.", allowsFields: false };
}

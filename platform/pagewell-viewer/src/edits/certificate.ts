import { latin1 } from "@kyr/node-kit/pdf-structure.ts";
import type { PDFDocumentProxy } from "pdfjs-dist";

/** What may be changed in a certified PDF without a loss of its certificate. */
export type CertifiedChanges = "none" | "fields" | "all";

const CHANGES = { 1: "none", 2: "fields", 3: "all" } as const;

/** How much of a signature's dictionary is read on each side of its value. */
const DICTIONARY_WINDOW = 16_384;

/** What the author's certificate allows; "all" for a file without one. Other signatures allow changes. */
export async function certifiedChanges(
  bytes: Uint8Array,
  document: PDFDocumentProxy,
): Promise<CertifiedChanges> {
  const signatures = ((await document.getSignatures()) ?? []) as { byteRange: number[] }[];
  for (const { byteRange } of signatures) {
    // A signature covers all bytes but its own value, which lies within its dictionary.
    const [, end = 0, start = 0] = byteRange;
    const before = latin1(bytes, Math.max(0, end - DICTIONARY_WINDOW), end);
    const after = latin1(bytes, start, start + DICTIONARY_WINDOW);
    const dictionary = before.split(/\bobj\b/).at(-1)! + after.split("endobj")[0];
    if (!/\/TransformMethod\s*\/DocMDP\b/.test(dictionary)) continue;
    const level = /\/TransformParams\s*<<[^>]*\/P\s+([123])\b/.exec(dictionary)?.[1] ?? 2;
    return CHANGES[Number(level) as keyof typeof CHANGES];
  }
  return "all";
}

import type { PDFDocumentProxy } from "pdfjs-dist";
import { CHARACTER_MAPS } from "./character-maps.ts";
import { loadPdfjs } from "./pdfjs-in-node.ts";

/** A PDF can't be opened. The message completes a sentence about the file: "it is …". */
export class PdfOpenError extends Error {
  override name = "PdfOpenError";
  readonly reason: "password" | "unreadable";

  constructor(reason: PdfOpenError["reason"], message: string, options?: ErrorOptions) {
    super(message, options);
    this.reason = reason;
  }
}

/** A small damaged or malicious file can repeat its pages without end. */
const MAX_PAGES = 1_000_000;

/**
 * Opens a PDF with pdf.js in the calling thread. The caller closes it with
 * `document.loadingTask.destroy()`. Throws a `PdfOpenError`.
 */
export async function openPdf(bytes: Uint8Array): Promise<PDFDocumentProxy> {
  const { getDocument, PasswordException, VerbosityLevel } = await loadPdfjs();
  let document: PDFDocumentProxy;
  try {
    // pdf.js detaches the array that it is given, so it gets a copy.
    document = await getDocument({
      data: Uint8Array.from(bytes),
      cMapUrl: CHARACTER_MAPS,
      disableFontFace: true,
      enableXfa: true,
      // Nothing is drawn, and decoding one scanned page costs more than reading a hundred typed ones.
      maxImageSize: 0,
      verbosity: VerbosityLevel.ERRORS,
    }).promise;
  } catch (cause) {
    if (cause instanceof PasswordException) {
      throw new PdfOpenError("password", "it is protected by a password", { cause });
    }
    const detail = (cause instanceof Error ? cause.message : String(cause)).replace(/\.$/, "");
    throw new PdfOpenError("unreadable", `it is no readable PDF: ${detail}`, { cause });
  }
  if (document.numPages <= MAX_PAGES) return document;
  await document.loadingTask.destroy();
  throw new PdfOpenError("unreadable", "it has more than a million pages");
}

/** Opens a PDF for the duration of the work. Throws a `PdfOpenError`, or what the work throws. */
export async function withPdf<T>(
  bytes: Uint8Array,
  work: (document: PDFDocumentProxy) => Promise<T>,
): Promise<T> {
  const document = await openPdf(bytes);
  try {
    return await work(document);
  } finally {
    await document.loadingTask.destroy();
  }
}

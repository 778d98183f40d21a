import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";

/**
 * Opens bytes in pdf.js, which detaches their buffer. Pages and Node each have their own
 * implementation.
 */
export type OpenPdf = (bytes: Uint8Array) => Promise<PDFDocumentProxy>;

/** The members that this package reads of what pdf.js reports about an annotation. */
export interface FileAnnotation {
  id: string;
  /** The PDF name, such as "Highlight" or "Widget". */
  subtype: string;
  annotationType: number;
  rect: number[];
  color: ArrayLike<number> | null;
  opacity?: number;
  rotation: number;
  quadPoints?: ArrayLike<number> | null;
  popupRef?: string | null;
  contentsObj?: { str: string };
  titleObj?: { str: string };
  defaultAppearanceData?: { fontSize: number; fontColor: ArrayLike<number> };
}

/** Runs the work on a temporary document made from a copy of the bytes. */
export async function withDocument<T>(
  open: OpenPdf,
  bytes: Uint8Array,
  work: (document: PDFDocumentProxy) => Promise<T>,
): Promise<T> {
  const document = await open(new Uint8Array(bytes));
  try {
    return await work(document);
  } finally {
    await document.loadingTask.destroy();
  }
}

/** Returns the page at a 0-based index. Throws when the document has none there. */
export async function pageAt(document: PDFDocumentProxy, pageIndex: number): Promise<PDFPageProxy> {
  const count = document.numPages;
  if (!Number.isInteger(pageIndex) || pageIndex < 0 || pageIndex >= count) {
    throw new Error(
      `There is no page ${pageIndex + 1} (index ${pageIndex}): the document has ${count} page${count === 1 ? "" : "s"}.`,
    );
  }
  return document.getPage(pageIndex + 1);
}

/** The page at the index, or without one every page in order. */
export async function* pagesOf(document: PDFDocumentProxy, pageIndex?: number) {
  if (pageIndex !== undefined) yield pageAt(document, pageIndex);
  else for (let index = 0; index < document.numPages; index++) yield pageAt(document, index);
}

const NOT_MARKUP = new Set(["Popup", "Widget", "Link"]);

/** The annotations of a page that people make (no links, widgets or popups), in file order. */
export async function markupOn(page: PDFPageProxy): Promise<FileAnnotation[]> {
  const annotations: FileAnnotation[] = await page.getAnnotations({ intent: "any" });
  return annotations.filter(({ subtype }) => !NOT_MARKUP.has(subtype));
}

/** Explains in a sentence why pdf.js could not open a file. */
export function loadFailure(cause: unknown): Error {
  const needsPassword = (cause as Error | undefined)?.name === "PasswordException";
  const message = needsPassword
    ? "This PDF is protected by a password, so it cannot be opened here."
    : "This PDF is damaged and cannot be opened.";
  return new Error(message, { cause });
}

// The entry of the native PDF SDK that the build stages in the document runtime folder.
import { readFile, writeFile } from "node:fs/promises";
import type { PDFDocumentProxy } from "pdfjs-dist";
import { pageTexts } from "./document-text.ts";
import { openPdf } from "./open-pdf.ts";

const MARKER_START = "<!-- veltrane-page-start: ";

/** An open PDF whose text can be exported. */
export class Document {
  readonly settings = { textSettings: { emitPageBoundaryMarkers: false } };
  readonly #pdf: PDFDocumentProxy;

  private constructor(pdf: PDFDocumentProxy) {
    this.#pdf = pdf;
  }

  /** Throws a `PdfOpenError` when the file is no PDF or needs a password. */
  static async open(path: string): Promise<Document> {
    return new Document(await openPdf(await readFile(path)));
  }

  get pageCount(): number {
    return this.#pdf.numPages;
  }

  /** Writes the text in UTF-8, one block a line; with the setting, a marker line before each page. */
  async exportAsText(path: string): Promise<void> {
    const pages = await pageTexts(this.#pdf);
    const { emitPageBoundaryMarkers } = this.settings.textSettings;
    await writeFile(path, (emitPageBoundaryMarkers ? pages.map(withMarker) : pages).join(""));
  }

  async close(): Promise<void> {
    await this.#pdf.loadingTask.destroy();
  }
}

/** A line of the document that looks like a marker is indented, so that it can't pass for one. */
function withMarker(text: string, pageIndex: number): string {
  const lines = `\n${text}`.replaceAll(`\n${MARKER_START}`, `\n ${MARKER_START}`);
  return `${MARKER_START}${pageIndex + 1} -->${lines}`;
}

import type { PDFDocumentProxy } from "pdfjs-dist";
import { pageBlocks, type TextBlock } from "./blocks.ts";

/** The blocks of each page, in page order. A page without text has none. */
export async function documentBlocks(document: PDFDocumentProxy): Promise<TextBlock[][]> {
  const pages: TextBlock[][] = [];
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number);
    pages.push(await pageBlocks(page));
    page.cleanup();
  }
  return pages;
}

/** The text of each page: its blocks, each on a line that ends with a line feed. */
export async function pageTexts(document: PDFDocumentProxy): Promise<string[]> {
  const pages = await documentBlocks(document);
  return pages.map((blocks) => blocks.map(({ text }) => `${text}\n`).join(""));
}

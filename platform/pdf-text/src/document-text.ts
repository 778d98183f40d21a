import type { PDFDocumentProxy } from "pdfjs-dist";
import { pageBlocks, type TextBlock } from "./blocks.ts";
import { lacksText } from "./scans.ts";

/** What can be read of a page. */
export interface PageContent {
  blocks: TextBlock[];
  /** The page is empty or a scan; the blocks hold at most what was stamped on it. */
  lacksText: boolean;
}

/** The content of each page, in page order. */
export async function readPages(document: PDFDocumentProxy): Promise<PageContent[]> {
  const { info } = await document.getMetadata();
  const hasForm = "IsAcroFormPresent" in info && info.IsAcroFormPresent === true;
  const pages: PageContent[] = [];
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number);
    const blocks = await pageBlocks(page, hasForm);
    pages.push({ blocks, lacksText: await lacksText(page, blocks) });
    page.cleanup();
  }
  return pages;
}

/** The text of each page: its blocks, each on a line that ends with a line feed. */
export async function pageTexts(document: PDFDocumentProxy): Promise<string[]> {
  const pages = await readPages(document);
  return pages.map(({ blocks }) => blocks.map(({ text }) => `${text}\n`).join(""));
}

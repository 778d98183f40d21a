import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";
import { pageBlocks, type TextBlock } from "./blocks.ts";
import { withEarlierHeadings } from "./continued-tables.ts";
import { type PageEntry, readEntries } from "./entries.ts";
import { isGarbled, lacksText } from "./unread-pages.ts";
import { type XfaNode, xfaBlocks } from "./xfa-blocks.ts";

/** What can be read of a page. */
export interface PageContent {
  blocks: readonly TextBlock[];
  /** The page is a scan, a drawing or can't be decoded; the blocks hold at most what was put on it. */
  lacksText: boolean;
}

/** A page with this many bytes is hardly blank, and to look what is drawn on it may take minutes. */
const HEAVY_PAGE_BYTES = 100_000;

/** The content of each page, in page order. */
export async function readPages(document: PDFDocumentProxy): Promise<PageContent[]> {
  const { length } = await document.getDownloadInfo();
  const mayBeBlank = length < HEAVY_PAGE_BYTES * document.numPages;
  return readEach(document, (page, blocks) => lacksText(page, blocks, mayBeBlank));
}

type Judge = (page: PDFPageProxy, blocks: readonly TextBlock[]) => Promise<boolean>;

/** `isUnread` tells whether a page lacks text whose letters can be decoded. */
async function readEach(document: PDFDocumentProxy, isUnread: Judge): Promise<PageContent[]> {
  const pages = await openPages(document);
  const missing = pages.flatMap((page, index) => (page ? [] : index));
  const entries = await readEntries(document, new Set(missing));
  const contents: PageContent[] = [];
  for (const [index, page] of pages.entries()) {
    // The content of a damaged page can't be read, though the page is there.
    const content = page && readPage(page, entries.get(index) ?? [], isUnread).catch(() => null);
    const { blocks, lacksText } = (await content) ?? MISSING_PAGE;
    const before = contents.at(-1)?.blocks ?? [];
    contents.push({ blocks: withEarlierHeadings(blocks, before), lacksText });
  }
  // Only the next page's table needs to know where the columns are.
  return contents.map(({ blocks, lacksText }) => ({
    blocks: blocks.map(({ edges, ...block }) => block),
    lacksText,
  }));
}

const MISSING_PAGE: PageContent = { blocks: [], lacksText: true };

/** The pages of a document; null for those that a damaged page tree does not lead to. */
async function openPages(document: PDFDocumentProxy): Promise<(PDFPageProxy | null)[]> {
  const pages: (PDFPageProxy | null)[] = [];
  for (let number = 1; number <= document.numPages; number++) {
    pages.push(await document.getPage(number).catch(() => null));
  }
  return pages;
}

async function readPage(
  page: PDFPageProxy,
  entries: readonly PageEntry[],
  isUnread: Judge,
): Promise<PageContent> {
  const form = (await page.getXfa()) as XfaNode | null;
  const blocks = form ? xfaBlocks(form) : await pageBlocks(page, entries);
  const content = isGarbled(blocks)
    ? { blocks: blocks.filter((block) => !isGarbled([block])), lacksText: true }
    : { blocks, lacksText: await isUnread(page, blocks) };
  page.cleanup();
  return content;
}

/** The text of each page: its blocks, each on a line that ends with a line feed. */
export async function pageTexts(document: PDFDocumentProxy): Promise<string[]> {
  const pages = await readEach(document, async () => false);
  return pages.map(({ blocks }) => blocks.map(({ text }) => `${text}\n`).join(""));
}

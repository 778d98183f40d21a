import type { PDFDocumentProxy } from "pdfjs-dist";

/** A bookmark of a PDF. */
export interface OutlineEntry {
  title: string;
  /** 0 for a chapter, 1 for its sections, and so on. */
  depth: number;
  pageIndex: number;
}

type Bookmark = NonNullable<Awaited<ReturnType<PDFDocumentProxy["getOutline"]>>>[number];

/** The bookmarks that lead to a page of the document, each before those below it. */
export async function outlineOf(document: PDFDocumentProxy): Promise<OutlineEntry[]> {
  const entries: OutlineEntry[] = [];
  const add = async (bookmarks: readonly Bookmark[], depth: number) => {
    for (const { title, dest, items } of bookmarks) {
      // A broken bookmark must not keep the document from being read.
      const pageIndex = await pageIndexOf(document, dest).catch(() => undefined);
      if (pageIndex !== undefined)
        entries.push({ title: title.replace(/\s+/g, " ").trim(), depth, pageIndex });
      await add(items, depth + 1);
    }
  };
  // An outline that is nested thousands of levels deep can't be passed on by pdf.js.
  await add((await document.getOutline().catch(() => null)) ?? [], 0);
  return entries;
}

async function pageIndexOf(document: PDFDocumentProxy, dest: Bookmark["dest"]) {
  const [page] = (typeof dest === "string" ? await document.getDestination(dest) : dest) ?? [];
  if (typeof page === "number") return page;
  return page ? document.getPageIndex(page) : undefined;
}

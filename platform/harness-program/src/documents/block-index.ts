import { describeError } from "@kyr/agent-protocol/errors.ts";
import { RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import type { PDFDocumentProxy } from "pdfjs-dist";
import { CHARACTER_MAPS } from "./pdf-assets.ts";
import { type Bounds, pageBlocks, type TextBlock } from "./pdf-blocks.ts";

/** One block of a document, as the app finds it again from a citation. */
export interface IndexedBlock {
  /** 16 hexadecimal digits; any prefix of at least 8 names the block, too. */
  id: string;
  page: { pageIndex: number };
  bounds: Bounds;
  text: string;
}

/** The "irlite" rendition of a document: all its text by page and block. */
export interface BlockIndex {
  pageCount: number;
  elements: IndexedBlock[];
}

/**
 * The id of the block that is the (`occurrence` + 1)th with this text. It stays the same when the
 * document is indexed anew, and when other text in it changes.
 */
export function blockId(text: string, occurrence: number): string {
  return sha256Hex(`${occurrence}\n${text}`).slice(0, 16);
}

/** Reads all text of a PDF. */
export async function indexPdf(bytes: Uint8Array): Promise<BlockIndex> {
  const document = await openPdf(bytes);
  const pages: TextBlock[][] = [];
  try {
    for (let page = 1; page <= document.numPages; page++) {
      const proxy = await document.getPage(page);
      pages.push(await pageBlocks(proxy));
      proxy.cleanup();
    }
  } finally {
    await document.loadingTask.destroy();
  }
  const elements = numberBlocks(pages);
  if (elements.length === 0) {
    throw new RenditionExtractionError("no text layer", "it has only pictures, and no text");
  }
  return { pageCount: pages.length, elements };
}

function numberBlocks(pages: readonly TextBlock[][]): IndexedBlock[] {
  const seen = new Map<string, number>();
  return pages.flatMap((blocks, pageIndex) =>
    blocks.map(({ text, bounds }) => {
      const occurrence = seen.get(text) ?? 0;
      seen.set(text, occurrence + 1);
      return { id: blockId(text, occurrence), page: { pageIndex }, bounds, text };
    }),
  );
}

async function openPdf(bytes: Uint8Array): Promise<PDFDocumentProxy> {
  // Without a page, the library runs its worker in this process when it finds it loaded.
  // @ts-expect-error The library declares no types for its worker.
  await import("pdfjs-dist/legacy/build/pdf.worker.mjs");
  const { getDocument, PasswordException, VerbosityLevel } = await import(
    "pdfjs-dist/legacy/build/pdf.mjs"
  );
  try {
    // pdf.js detaches the array that it is given, so it gets a copy.
    return await getDocument({
      data: Uint8Array.from(bytes),
      cMapUrl: CHARACTER_MAPS,
      disableFontFace: true,
      verbosity: VerbosityLevel.ERRORS,
    }).promise;
  } catch (error) {
    if (error instanceof PasswordException) {
      throw new RenditionExtractionError("password", "it is protected by a password", {
        cause: error,
      });
    }
    throw new RenditionExtractionError(
      "unreadable",
      `it is no readable PDF: ${describeError(error)}`,
      { cause: error },
    );
  }
}

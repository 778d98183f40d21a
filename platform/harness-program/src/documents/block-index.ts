import { RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { type PageContent, readPages } from "@kyr/pdf-text/document-text.ts";
import type { Bounds } from "@kyr/pdf-text/geometry.ts";
import { withPdf } from "@kyr/pdf-text/open-pdf.ts";
import { type OutlineEntry, outlineOf } from "@kyr/pdf-text/outline.ts";
import { type BlockContext, withContext } from "./block-context.ts";

/** One block of a document, as the app finds it again from a citation. */
export interface IndexedBlock extends BlockContext {
  /** 16 hexadecimal digits; any prefix of at least 8 names the block, too. */
  id: string;
  page: { pageIndex: number };
  bounds: Bounds;
  /** The letters by which the block is found. Its id is made from them. */
  text: string;
  /** What a person sees there, if that is more. */
  shown?: string;
  /** What stands above the columns, if the block is a table's row; empty if nothing does. */
  columns?: string;
  isHeading?: true;
}

/** The "irlite" rendition of a document: all its text by page and block. */
export interface BlockIndex {
  pageCount: number;
  elements: IndexedBlock[];
  /** The pages that are scanned, drawn or can't be decoded, from 0. */
  pagesWithoutText: number[];
  outline: OutlineEntry[];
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
  const { pages, outline } = await withPdf(bytes, async (document) => ({
    pages: await readPages(document),
    outline: await outlineOf(document),
  }));
  const elements = numberBlocks(pages);
  if (elements.length === 0) {
    throw new RenditionExtractionError(
      "no text layer",
      "it has only pictures, or text that can't be decoded",
    );
  }
  const pagesWithoutText = pages.flatMap(({ lacksText }, index) => (lacksText ? index : []));
  return { pageCount: pages.length, elements, pagesWithoutText, outline };
}

function numberBlocks(pages: readonly PageContent[]): IndexedBlock[] {
  const seen = new Map<string, number>();
  const blocks = pages.flatMap(({ blocks }, pageIndex) =>
    blocks.map((block) => {
      const occurrence = seen.get(block.text) ?? 0;
      seen.set(block.text, occurrence + 1);
      return { id: blockId(block.text, occurrence), page: { pageIndex }, ...block };
    }),
  );
  // The next row says something of its own, though it may begin with a small letter.
  return withContext(blocks).map(({ continues, ...block }) =>
    continues && block.columns === undefined ? { ...block, continues } : block,
  );
}

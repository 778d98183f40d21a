/*
 * Turns the bytes of a PDF into one string per page by way of the native SDK, which reads and
 * writes files. The bytes go into a temporary folder, the SDK exports a single text with a marker
 * line before each page, and that text is then cut at the markers. Their count and numbering are
 * checked before the cut, so a wrong split ends in an error instead of shifted pages.
 */
import { readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { withTemporaryFolder } from "@kyr/node-kit/with-temporary-folder.ts";
import { loadNativeSdk, type NativeSdk, type NativeSdkOptions } from "./native-sdk.ts";

/** The text of each page of a PDF, in their order. */
export async function nativePdfPageTexts(
  bytes: Uint8Array,
  options: NativeSdkOptions = {},
): Promise<string[]> {
  const sdk = loadNativeSdk(options);
  const prefix = join(process.env.VELTRANE_SCRATCH_DIR || tmpdir(), "pdf-text-");
  return withTemporaryFolder(prefix, async (folder) => {
    const input = join(folder, "input.pdf");
    await writeFile(input, bytes);
    const { text, pageCount } = await exportText(sdk, input, join(folder, "output.txt"));
    return pagesOf(text, pageCount);
  });
}

async function exportText({ Document }: NativeSdk, input: string, output: string) {
  const document = await Document.open(input);
  try {
    // `pagesOf` finds the pages by these marker lines alone.
    document.settings.textSettings.emitPageBoundaryMarkers = true;
    await document.exportAsText(output);
    return { text: await readFile(output, "utf8"), pageCount: document.pageCount };
  } finally {
    await document.close();
  }
}

/** The line before each page's text, which holds the page's number, counted from 1. */
const PAGE_START = /(?<![^\n])<!-- veltrane-page-start: (\d+) -->\r?\n/g;

function pagesOf(text: string, pageCount: number): string[] {
  const starts = [...text.matchAll(PAGE_START)];
  if (starts.length !== pageCount) {
    throw new Error("Native text export did not return every page boundary.");
  }
  if (starts.some(([, page], index) => Number(page) !== index + 1)) {
    throw new Error("Native text export returned unexpected page ordering.");
  }
  // The last page has no next marker, so its slice runs to the end. With one-digit markers at 0
  // and 50, page 1 is characters 32 to 50.
  return starts.map(({ index, 0: line }, page) =>
    text.slice(index + line.length, starts[page + 1]?.index),
  );
}

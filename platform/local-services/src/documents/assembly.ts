import { pageTexts } from "@kyr/pdf-text/document-text.ts";
import { PdfOpenError, withPdf } from "@kyr/pdf-text/open-pdf.ts";
import { Refusal } from "../server/route.ts";
import {
  type BuildInstructions,
  type FilePart,
  MAX_PAGES,
  notSupported,
  type Part,
} from "./instructions.ts";

/** The uploaded files by their names. */
export type Uploads = ReadonlyMap<string, Uint8Array>;

/** The pages that one part adds to the result. */
interface Stretch {
  /** The PDF that they come from; absent for blank pages. */
  source?: Uint8Array;
  first: number;
  count: number;
  /** In degrees, clockwise. */
  rotation: number;
}

type OpenPdf = Parameters<Parameters<typeof withPdf>[1]>[0];

/** The text of each page of an uploaded PDF. */
export function textsOf(bytes: Uint8Array): Promise<string[]> {
  return withUpload(bytes, pageTexts);
}

/** The text of each page that the instructions would put together. */
export async function assembleTexts(
  instructions: BuildInstructions,
  uploads: Uploads,
): Promise<string[]> {
  const texts: string[] = [];
  const read = new Map<Uint8Array, string[]>();
  for (const { source, first, count } of await stretchesOf(instructions, uploads)) {
    const pages = source ? (read.get(source) ?? (await textsOf(source))) : Array(count).fill("");
    if (source) read.set(source, pages);
    texts.push(...pages.slice(first, first + count));
  }
  return texts;
}

/**
 * Puts the pages together with pdf.js, which keeps outlines and forms and doesn't copy the pages that
 * are left out. pdf-lib does neither, so it only makes blank pages, prunes and rotates.
 */
export async function assemblePdf(
  instructions: BuildInstructions,
  uploads: Uploads,
): Promise<Uint8Array> {
  const stretches = await stretchesOf(instructions, uploads);
  const entries = await entriesOf(stretches);
  const bytes = await withPdf(await blankPdf(1), (host) => host.extractPages(entries));
  const rotations = stretches.flatMap(({ count, rotation }) => Array<number>(count).fill(rotation));
  // pdf.js leaves out, with only a warning, what it can't copy.
  if (!bytes || (await withPdf(bytes, async ({ numPages }) => numPages)) !== rotations.length) {
    throw notSupported("the pages of this PDF");
  }
  const { withoutUnusedDrawings } = await import("./unused-drawings.ts");
  const { withOwnFieldNames } = await import("./form-names.ts");
  const sources: number[] = [];
  for (const [source, { pageIndices }] of entries.entries()) {
    for (const place of pageIndices) sources[place] = source;
  }
  const pruned = await withOwnFieldNames(await withoutUnusedDrawings(bytes), sources);
  return rotations.some(Boolean) ? rotated(pruned, rotations) : pruned;
}

/**
 * The stretches as pdf.js takes them. Those of one file share an entry, unless they repeat a page:
 * each entry brings its own copy of the outline, and links only work within one.
 */
async function entriesOf(stretches: readonly Stretch[]) {
  const groups: { bytes: Uint8Array; placeByPage: Map<number, number> }[] = [];
  let place = 0;
  for (const { source, first, count } of stretches) {
    const bytes = source ?? (await blankPdf(count));
    const pages = Array.from({ length: count }, (_, offset) => first + offset);
    let group = groups.find(
      (other) =>
        Buffer.compare(other.bytes, bytes) === 0 &&
        !pages.some((page) => other.placeByPage.has(page)),
    );
    if (!group) {
      group = { bytes, placeByPage: new Map() };
      groups.push(group);
    }
    for (const page of pages) group.placeByPage.set(page, place++);
  }
  return groups.map(({ bytes, placeByPage }) => {
    const includePages = [...placeByPage.keys()].sort((a, b) => a - b);
    const pageIndices = includePages.map((page) => placeByPage.get(page)!);
    return { document: Uint8Array.from(bytes), includePages, pageIndices };
  });
}

async function stretchesOf({ parts, actions, output }: BuildInstructions, uploads: Uploads) {
  const stretches: Stretch[] = [];
  let total = 0;
  for (const part of parts) {
    const rotation = rotationOf(part.actions) + rotationOf(actions);
    const pages =
      "file" in part
        ? await pagesOf(part, uploads, output.type === "pdf")
        : { first: 0, count: part.pageCount ?? 1 };
    total += pages.count;
    if (total > MAX_PAGES) throw notSupported(`more than ${MAX_PAGES} pages`);
    stretches.push({ ...pages, rotation });
  }
  return stretches;
}

function rotationOf(actions: Part["actions"] = []): number {
  return actions.reduce((sum, { rotateBy }) => sum + rotateBy, 0);
}

async function pagesOf({ file, pages = {} }: FilePart, uploads: Uploads, isCopied: boolean) {
  const source = uploads.get(file);
  if (!source) throw new Refusal(400, "invalid_request", `No file was uploaded as "${file}".`);
  const pageCount = await withUpload(source, async (pdf) => {
    if (isCopied && (await pdf.getPermissions())) throw notSupported("protected PDFs");
    return pdf.numPages;
  });
  const { start = 0, end = -1 } = pages;
  const [first, last] = [start, end].map((index) => (index < 0 ? pageCount + index : index)) as [
    number,
    number,
  ];
  if (first >= 0 && first <= last && last < pageCount)
    return { source, first, count: last - first + 1 };
  const message = `Pages ${start} to ${end} are out of range in document with ${pageCount} pages.`;
  throw new Refusal(400, "invalid_request", message);
}

async function withUpload<T>(bytes: Uint8Array, work: (pdf: OpenPdf) => Promise<T>): Promise<T> {
  try {
    return await withPdf(bytes, work);
  } catch (error) {
    if (error instanceof PdfOpenError) throw notSupported(`this file: ${error.message}`);
    throw error;
  }
}

async function blankPdf(pageCount: number): Promise<Uint8Array> {
  const { PDFDocument } = await import("@cantoo/pdf-lib");
  const pdf = await PDFDocument.create();
  for (let page = 0; page < pageCount; page++) pdf.addPage();
  return pdf.save();
}

async function rotated(bytes: Uint8Array, rotations: readonly number[]): Promise<Uint8Array> {
  const { degrees, PDFDocument } = await import("@cantoo/pdf-lib");
  const pdf = await PDFDocument.load(bytes, { updateMetadata: false });
  for (const [index, page] of pdf.getPages().entries()) {
    const angle = (page.getRotation().angle + rotations[index]!) % 360;
    page.setRotation(degrees((angle + 360) % 360));
  }
  return pdf.save({ updateFieldAppearances: false });
}

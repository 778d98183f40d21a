/*
 * Turns page edits into workflows: a builder receives stretches of the source as file parts, in
 * the order of the output, and is then run. Adding the same file several times with different
 * ranges is how pages are dropped, repeated or turned. `rotate`, `addPage` and `deletePages` catch
 * a failed attempt and pass it to `pageCountOrRethrow`, which lets the error go on unless it names
 * a page count.
 */
import { BuildActions } from "./build-records.ts";
import type { ClientOptions } from "./client-options.ts";
import { ValidationError, VeltraneError } from "./errors.ts";
import type { FileInput } from "./file-input.ts";
import {
  keepRangesInDocument,
  keepRangesWithoutPageCount,
  normalizePageParams,
  type PageRange,
  pageCountFromOutOfRangeRejection,
} from "./page-ranges.ts";
import { run, workflow } from "./staged-workflow-builder.ts";
import { type BufferOutput, processTypedWorkflowResult } from "./workflow-results.ts";

/**
 * The operations that rearrange pages. The client never knows how long a document is: where that
 * matters, it takes the count from the service's rejection of a first attempt, and tries once more.
 */

/** A page index beyond the end of any document. */
const PAST_ANY_END = { start: 2 ** 31 - 1, end: 2 ** 31 - 1 };

/**
 * Builds up to three parts: the pages before the range, the range with the rotation, and the pages
 * after it. Range 1 to 2 gives 0:0, 1:2 turned, and 3:-1.
 */
export async function rotateRange(
  client: ClientOptions,
  pdf: FileInput,
  angle: number,
  pages: PageRange,
  pageCount?: number,
): Promise<BufferOutput> {
  const { start, end } = normalizePageParams(pages, pageCount);
  // Bounds can be checked only against a known count. An index too far from the end stays negative
  // when resolved: -7 in 5 pages becomes -2.
  if (pageCount !== undefined && (start < 0 || end >= pageCount || start > end)) {
    throw new ValidationError(
      `Page range ${JSON.stringify(pages)} is not within a document of ${pageCount} pages`,
      { pages, pageCount },
    );
  }
  const builder = workflow(client);
  // For a start of 0 the head would end at -1, which means the last page, and so would add the
  // whole document.
  if (start !== 0) builder.addFilePart(pdf, { pages: { start: 0, end: start - 1 } });
  builder.addFilePart(pdf, { pages: { start, end } }, [BuildActions.rotate(angle)]);
  // Without a count, only an end of -1 is known to be the last page. For 3:4 in 5 pages the first
  // attempt adds a tail 5:-1, which is rejected. The second finds that 4 is not below 4 and leaves
  // the tail out.
  const hasTail = pageCount === undefined ? end !== -1 : end < pageCount - 1;
  if (hasTail) builder.addFilePart(pdf, { pages: { start: end + 1, end: -1 } });
  return run(builder);
}

export async function rotate(
  client: ClientOptions,
  pdf: FileInput,
  angle: number,
  pages?: PageRange,
): Promise<BufferOutput> {
  if (!pages) return run(workflow(client).addFilePart(pdf, {}, [BuildActions.rotate(angle)]));
  // The count is worked out before the second attempt starts, so an error without one ends here. A
  // failure of the second attempt is not caught.
  return rotateRange(client, pdf, angle, pages).catch((error) =>
    rotateRange(client, pdf, angle, pages, pageCountOrRethrow(error)),
  );
}

/**
 * Here `pageCount` is the number of blank pages to add, not the length of the document.
 */
export async function appendBlankPages(
  client: ClientOptions,
  pdf: FileInput,
  pageCount: number,
): Promise<BufferOutput> {
  return run(workflow(client).addFilePart(pdf).addNewPage({ pageCount }));
}

export async function insertBlankPages(
  client: ClientOptions,
  pdf: FileInput,
  pageCount: number,
  index: number,
): Promise<BufferOutput> {
  const builder = workflow(client);
  // As in `rotateRange`, index 0 has no head. A negative index works: -2 gives 0:-3, the blank
  // pages, then -2:-1.
  if (index !== 0) builder.addFilePart(pdf, { pages: { start: 0, end: index - 1 } });
  return run(
    builder.addNewPage({ pageCount }).addFilePart(pdf, { pages: { start: index, end: -1 } }),
  );
}

export async function addPage(
  client: ClientOptions,
  pdf: FileInput,
  count: number,
  index?: number,
): Promise<BufferOutput> {
  if (index === undefined) return appendBlankPages(client, pdf, count);
  if (index < 0) throw new ValidationError("Index must be a non-negative number", { index });
  return insertBlankPages(client, pdf, count, index).catch((error) => {
    // An index equal to the page count means "after the last page". With index 5 in 5 pages the
    // tail 5:-1 is rejected, so the pages are appended instead. Index 7 keeps the service's error.
    if (pageCountOrRethrow(error) !== index) throw error;
    return appendBlankPages(client, pdf, count);
  });
}

export async function merge(
  client: ClientOptions,
  files: readonly FileInput[],
): Promise<BufferOutput> {
  requireAtLeast(2, files, "At least 2 files are required for merge operation");
  const builder = workflow(client);
  for (const file of files) builder.addFilePart(file);
  return run(builder);
}

export async function split(
  client: ClientOptions,
  pdf: FileInput,
  pageRanges: readonly PageRange[],
): Promise<BufferOutput[]> {
  requireAtLeast(1, pageRanges, "At least one page range is required for splitting");
  // Each range is a workflow of its own, and all run at once. The outputs still follow the order
  // of the ranges.
  const runs = pageRanges.map((range) =>
    workflow(client)
      .addFilePart(pdf, { pages: normalizePageParams(range) })
      .execute(),
  );
  return (await Promise.all(runs)).map(processTypedWorkflowResult);
}

export async function keepPages(
  client: ClientOptions,
  pdf: FileInput,
  ranges: readonly PageRange[],
): Promise<BufferOutput> {
  const builder = workflow(client);
  // Ranges may overlap, repeat or stand in any order: -1:-1 before 0:1 puts the last page first.
  for (const pages of ranges) builder.addFilePart(pdf, { pages });
  return run(builder);
}

export async function duplicatePages(
  client: ClientOptions,
  pdf: FileInput,
  pageIndices: readonly number[],
): Promise<BufferOutput> {
  requireAtLeast(1, pageIndices, "At least one page index is required for duplication");
  // The output holds only the pages named: [1, 1, -1] gives the second page twice and then the
  // last.
  return keepPages(
    client,
    pdf,
    pageIndices.map((index) => ({ start: index, end: index })),
  );
}

export async function deletePages(
  client: ClientOptions,
  pdf: FileInput,
  pageIndices: readonly number[],
): Promise<BufferOutput> {
  requireAtLeast(1, pageIndices, "At least one page index is required for deletion");
  // Indices from both ends can cross, and the ranges between them would then keep a deleted page. So
  // for those the first attempt asks for a page that doesn't exist, only to learn the page count.
  const hasMixedSigns =
    pageIndices.some((index) => index < 0) && pageIndices.some((index) => index >= 0);
  const attempt = hasMixedSigns
    ? keepPages(client, pdf, [PAST_ANY_END]).then(refuseWithoutPageCount)
    : keepPages(client, pdf, keepRangesWithoutPageCount(pageIndices));
  // Also needed when all indices count from one end. Deleting page 4 of 5 first asks for 0:3 and
  // 5:-1. The rejection names 5 pages, and 0:3 alone remains.
  return attempt.catch((error) => {
    const ranges = keepRangesInDocument(pageIndices, pageCountOrRethrow(error));
    requireAtLeast(1, ranges, "You cannot delete all pages from a document");
    return keepPages(client, pdf, ranges);
  });
}

/**
 * Reached only if the service accepts the page past any end. The error carries no page count, so
 * the `catch` in `deletePages` passes it on.
 */
function refuseWithoutPageCount(): never {
  throw new VeltraneError(
    "The service did not say how many pages the document has. Name the pages to delete from one end only.",
  );
}

function pageCountOrRethrow(error: unknown): number {
  const pageCount = pageCountFromOutOfRangeRejection(error);
  if (pageCount === undefined) throw error;
  return pageCount;
}

/**
 * A missing list counts as empty, so it gives the same `ValidationError` and not a `TypeError`.
 */
function requireAtLeast(
  count: number,
  list: readonly unknown[] | undefined,
  message: string,
): void {
  if ((list?.length ?? 0) < count) throw new ValidationError(message);
}

import { stat } from "node:fs/promises";
import { extensionOf, type Reading, readingOf } from "@kyr/agent-protocol/documents.ts";
import type { WalkedFile } from "./folder-walk.ts";

/** Why a document of a known kind can't be read, worded to complete a sentence. */
export const UNSUPPORTED = "documents of this kind are not supported";

const MAX_DOCUMENTS = 10_000;
/** The most files of a folder that are examined when choosing the documents to read. */
const MAX_FILES = 200_000;
/** How many documents are read before the first question. */
const MAX_PREPARED_DOCUMENTS = 2000;
/** The store keeps a copy of each document that is read, so only so much is read unasked. */
const MAX_PREPARED_FILE_BYTES = 20_000_000;
const MAX_PREPARED_BYTES = 200_000_000;

export interface FoundDocument {
  file: WalkedFile;
  reading: Reading;
}

/** A document that could not be read, and why. */
export interface UnreadDocument {
  name: string;
  reason: string;
}

/** The files to read, in order of priority, and those left out. */
export async function documentsAmong(files: AsyncIterable<WalkedFile>, signal: AbortSignal) {
  const found: FoundDocument[] = [];
  const unread: UnreadDocument[] = [];
  let seen = 0;
  for await (const file of files) {
    signal.throwIfAborted();
    if (++seen > MAX_FILES) break;
    if (file.obstacle) {
      unread.push({ name: file.name, reason: file.obstacle });
      continue;
    }
    const reading = readingOf(file.path);
    if (["pdf", "word", "text"].includes(reading)) found.push({ file, reading });
    if (reading === "unsupported") unread.push({ name: file.name, reason: UNSUPPORTED });
  }
  if (seen > MAX_FILES) unread.push(restOf(`there are more than ${MAX_FILES} files`));
  else if (found.length > MAX_DOCUMENTS) {
    unread.push(restOf(`there are more than ${MAX_DOCUMENTS} documents`));
  }
  found.sort((a, b) => rankOf(a) - rankOf(b));
  return { found: found.slice(0, MAX_DOCUMENTS), unread };
}

/**
 * The documents to read before the first question: those that are slow to read, but none that is large, and
 * not too much in all.
 */
export async function documentsToPrepare(
  found: readonly FoundDocument[],
): Promise<FoundDocument[]> {
  const slow = found.filter(({ reading }) => reading !== "text").slice(0, MAX_PREPARED_DOCUMENTS);
  const small: FoundDocument[] = [];
  let total = 0;
  for (const document of slow) {
    const size = await stat(document.file.path).then(
      (stats) => stats.size,
      () => Number.POSITIVE_INFINITY,
    );
    if (size > MAX_PREPARED_FILE_BYTES || total + size > MAX_PREPARED_BYTES) continue;
    total += size;
    small.push(document);
  }
  return small;
}

const PROSE = new Set(["md", "markdown", "txt", "text"]);

/**
 * PDFs and Word files come first, then notes, then source code and data. All that lies in the folder
 * itself comes before what links lead to.
 */
function rankOf({ file, reading }: FoundDocument): number {
  const first = file.isLinked ? 3 : 0;
  if (reading !== "text") return first;
  return first + (PROSE.has(extensionOf(file.path)) ? 1 : 2);
}

/** What stands for documents that are too many to name. */
export function restOf(reason: string): UnreadDocument {
  return { name: "the rest", reason: `${reason}; search a folder of them` };
}

import type { PDFDocumentProxy } from "pdfjs-dist";
import { appendableFile } from "./appendable-file.ts";
import { markupOn, type OpenPdf, pageAt, withDocument } from "./documents.ts";
import { ANNOTATION_KEY_PREFIX, type Entry, isAnnotationKey } from "./snapshot.ts";
import { undrawnFields } from "./undrawn-fields.ts";

/** Where an annotation lies in the file. */
export interface Place {
  id: string;
  popupRef: string | null;
  pageIndex: number;
}

/** Entries for pdf.js to write, by key. */
export type Changes = ReadonlyMap<string, Entry>;

export interface Written {
  /** The old bytes followed by one revision; just the old bytes when nothing had to change. */
  bytes: Uint8Array;
  /** The place of every annotation that was added or changed, by its key. */
  places: Map<string, Place>;
}

/** Makes pdf.js write a revision that alters nothing: it saves the first page's dictionary again. */
export const EMPTY_REVISION: Changes = new Map([
  [`${ANNOTATION_KEY_PREFIX}none`, { deleted: true, pageIndex: 0 }],
]);

/** Checks the reopened result of a write, and throws to refuse it. */
export type Verify = (document: PDFDocumentProxy) => Promise<void>;

/**
 * Appends the changes to the bytes. pdf.js skips what it cannot write without an error, so the
 * result is reopened, and this throws unless the annotations are there as asked.
 */
export async function appendRevision(
  open: OpenPdf,
  bytes: Uint8Array,
  changes: Changes,
  verify?: Verify,
): Promise<Written> {
  const byPage = Map.groupBy(
    [...changes].filter(([key]) => isAnnotationKey(key)),
    ([, entry]) => entry.pageIndex ?? 0,
  );
  const knownIds = new Set<string>();
  const file = appendableFile(bytes) ?? { start: 0, bytes };
  const written = await withDocument(open, file.bytes, async (document) => {
    for (const pageIndex of byPage.keys()) {
      for (const { id } of await markupOn(await pageAt(document, pageIndex))) knownIds.add(id);
    }
    const changesForm = changes.keys().some((key) => !isAnnotationKey(key));
    const undrawn = changesForm ? await undrawnFields(document) : [];
    for (const [key, entry] of [...undrawn, ...changes]) {
      document.annotationStorage.setValue(key, { ...entry });
    }
    return document.saveDocument().catch((cause) => {
      throw new Error("Changes cannot be saved to this PDF.", { cause });
    });
  });
  const saved = written.length > file.bytes.length ? followedBy(bytes, file.start, written) : bytes;
  const places = new Map<string, Place>();
  await withDocument(open, saved, async (document) => {
    for (const [pageIndex, entries] of byPage) {
      const found = await locate(document, pageIndex, entries, knownIds);
      for (const [key, place] of found) places.set(key, place);
    }
    await verify?.(document);
  });
  return { bytes: saved, places };
}

/** The original bytes, with what follows them in a file that was written from `start` on. */
function followedBy(original: Uint8Array, start: number, written: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(start + written.length);
  bytes.set(written, start);
  bytes.set(original);
  return bytes;
}

/** Finds the written annotations of a page. pdf.js appends new ones in the order of their entries. */
async function locate(
  document: PDFDocumentProxy,
  pageIndex: number,
  entries: [string, Entry][],
  knownIds: ReadonlySet<string>,
): Promise<[string, Place][]> {
  const present = await markupOn(await pageAt(document, pageIndex));
  const added = present.filter(({ id }) => !knownIds.has(id));
  return entries.flatMap(([key, entry]): [string, Place][] => {
    const existing = present.find(({ id }) => id === entry.id);
    const found = entry.id || entry.deleted ? existing : added.shift();
    if (Boolean(found) === Boolean(entry.deleted)) {
      throw new Error(`An annotation on page ${pageIndex + 1} could not be written to this PDF.`);
    }
    return found ? [[key, { id: found.id, popupRef: found.popupRef ?? null, pageIndex }]] : [];
  });
}

/** The entry that deletes an annotation together with its popup. */
export function deletionOf(place: Place): Entry {
  return { ...place, deleted: true };
}

/**
 * The entries that overwrite an annotation in the file, or add it if it is new. It is replaced by a
 * new annotation when it moves to another page.
 */
export function entriesToWrite(key: string, entry: Entry, place?: Place): [string, Entry][] {
  if (place && place.pageIndex === entry.pageIndex) {
    return [[key, withPopupRect({ ...entry, ...place })]];
  }
  const addition: [string, Entry] = [key, withPopupRect({ ...entry, id: null, popupRef: null })];
  return place ? [[`${key}-replaced`, deletionOf(place)], addition] : [addition];
}

/** A new popup needs a rectangle, which pdf.js leaves out when only a comment was edited. */
function withPopupRect(entry: Entry): Entry {
  if (!entry.popup || entry.popupRef) return entry;
  const [, , right = 0, top = 100] = entry.rect ?? [];
  return { ...entry, popup: { rect: [right, top - 100, right + 180, top], ...entry.popup } };
}

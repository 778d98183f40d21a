import type { PDFDocumentProxy } from "pdfjs-dist";
import { type OpenPdf, withDocument } from "./documents.ts";
import {
  appendRevision,
  type Changes,
  deletionOf,
  EMPTY_REVISION,
  entriesToWrite,
  type Place,
  type Verify,
  type Written,
} from "./incremental-write.ts";
import { type Difference, differences, isAnnotationKey, type Snapshot } from "./snapshot.ts";

/** What a script wants written, planned against the current document. */
export interface Plan {
  changes: Changes;
  verify?: Verify;
}

const END_MARKER = new TextEncoder().encode("%%EOF");
const BLANK = 0x20;

/**
 * Holds a PDF as it was last written and appends edits to it. Each export is the previous one, byte
 * for byte, plus at most one revision. Callers run one operation at a time.
 */
export class RevisionWriter {
  readonly #open: OpenPdf;
  #bytes: Uint8Array;
  #exportedLength: number;
  /** The length of the file that snapshots are relative to. */
  #baseLength: number;
  /** The edits since the base that `#bytes` holds. */
  #written: Snapshot = new Map();
  #places = new Map<string, Place>();

  /** The writer keeps the bytes and never changes them. */
  constructor(open: OpenPdf, bytes: Uint8Array) {
    this.#open = open;
    this.#bytes = bytes;
    this.#exportedLength = this.#baseLength = bytes.length;
  }

  /** The file with everything written so far. */
  get bytes(): Uint8Array {
    return this.#bytes;
  }

  /** The id of the annotation as which an edit was written. */
  idOf(key: string): string | undefined {
    return this.#places.get(key)?.id;
  }

  /** Whether this file is the one held here, with more behind it. */
  isContinuedBy(bytes: Uint8Array): boolean {
    const held = this.#bytes;
    if (bytes.length <= held.length) return false;
    // In a large file, a call for each byte takes ten times as long.
    for (let at = 0; at < held.length; at++) if (held[at] !== bytes[at]) return false;
    return true;
  }

  /** Returns the file, which later writes will keep as their prefix. */
  export(): Uint8Array {
    this.#exportedLength = this.#bytes.length;
    return this.#bytes;
  }

  /** Runs the work on the file as it is now. */
  read<T>(work: (document: PDFDocumentProxy) => Promise<T>): Promise<T> {
    return withDocument(this.#open, this.#bytes, work);
  }

  /** Throws when pdf.js cannot append to this file. Changes nothing, so other operations may go on. */
  async tryWriting(): Promise<void> {
    await appendRevision(this.#open, this.#bytes, EMPTY_REVISION);
  }

  /** Brings the file up to the snapshot, writing only what differs from the last one. */
  async write(snapshot: Snapshot): Promise<void> {
    const found = differences(this.#written, snapshot);
    if (found.length === 0) return;
    if (found.some(restoresOriginal)) await this.#rewrite(snapshot);
    else await this.#writeDifferences(found);
    this.#written = snapshot;
  }

  /** Writes a script's changes into a file of their own, which `rebase` puts in this one's place. */
  prepare({ changes, verify }: Plan): Promise<Written> {
    return appendRevision(this.#open, this.#bytes, changes, verify);
  }

  /** Later snapshots must come from a document loaded from the prepared file. */
  rebase({ bytes }: Written): void {
    this.#adopt(bytes);
    this.#baseLength = bytes.length;
    this.#written = new Map();
    this.#places = new Map();
  }

  async #writeDifferences(found: Difference[]): Promise<void> {
    const changes = changesFor(found, this.#places);
    const { bytes, places } = await appendRevision(this.#open, this.#bytes, changes);
    this.#adopt(bytes);
    for (const { key } of found) this.#places.delete(key);
    for (const [key, place] of places) this.#places.set(key, place);
  }

  /**
   * Writes the whole snapshot as a revision that follows the base directly. The revisions in
   * between are blanked out for pdf.js and restored afterwards, so the offsets that it writes stay
   * valid.
   */
  async #rewrite(snapshot: Snapshot): Promise<void> {
    const padded = new Uint8Array(this.#bytes).fill(BLANK, this.#baseLength);
    const changes = changesFor(differences(new Map(), snapshot), new Map());
    const all = new Map([...EMPTY_REVISION, ...changes]);
    const { bytes, places } = await appendRevision(this.#open, padded, all);
    bytes.set(this.#bytes);
    this.#adopt(bytes);
    this.#places = places;
  }

  /**
   * Among several writes between two exports, only the last keeps its end marker and so becomes a
   * version.
   */
  #adopt(bytes: Uint8Array): void {
    const previousLength = this.#bytes.length;
    if (bytes.length === previousLength) return;
    if (previousLength > this.#exportedLength) {
      const marker = bytes.lastIndexOf(END_MARKER[0]!, previousLength - 1) - 1;
      bytes.fill(BLANK, marker, marker + END_MARKER.length);
    }
    this.#bytes = bytes;
  }
}

/** Whether a written edit was undone in a way that only the base's own objects can express. */
function restoresOriginal({ before, after }: Difference): boolean {
  if (!before) return false;
  if (!after) return Boolean(before.id);
  return !after.deleted && Boolean(before.deleted || (before.popup && !after.popup));
}

function changesFor(found: Difference[], places: ReadonlyMap<string, Place>): Changes {
  return new Map(
    found.flatMap(({ key, after }) => {
      if (!isAnnotationKey(key)) return after ? [[key, after]] : [];
      const { id, popupRef = null, pageIndex = 0 } = after ?? {};
      const place = places.get(key) ?? (id ? { id, popupRef, pageIndex } : undefined);
      if (after && !after.deleted) return entriesToWrite(key, after, place);
      return place ? [[key, deletionOf(place)]] : [];
    }),
  );
}

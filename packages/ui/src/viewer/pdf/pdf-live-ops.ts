import type { PagewellInstance } from "../shared/pagewell-sdk.ts";
import { createSaveWatermark, type LiveOps } from "../shared/viewer-handle.ts";

/** The SDK events that count as an edit. */
const CHANGE_EVENTS = [
  "annotations.create",
  "annotations.update",
  "annotations.delete",
  "bookmarks.create",
  "bookmarks.update",
  "bookmarks.delete",
  "formFieldValues.update",
  "formFields.create",
  "formFields.update",
  "formFields.delete",
  "document.change",
];

/** Counts a PDF viewer's edits and serves its bytes. An export is reused until the next edit. */
export function liveDocumentOps(instance: PagewellInstance) {
  let changes = 0;
  let lastExport: { version: number; bytes: Uint8Array } | undefined;
  const listeners = new Set<() => void>();
  const watermark = createSaveWatermark("PdfViewer", () => changes);
  const onChange = () => {
    changes += 1;
    for (const listener of listeners) listener();
  };
  for (const name of CHANGE_EVENTS) instance.addEventListener(name, onChange);

  const live: LiveOps = {
    isDirty: watermark.isDirty,
    markSaved: watermark.markSaved,
    async readBytes() {
      // Read first: an edit during the export must leave the document dirty.
      const version = changes;
      if (lastExport?.version !== version) {
        const bytes = new Uint8Array(await instance.exportPDF({ incremental: true }));
        lastExport = { version, bytes };
      }
      return { bytes: lastExport.bytes, version: watermark.issue(version) };
    },
  };
  return {
    live,
    /** Returns a function that removes the listener. */
    onEdited(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    detach(): void {
      listeners.clear();
      for (const name of CHANGE_EVENTS) instance.removeEventListener(name, onChange);
    },
  };
}

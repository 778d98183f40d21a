import type { PagewellInstance } from "../shared/pagewell-sdk.ts";
import { createExportingLiveOps } from "../shared/viewer-handle.ts";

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

/** Counts a PDF viewer's edits and serves its bytes. */
export function liveDocumentOps(instance: PagewellInstance) {
  let changes = 0;
  const listeners = new Set<() => void>();
  const onChange = () => {
    changes += 1;
    for (const listener of listeners) listener();
  };
  for (const name of CHANGE_EVENTS) instance.addEventListener(name, onChange);

  const live = createExportingLiveOps(
    "PdfViewer",
    () => changes,
    () => instance.exportPDF({ incremental: true }),
  );
  return {
    live: { ...live, finishTyping: () => instance.finishInput() },
    /** Shows a newer version from disk, if possible. That is no edit, but one that is made meanwhile counts. */
    async takeIn(bytes: Uint8Array): Promise<boolean> {
      const before = changes;
      if (live.isDirty() || !(await instance.takeIn(bytes))) return false;
      changes += 1;
      if (changes === before + 1) live.noteLoaded();
      return true;
    },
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

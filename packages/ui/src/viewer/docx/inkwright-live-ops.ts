import { HandlerSet } from "@kyr/node-kit/handler-set.ts";
import { createExportingLiveOps } from "../shared/viewer-handle.ts";
import type { InkwrightDocument, InkwrightEditor } from "./inkwright-engine.ts";

/** Counts a Word editor's edits and serves its bytes. Loading another document counts as an edit. */
export function liveDocumentOps(
  editor: Pick<InkwrightEditor, "currentDocument" | "setCurrentDocument" | "on" | "off">,
) {
  let changes = 0;
  let counted = editor.currentDocument();
  let announced = counted;
  const listeners = new HandlerSet<[]>();
  const { noteLoaded, ...live } = createExportingLiveOps("InkwrightEditor", changeCount, () =>
    counted.export({ format: "docx" }),
  );

  /** Checks for a new document on each call: the editor swaps it before it reports the load. */
  function changeCount(): number {
    if (editor.currentDocument() !== counted) {
      counted = editor.currentDocument();
      changes += 1;
    }
    return changes;
  }

  function onChange(): void {
    changes += 1;
    listeners.call();
  }

  function onLoad(): void {
    const previous = announced;
    announced = editor.currentDocument();
    if (announced !== previous || live.isDirty()) listeners.call();
  }

  editor.on("content.change", onChange);
  editor.on("document.load", onLoad);
  return {
    live,
    /** Returns a function that removes the listener. */
    onEdited: (listener: () => void) => listeners.add(listener),
    /** Shows a newer version from disk, which counts as no edit. */
    takeIn(document: InkwrightDocument): void {
      editor.setCurrentDocument(document, { keepsPlace: true });
      noteLoaded();
      announced = document;
    },
    /** No listener is called after this. */
    detach(): void {
      editor.off("content.change", onChange);
      editor.off("document.load", onLoad);
    },
  };
}

import type { LiveBytes } from "@kyr/desktop-protocol/ipc.ts";
import { HandlerSet } from "@kyr/node-kit/handler-set.ts";
import { createExportingLiveOps } from "../shared/viewer-handle.ts";
import { draftReader } from "./inkwright-drafts.ts";
import type { InkwrightDocument, InkwrightEditor } from "./inkwright-engine.ts";

/** Counts a Word editor's edits and serves its bytes. Loading another document counts as an edit. */
export function liveDocumentOps(
  editor: Pick<
    InkwrightEditor,
    | "currentDocument"
    | "setCurrentDocument"
    | "on"
    | "off"
    | "unsentComments"
    | "exportWithComments"
  >,
) {
  /** Counts the edits, and the different copies with comments that are still being written. */
  let versions = 0;
  let lastEdit = 0;
  let lastCopy: { comments: string; version: number } | undefined;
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
      lastEdit = ++versions;
    }
    // They are sent or given up, and the save that follows an edit ends the copy with them.
    if (lastCopy && editor.unsentComments().length === 0) {
      lastCopy = undefined;
      onChange();
    }
    return lastEdit;
  }

  function onChange(): void {
    lastEdit = ++versions;
    listeners.call();
  }

  async function readComments(since = -1): Promise<LiveBytes | null> {
    const edit = changeCount();
    const comments = JSON.stringify(editor.unsentComments());
    if (comments === "[]") return null;
    if (lastCopy?.comments !== comments || lastCopy.version < edit)
      lastCopy = { comments, version: ++versions };
    const { version } = lastCopy;
    return version > since ? { bytes: await editor.exportWithComments(), version } : null;
  }

  async function readBytes(): Promise<LiveBytes> {
    const [content, isEmpty] = await Promise.all([live.readBytes(), isEmptied(counted)]);
    return { ...content, ...(isEmpty && { isEmpty }) };
  }

  function onLoad(): void {
    const previous = announced;
    announced = editor.currentDocument();
    if (announced !== previous || live.isDirty()) listeners.call();
  }

  editor.on("content.change", onChange);
  editor.on("document.load", onLoad);
  return {
    live: { ...live, readBytes, readComments },
    /** Returns a function that removes the listener. */
    onEdited: (listener: () => void) => listeners.add(listener),
    /** Shows a newer version from disk, which counts as no edit. For `agentSince`, see `applyDiskBytes`. */
    takeIn(document: InkwrightDocument, agentSince?: number): void {
      editor.setCurrentDocument(document, { keepsPlace: true, agentSince });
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

/** Whether the text of a document has neither words nor tables. */
function isEmptied(document: InkwrightDocument): Promise<boolean> {
  return draftReader(document)((draft) =>
    draft
      .body()
      .content()
      .blocklevels()
      .every((block) => block.type === "paragraph" && block.asTextView().getPlainText() === ""),
  );
}

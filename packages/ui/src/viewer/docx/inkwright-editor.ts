import { isViewOnlyFormat } from "@kyr/agent-protocol/documents.ts";
import { baseName } from "../../lib/base-name.ts";
import { PLINTH_THEME_PROPERTIES } from "../../plinth/tessary-theme.ts";
import { sampleInkwrightAttention } from "../shared/viewer-attention.ts";
import type { ViewerHandle } from "../shared/viewer-handle.ts";
import { inkwrightCitations } from "./inkwright-citations.ts";
import { draftReader } from "./inkwright-drafts.ts";
import type {
  EditorMode,
  InkwrightDocument,
  InkwrightEditor,
  InkwrightSystem,
} from "./inkwright-engine.ts";
import { liveDocumentOps } from "./inkwright-live-ops.ts";
import { documentLoadGate } from "./inkwright-load-gate.ts";
import { createInkwrightSystem } from "./inkwright-sdk.ts";
import { followInkwrightWidth } from "./inkwright-toolbar.ts";

/** The app's own colour variables, which the editor must not inherit. */
const INKWRIGHT_INHERITED_TOKENS = [
  "--background",
  "--foreground",
  "--card",
  "--muted",
  "--muted-foreground",
  "--border",
  "--primary",
];

/** What agents' scripts work on. */
export interface InkwrightContext {
  editor: InkwrightEditor;
  /** The editor's document at the time of reading. */
  readonly document: InkwrightDocument;
}

/** How a document is mounted in the Word editor. */
export interface InkwrightMountOptions {
  /** Its last segment tells the engine the format. */
  docPath: string;
  /** By default "review" for a document that has tracked changes or asks for them, else "edit". */
  mode?: EditorMode;
  /** Who the person's tracked changes and comments are attributed to. */
  author?: string;
  /** Receives the context after the mount, and null at `destroy`. */
  publishContext?(context: InkwrightContext | null): void;
}

let pageSystem: Promise<InkwrightSystem> | undefined;

/**
 * Shows a document in the Word editor. Only a DOCX file can be edited and saved, because the editor
 * exports nothing else without loss. A mount that fails leaves nothing in the element.
 */
export async function mountInkwrightViaInkwright(
  element: HTMLElement,
  bytes: Uint8Array,
  options: InkwrightMountOptions,
): Promise<ViewerHandle> {
  const { docPath, author } = options;
  const system = await getInkwrightSystem();
  const document = await system.import(bytes, { fileName: baseName(docPath) });
  const mode = isViewOnlyFormat(docPath)
    ? "view"
    : editorModeFor(options, await isUnderReview(document));
  const installed = new DisposableStack();
  try {
    const host = createThemeIsolatedHost(element);
    installed.defer(() => host.remove());
    const editor = await system.createEditor(host, { document });
    installed.defer(() => editor.destroy());
    if (author) editor.setAuthor(author);
    installed.defer(followInkwrightWidth(host, editor));
    const load = (newer: Uint8Array) => system.import(newer, { fileName: baseName(docPath) });
    return handleOf(editor, load, mode, options, installed);
  } catch (error) {
    installed.dispose();
    throw error;
  }
}

/** Connects a new editor to the app. `installed` collects what `destroy` undoes, in reverse order. */
function handleOf(
  editor: InkwrightEditor,
  load: (bytes: Uint8Array) => Promise<InkwrightDocument>,
  mode: EditorMode,
  { docPath, publishContext }: InkwrightMountOptions,
  installed: DisposableStack,
): ViewerHandle {
  const gate = documentLoadGate(editor, docPath);
  installed.defer(gate.detach);
  editor.setEditorMode(mode);
  const { live, onEdited, takeIn, detach } = liveDocumentOps(editor);
  installed.defer(detach);
  const citations = inkwrightCitations(editor, docPath, gate.whenLoaded);
  installed.defer(citations.destroy);
  publishContext?.({
    editor,
    get document() {
      return editor.currentDocument();
    },
  });
  installed.defer(() => publishContext?.(null));

  async function makeEditable(mode?: "review"): Promise<void> {
    editor.setEditorMode(editorModeFor({ mode }, await isUnderReview(editor.currentDocument())));
  }

  /** An edit is reported too, because it may have taken the last tracked change out of the document. */
  function onReviewed(listener: (isReviewed: boolean) => void): () => void {
    const report = () => {
      const mode = editor.getEditorMode();
      if (mode !== "view") listener(mode === "review");
    };
    editor.on("mode.change", report);
    editor.on("content.change", report);
    return () => {
      editor.off("mode.change", report);
      editor.off("content.change", report);
    };
  }

  async function applyDiskBytes(bytes: Uint8Array, agentSince?: number): Promise<boolean> {
    const document = await load(bytes);
    const startsReview =
      (await isUnderReview(document)) && !(await isUnderReview(editor.currentDocument()));
    if (live.isDirty()) return false;
    takeIn(document, agentSince);
    // The person's mode stays, unless the review starts with this version.
    if (startsReview && editor.getEditorMode() === "edit") editor.setEditorMode("review");
    return true;
  }

  return {
    ...(!isViewOnlyFormat(docPath) && {
      live: { ...live, finishTyping: () => editor.finishComments() },
      onEdited,
      onReviewed,
      makeEditable,
    }),
    applyDiskBytes,
    sampleAttention: () =>
      Promise.try(() => sampleInkwrightAttention(editor, editor.getEditorMode())).catch(() => null),
    focus: () => editor.focus(),
    caretPlace: () => editor.caretPlace(),
    returnTo: (place) => editor.returnTo(place),
    write: (text, edge) => editor.write(text, edge),
    find: () => editor.find(),
    showCitation: citations.show,
    destroy: () => installed.dispose(),
  };
}

/** The page's one system. It is created again only after a failure. */
function getInkwrightSystem(): Promise<InkwrightSystem> {
  pageSystem ??= createInkwrightSystem().catch((error) => {
    pageSystem = undefined;
    throw error;
  });
  return pageSystem;
}

function editorModeFor({ mode }: { mode?: EditorMode }, isReviewed: boolean): EditorMode {
  return mode ?? (isReviewed ? "review" : "edit");
}

/** Whether a document has tracked changes, or asks for them. */
async function isUnderReview(document: InkwrightDocument): Promise<boolean> {
  return document.asksForTracking() || (await pendingRevisionCount(document)) > 0;
}

function pendingRevisionCount(document: InkwrightDocument): Promise<number> {
  return draftReader(document)((draft) => draft.revisions().all().length);
}

/** Appends an element that the app's theme does not reach, so that the editor always draws on white. */
function createThemeIsolatedHost(element: HTMLElement): HTMLElement {
  const host = element.ownerDocument.createElement("div");
  host.dataset.kyrInkwrightHost = "";
  host.style.cssText = "width:100%;height:100%;color-scheme:light;background:white;color:initial";
  for (const name of [...INKWRIGHT_INHERITED_TOKENS, ...PLINTH_THEME_PROPERTIES]) {
    host.style.setProperty(name, "initial");
  }
  return element.appendChild(host);
}

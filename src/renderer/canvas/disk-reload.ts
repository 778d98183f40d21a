import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { ViewerHandle } from "@kyr/agent-ui/viewer/shared/viewer-handle.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import type {
  MountedDocument as NativeMount,
  OpenedDocumentBytes,
} from "@kyr/desktop-protocol/results.ts";
import type { ViewerPageReport } from "@kyr/desktop-protocol/viewer-attention.ts";
import { JoiningQueue } from "@kyr/node-kit/keyed-queue.ts";
import { reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { withReload } from "./canvas.ts";
import { topMountKey, updateCanvas } from "./canvas-store.ts";
import { recordMount } from "./document-reads.ts";
import { CANVAS_SLOT, loadedDocument, onScreen, updateOnScreen } from "./on-screen.ts";

/** A program that is still writing a file pauses for less than this. */
export const LONGEST_WRITE_PAUSE_MS = 2_000;

/**
 * Shows another writer's change to the file. Until that is loaded, and the person has left what they are typing
 * or drawing, the document stays as it is. If they have started editing meanwhile, changes nothing and returns
 * the disk's revision. Rejects, and changes nothing, when the new version can't be opened.
 */
export async function takeInDiskWrite(document: MountedDocument): Promise<DiskRevision | null> {
  const viewer = onScreen.get()?.viewer;
  if (!viewer) return takeInNatively(document);
  if (viewer.live && viewer.applyDiskBytes) {
    const { bytes, revision, agentSince } = await readWritten(document, viewer);
    if (onScreen.get()?.viewer !== viewer) return null;
    if (viewer.live.isDirty()) return revision;
    if (await viewer.applyDiskBytes(bytes, agentSince)) return null;
  }
  remount(document, null);
  return null;
}

/**
 * Reads a text that another program has written. While it may not be complete yet, it is read again until nothing
 * more comes; otherwise the person would lose their place in it.
 */
async function readWritten(
  { agentId, docPath }: MountedDocument,
  viewer: ViewerHandle,
): Promise<OpenedDocumentBytes> {
  let last: DiskRevision | undefined;
  for (;;) {
    const read = await desktop().openDocumentBytes(agentId, docPath);
    const isComplete =
      !isCutShort(read.bytes, viewer.text?.() ?? "") ||
      read.agentSince !== undefined ||
      read.revision === last;
    if (isComplete || onScreen.get()?.viewer !== viewer) return read;
    last = read.revision;
    await new Promise((resolve) => setTimeout(resolve, LONGEST_WRITE_PAUSE_MS));
  }
}

/**
 * Whether these may be only the first bytes of a text: they don't reach the line with which it ended before, nor
 * end as it did.
 */
function isCutShort(bytes: Uint8Array, before: string): boolean {
  const end = new TextEncoder().encode(before.slice(-2)).at(-1);
  const lastLine = Math.max(0, before.trimEnd().lastIndexOf("\n"));
  return bytes.length <= lastLine && bytes.at(-1) !== end;
}

/** What takes in the changes of the documents on screen, by mount key. */
const nativeTakeIns = new JoiningQueue<NativeMount>();

/** Waits for a pause of the person's work, and then reads the file once, however often it has changed. */
async function takeInNatively(document: MountedDocument): Promise<DiskRevision | null> {
  const { agentId, docPath } = document;
  const mountKey = topMountKey.get();
  if (mountKey === undefined) return null;
  try {
    const { resumed, ...report } = await nativeTakeIns.run(mountKey, () =>
      desktop().mountViewerDocument(CANVAS_SLOT, agentId, docPath, mountKey),
    );
    recordMount(agentId, { docPath }, report);
    if (resumed) await markCitationAgain(document);
    return null;
  } catch (error) {
    if (loadedDocument() !== document) return null;
    const [now, edits] = await Promise.all([
      desktop().observeOpenDocument(agentId, docPath),
      desktop().openDocumentDirty(),
    ]);
    if (!edits?.dirty) throw error;
    return now.kind === "moved" ? now.disk : null;
  }
}

/**
 * Shows the file on disk in place of the native viewer's document and its edits. Rejects, and changes nothing,
 * when the file can't be opened. Does nothing for a text, which always can.
 */
export async function replaceNatively({ agentId, docPath }: MountedDocument): Promise<void> {
  if (onScreen.get()?.viewer) return;
  const page = await nativePage();
  const mountKey = `${topMountKey.get()} from disk`;
  const request = [CANVAS_SLOT, agentId, docPath, mountKey, undefined] as const;
  await desktop().mountViewerDocument(...request, page?.pageIndex);
}

/** Marks the cited passage in a viewer that has replaced another. The document may have lost it. */
async function markCitationAgain(document: MountedDocument): Promise<void> {
  try {
    const citation = await onScreen.get()?.activeCitation?.();
    if (!citation || loadedDocument() !== document) return;
    await desktop().showViewerCitation({ ...citation, keepsPlace: true });
  } catch (error) {
    console.debug("[renderer] a citation can't be marked again:", error);
  }
}

/**
 * Loads the document, or the canvas page, on screen afresh from disk. A native viewer opens it at the
 * page that it shows, and a text has its caret in the same line.
 */
export async function reloadKeepingPlace(document: MountedDocument | undefined): Promise<void> {
  remount(document, document && !onScreen.get()?.viewer ? await nativePage() : null);
}

/**
 * Loads the PDF on screen afresh, at its page. Its viewer isn't put aside to be shown again, because it may
 * draw the document wrongly. Somebody who has gone on editing keeps it.
 */
export async function reloadInNewViewer(): Promise<void> {
  const document = onScreen.get()?.document;
  const page = document?.version === undefined ? await nativePage() : null;
  if (onScreen.get()?.document !== document) return;
  if (!(await desktop().releaseViewerDocument(CANVAS_SLOT, true))) return;
  if (onScreen.get()?.document === document) reload(page);
}

function remount(document: MountedDocument | undefined, page: ViewerPageReport | null): void {
  if (loadedDocument() === document) reload(page);
}

function reload(page: ViewerPageReport | null): void {
  const startLine = onScreen.get()?.viewer?.caretLine?.();
  updateCanvas(selectedAgentId.get(), withReload);
  updateOnScreen(onScreen.get()?.document, { startPage: page?.pageIndex, startLine });
}

function nativePage(): Promise<ViewerPageReport | null> {
  return desktop()
    .viewerPage(CANVAS_SLOT)
    .catch((error) => {
      reportIpcError("viewerPage", error);
      return null;
    });
}

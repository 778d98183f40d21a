import { isViewOnlyFormat } from "@kyr/agent-protocol/documents.ts";
import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import type { MountedDocument as NativeMount } from "@kyr/desktop-protocol/results.ts";
import type { ViewerPageReport } from "@kyr/desktop-protocol/viewer-attention.ts";
import { JoiningQueue } from "@kyr/node-kit/keyed-queue.ts";
import { reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { withReload } from "./canvas.ts";
import { topMountKey, updateCanvas } from "./canvas-store.ts";
import { recordMount } from "./document-reads.ts";
import { CANVAS_SLOT, loadedDocument, onScreen, updateOnScreen } from "./on-screen.ts";

const LOOK_MS = 500;

/**
 * Shows another writer's change to the file, in place if the viewer supports that, or else when the
 * person has left what they are typing or drawing. If they have started editing meanwhile, changes
 * nothing and returns the disk's revision.
 */
export async function takeInDiskWrite(document: MountedDocument): Promise<DiskRevision | null> {
  const viewer = onScreen.get()?.viewer;
  if (viewer?.live && viewer.applyDiskBytes) {
    const { bytes, revision, agentSince } = await desktop().openDocumentBytes(
      document.agentId,
      document.docPath,
    );
    if (onScreen.get()?.viewer !== viewer) return null;
    if (viewer.live.isDirty()) return revision;
    if (await viewer.applyDiskBytes(bytes, agentSince)) return null;
  }
  if (!viewer && (await takeInNatively(document))) return null;
  let page = viewer ? null : await nativePage();
  if (loadedDocument() !== document) return null;
  // Only the viewer knows whether somebody is at work in it at this very moment.
  while (!viewer && !(await desktop().releaseViewerDocument(CANVAS_SLOT, true))) {
    if ((await desktop().openDocumentDirty())?.dirty) {
      const now = await desktop().observeOpenDocument(document.agentId, document.docPath);
      return now.kind === "moved" ? now.disk : null;
    }
    // One call waits for all changes.
    if ((onScreen.get()?.runningTakeIns ?? 0) > 1) return null;
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    page = await nativePage();
    if (loadedDocument() !== document) return null;
  }
  remount(document, page);
  return null;
}

/** What takes in the changes of the documents on screen, by mount key. */
const nativeTakeIns = new JoiningQueue<NativeMount>();

/**
 * Shows the new content in the native viewer on screen, which keeps the keyboard and the caret. Waits for a
 * pause of the person's work, and then reads the file once, however often it has changed.
 */
async function takeInNatively({ agentId, docPath }: MountedDocument): Promise<boolean> {
  const mountKey = topMountKey.get();
  if (isViewOnlyFormat(docPath) || mountKey === undefined) return false;
  try {
    const { resumed: _, ...report } = await nativeTakeIns.run(mountKey, () =>
      desktop().mountViewerDocument(CANVAS_SLOT, agentId, docPath, mountKey),
    );
    recordMount(agentId, { docPath }, report);
    return true;
  } catch (error) {
    // The file was written anew, or the person has edits.
    console.debug("[renderer] a document can't be changed in place:", error);
    return false;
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

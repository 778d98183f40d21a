import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import type { ViewerPageReport } from "@kyr/desktop-protocol/viewer-attention.ts";
import { reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { withReload } from "./canvas.ts";
import { updateCanvas } from "./canvas-store.ts";
import { CANVAS_SLOT, loadedDocument, onScreen, updateOnScreen } from "./on-screen.ts";

/**
 * Shows another writer's change to the file, in place if the viewer supports that. If the person
 * has started editing meanwhile, changes nothing and returns the disk's revision.
 */
export async function takeInDiskWrite(document: MountedDocument): Promise<DiskRevision | null> {
  const viewer = onScreen.get()?.viewer;
  if (viewer?.live && viewer.applyDiskBytes) {
    const { bytes, revision } = await desktop().openDocumentBytes(
      document.agentId,
      document.docPath,
    );
    if (onScreen.get()?.viewer !== viewer) return null;
    if (viewer.live.isDirty()) return revision;
    if (viewer.applyDiskBytes(bytes)) return null;
  }
  await reloadKeepingPlace(document);
  return null;
}

/**
 * Loads the document, or the canvas page, on screen afresh from disk. A native viewer opens it at the
 * page that it shows.
 */
export async function reloadKeepingPlace(document: MountedDocument | undefined): Promise<void> {
  const page = document && !onScreen.get()?.viewer ? await nativePage() : null;
  if (loadedDocument() !== document) return;
  updateCanvas(selectedAgentId.get(), withReload);
  updateOnScreen(onScreen.get()?.document, { startPage: page?.pageIndex });
}

function nativePage(): Promise<ViewerPageReport | null> {
  return desktop()
    .viewerPage(CANVAS_SLOT)
    .catch((error) => {
      reportIpcError("viewerPage", error);
      return null;
    });
}

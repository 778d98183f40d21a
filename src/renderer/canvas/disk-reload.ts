import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import { reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { withReload } from "./canvas.ts";
import { updateCanvas } from "./canvas-store.ts";
import { CANVAS_SLOT, engineMount, mountedViewer, resumePage } from "./mounted-document.ts";

/**
 * Shows another writer's change to the file, in place if the viewer supports that. If the person
 * has started editing meanwhile, changes nothing and returns the disk's revision.
 */
export async function takeInDiskWrite(document: MountedDocument): Promise<DiskRevision | null> {
  const mounted = mountedViewer.get();
  const handle = mounted?.entry === document ? mounted.handle : undefined;
  if (handle?.live && handle.applyDiskBytes) {
    const { bytes, revision } = await desktop().openDocumentBytes(
      document.agentId,
      document.docPath,
    );
    if (mountedViewer.get() !== mounted) return null;
    if (handle.live.isDirty()) return revision;
    if (handle.applyDiskBytes(bytes)) return null;
  }
  await reloadKeepingPlace(document.agentId);
  return null;
}

/** Mounts the job's document afresh from disk. A native viewer opens it at the page that it shows. */
export async function reloadKeepingPlace(agentId: string): Promise<void> {
  const engine = engineMount.get();
  if (engine) {
    const page = await desktop()
      .viewerPage(CANVAS_SLOT)
      .catch((error) => {
        reportIpcError("viewerPage", error);
        return null;
      });
    if (engineMount.get() !== engine) return;
    resumePage.set(
      page && { agentId: engine.agentId, docPath: engine.docPath, pageIndex: page.pageIndex },
    );
  }
  updateCanvas(agentId, withReload);
}

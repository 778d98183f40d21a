import { isViewOnlyFormat } from "@kyr/agent-protocol/documents.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import {
  liveDocumentAnnouncement,
  serveLiveDocumentRequest,
} from "@kyr/agent-ui/viewer/shared/live-document.ts";
import type { MountedDocument, MountReport } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { ViewerHandle } from "@kyr/agent-ui/viewer/shared/viewer-handle.ts";
import type { ViewportMount } from "@kyr/agent-ui/viewer/viewer-viewport.tsx";
import type { LiveBytes, TavriLiveDocumentRequest } from "@kyr/desktop-protocol/ipc.ts";
import type { CitationTarget, LiveDocumentAnnouncement } from "@kyr/desktop-protocol/records.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { createStore, derive, stopAll } from "../shared/store.ts";
import { panelEntryIdentity } from "./canvas.ts";
import { panelError, topDocument, topEntry, topMountKey } from "./canvas-store.ts";
import { announceMountReport } from "./context-announcer.ts";
import { recordMount } from "./document-reads.ts";
import { cancelAutosave, isBehindDisk, resetDiskSync } from "./document-save.ts";
import { CANVAS_SLOT, engineMount, mountedViewer, resumePage } from "./mounted-document.ts";
import { reconcileDiskChange } from "./save-events.ts";

/** Connects the document on top of the selected job's canvas to its viewer. */

/** A citation that waits for its document's viewer. */
export interface PendingCitation {
  readonly agentId: string;
  readonly docPath: string;
  readonly target: CitationTarget;
}

/** The next viewer that mounts takes it, and shows it if it is for that viewer's document. */
export const pendingCitation = createStore<PendingCitation | null>(null);

/** The citation at which a job's document opens by default, ready to show; null when it has none. */
export type ActiveCitationTarget = (
  agentId: string,
  docPath: string,
) => Promise<CitationTarget | null>;

const PAGE_POLL_MS = 500;

const stopPageReports = createStore<(() => void) | undefined>(undefined);

const topIdentity = derive([selectedAgentId, topEntry], (agentId, entry) =>
  entry ? `${agentId}\0${panelEntryIdentity(entry)}` : agentId,
);

/** Serves the in-page document, and clears up after each mount. Returns the function that stops it. */
export function startViewerMount(): () => void {
  return stopAll(
    kyrDocumentBridge.onRequest(serveDocumentRequest),
    topIdentity.subscribe(() => panelError.set(undefined)),
    topMountKey.subscribe(tearDown),
    tearDown,
  );
}

async function serveDocumentRequest(request: TavriLiveDocumentRequest): Promise<unknown> {
  const marksBytes = request.op === "readBytes" && isBehindDisk();
  const reply = await serveLiveDocumentRequest(mountedViewer.get(), request);
  return marksBytes ? { ...(reply as LiveBytes), isBehindDisk: true } : reply;
}

function tearDown(): void {
  mountedViewer.set(null);
  engineMount.set(null);
  panelError.set(undefined);
  resetDiskSync();
  cancelAutosave();
  replacePageReports(undefined);
  setLiveDocument(null);
}

function replacePageReports(stop: (() => void) | undefined): void {
  stopPageReports.get()?.();
  stopPageReports.set(stop);
}

function setLiveDocument(announcement: LiveDocumentAnnouncement | null): void {
  desktop().setLiveDocument(announcement).catch(ignore);
}

function ignore(): void {}

/** A new record of the document on top, which stands for one mount. */
function topMountedDocument(): MountedDocument | null {
  const [agentId, entry] = [selectedAgentId.get(), topDocument.get()];
  if (agentId === undefined || !entry) return null;
  const { docPath, docKind, version, readOnly = false } = entry;
  return { agentId, docPath, docKind, version, readOnly };
}

/** Clears the pending citation, and returns it if it is for this document. */
function takePendingCitation(agentId: string, docPath: string): CitationTarget | null {
  const pending = pendingCitation.get();
  pendingCitation.set(null);
  return pending?.agentId === agentId && pending.docPath === docPath ? pending.target : null;
}

/** Shows a citation in an in-page viewer. One that it can't place leaves the document as it is. */
export function showCitation(handle: ViewerHandle, target: CitationTarget): void {
  panelError.set(undefined);
  handle.showCitation(target).catch(ignore);
}

/** Registers an in-page viewer that has mounted the document on top. */
export function handleViewerReady(handle: ViewerHandle): void {
  const entry = topMountedDocument();
  mountedViewer.set({ handle, entry });
  resetDiskSync();
  const announcement = liveDocumentAnnouncement(entry, handle.live);
  setLiveDocument(announcement);
  if (!entry) return;
  // A change on disk between the read and now was ignored, as no document was mounted yet.
  if (announcement) reconcileDiskChange(entry.agentId).catch(reportAs("observeOpenDocument"));
  if (announcement?.capabilities.includes("operate-in-place")) {
    announceMountReport(entry, { editable: true });
  }
  replacePageReports(handle.onPageChange?.((page) => announceMountReport(entry, page)));
  const target = takePendingCitation(entry.agentId, entry.docPath);
  if (target) showCitation(handle, target);
}

/** Mounts the document on top in the native viewer, and turns to its pending or active citation. */
export async function mountInViewer(
  mount: ViewportMount,
  activeCitationTarget: ActiveCitationTarget,
): Promise<void> {
  const { slot, docPath, mountKey, version } = mount;
  const agentId = selectedAgentId.get();
  if (agentId === undefined) throw new Error("mountInViewer: no job is selected");
  if (slot !== CANVAS_SLOT) {
    throw new Error(`mountInViewer: slot ${slot} has nothing to record a mount against`);
  }
  const isCurrent = () => topMountKey.get() === mountKey;

  recordMount(agentId, { docPath, version }, await mountAtResumePage(agentId, mount));
  const document = isCurrent() ? topMountedDocument() : null;
  // The pending citation is left for the mount that has replaced this one.
  if (!document) return;
  if (version === undefined) {
    engineMount.set(document);
    resetDiskSync();
    reconcileDiskChange(agentId).catch(reportAs("observeOpenDocument"));
  }
  if (isEditableNatively(document)) announceMountReport(document, { editable: true });
  replacePageReports(followNativePage(document));

  const target =
    takePendingCitation(agentId, docPath) ??
    (version === undefined ? await activeCitationTarget(agentId, docPath) : null);
  if (target && isCurrent()) await desktop().showViewerCitation(target);
}

/** Keeps the job's context at the native viewer's page, for which this page gets no event. */
function followNativePage(document: MountedDocument): () => void {
  let isStopped = false;
  async function report() {
    const page = await desktop().viewerPage(CANVAS_SLOT).catch(ignore);
    if (isStopped) return;
    if (page) announceMountReport(document, page);
    setTimeout(() => isStopped || report(), PAGE_POLL_MS);
  }
  void report();
  return () => {
    isStopped = true;
  };
}

function isEditableNatively({ docPath, version, readOnly }: MountedDocument): boolean {
  return version === undefined && !readOnly && !isViewOnlyFormat(docPath);
}

async function mountAtResumePage(
  agentId: string,
  { slot, docPath, mountKey, version }: ViewportMount,
): Promise<MountReport> {
  const resume = resumePage.get();
  const resumes =
    resume?.agentId === agentId &&
    resume.docPath === docPath &&
    version === undefined &&
    (resume.mountKey ?? mountKey) === mountKey;
  resumePage.set(resumes ? { ...resume, mountKey } : null);
  const request = [slot, agentId, docPath, mountKey, version] as const;
  try {
    return await (resumes
      ? desktop().mountViewerDocument(...request, resume.pageIndex)
      : desktop().mountViewerDocument(...request));
  } finally {
    if (resumePage.get()?.mountKey === mountKey) resumePage.set(null);
  }
}

/** Frees a native viewer slot. */
export function releaseViewer(slot: number): void {
  desktop().releaseViewerDocument(slot).catch(ignore);
}

/** Hides the native viewer for something that the page draws in its place, or shows it again. */
export function setViewerCovered(covered: boolean): void {
  const change = covered ? "hidden for" : "restored after";
  desktop()
    .setViewerCovered(covered)
    .catch((error) => {
      panelError.set(
        `The viewer could not be ${change} a popup over it (${describeError(error)}).`,
      );
    });
}

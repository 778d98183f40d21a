import { isViewOnlyFormat } from "@kyr/agent-protocol/documents.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { errorMessage } from "@kyr/agent-ui/lib/error-message.ts";
import {
  liveDocumentAnnouncement,
  serveLiveDocumentRequest,
} from "@kyr/agent-ui/viewer/shared/live-document.ts";
import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { ViewerHandle } from "@kyr/agent-ui/viewer/shared/viewer-handle.ts";
import type { ViewportMount } from "@kyr/agent-ui/viewer/viewer-viewport.tsx";
import type { LiveBytes, TavriLiveDocumentRequest } from "@kyr/desktop-protocol/ipc.ts";
import type { CitationTarget, LiveDocumentAnnouncement } from "@kyr/desktop-protocol/records.ts";
import type { MountedDocument as NativeMount } from "@kyr/desktop-protocol/results.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { stopAll } from "../shared/store.ts";
import { panelError, screenKey, topMountKey } from "./canvas-store.ts";
import { announceMountReport } from "./context-announcer.ts";
import { INITIAL_DISK_SYNC } from "./disk-sync.ts";
import { recordMount } from "./document-reads.ts";
import { handleDocumentEdited, isBehindDisk, scheduleAutosave } from "./document-save.ts";
import { keepTextsToTheirPerson, keepWhatTabsLeave } from "./left-documents.ts";
import { CANVAS_SLOT, onScreen, updateOnScreen } from "./on-screen.ts";
import { reconcileDiskChange } from "./save-events.ts";

/** Connects the document on top of the selected job's canvas to its viewer. */

/** The citation at which a job's document opens by default, ready to show; null when it has none. */
export type ActiveCitationTarget = (
  agentId: string,
  docPath: string,
) => Promise<CitationTarget | null>;

const PAGE_POLL_MS = 500;

/** Serves the in-page document, and clears up after each mount. Returns the function that stops it. */
export function startViewerMount(): () => void {
  return stopAll(
    kyrDocumentBridge.onRequest(serveDocumentRequest),
    screenKey.subscribe(() => {
      panelError.set(undefined);
      setLiveDocument(null);
    }),
    keepWhatTabsLeave(),
    keepTextsToTheirPerson(),
  );
}

async function serveDocumentRequest(request: TavriLiveDocumentRequest): Promise<unknown> {
  const isBehind = isBehindDisk();
  if (request.op === "replaceText" && isBehind) return false;
  const { viewer, document = null } = onScreen.get() ?? {};
  const mounted = viewer ? { handle: viewer, entry: document } : null;
  const reply = await serveLiveDocumentRequest(mounted, request);
  // The agent saves its change itself, but that may fail, or the agent may end.
  if (request.op === "replaceText" && reply) scheduleAutosave();
  const marksBytes = request.op === "readBytes" && isBehind;
  return marksBytes ? { ...(reply as LiveBytes), isBehindDisk: true } : reply;
}

/** Tells the main process what it can save. A failure is shown, because no edit would be saved then. */
function setLiveDocument(announcement: LiveDocumentAnnouncement | null): void {
  desktop().setLiveDocument(announcement).catch(reportAs("setLiveDocument"));
}

function ignore(): void {}

/** Shows a citation of the document on screen as soon as its viewer has loaded. */
export function showCitationOnceLoaded(citation: CitationTarget): void {
  updateOnScreen(onScreen.get()?.document, { citation });
}

/** Returns the citation that has waited for this document's viewer, and forgets it. */
function takeCitation(document: MountedDocument): CitationTarget | undefined {
  const citation = onScreen.get()?.citation;
  updateOnScreen(document, { citation: undefined });
  return citation;
}

/** Shows a citation in an in-page viewer. One that it can't place leaves the document as it is. */
export function showCitation(handle: ViewerHandle, target: CitationTarget): void {
  panelError.set(undefined);
  handle.showCitation(target).catch(ignore);
}

/** Registers an in-page viewer that has loaded the document on screen. */
export function handleViewerReady(viewer: ViewerHandle): void {
  const { document, startLine } = onScreen.get() ?? {};
  if (!document) return;
  const loaded = { viewer, isLoaded: true, diskSync: INITIAL_DISK_SYNC, startLine: undefined };
  updateOnScreen(document, loaded);
  if (startLine !== undefined) viewer.moveCaret?.(startLine);
  if (onScreen.get()?.opensWithEdits) {
    viewer.live?.noteUnsaved();
    handleDocumentEdited();
  }
  const announcement = liveDocumentAnnouncement(document, viewer.live);
  setLiveDocument(announcement);
  // A change on disk between the read and now was ignored, as no document was loaded yet.
  if (announcement) reconcileDiskChange(document.agentId).catch(reportAs("observeOpenDocument"));
  if (announcement?.capabilities.includes("operate-in-place")) {
    announceMountReport(document, { editable: true });
  }
  viewer.onPageChange?.((page) => announceMountReport(document, page));
  const citation = takeCitation(document);
  if (citation) showCitation(viewer, citation);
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
  const document = topMountKey.get() === mountKey ? onScreen.get()?.document : undefined;
  const isCurrent = () => document !== undefined && onScreen.get()?.document === document;
  const startsAtPage = onScreen.get()?.startPage !== undefined;

  const { resumed, ...report } = await mountAtStartPage(document, agentId, mount).catch((error) => {
    updateOnScreen(document, { hasFailedToLoad: true });
    if (document && isCurrent()) announceMountReport(document, { editable: false });
    // A change on disk since the read was ignored, as no document was loaded.
    reconcileDiskChange(agentId).catch(reportAs("observeOpenDocument"));
    throw error;
  });
  recordMount(agentId, { docPath, version }, report);
  if (!document || !isCurrent()) return;
  if (!onScreen.get()?.isLoaded) void followNativePage(document);
  const activeCitation = async () =>
    version === undefined ? activeCitationTarget(agentId, docPath) : null;
  const pending = takeCitation(document);
  const isTurning = pending !== undefined;
  const loaded = { isLoaded: true, diskSync: INITIAL_DISK_SYNC, activeCitation, isTurning };
  updateOnScreen(document, loaded);
  if (version === undefined) {
    reconcileDiskChange(agentId).catch(reportAs("observeOpenDocument"));
    const editable = !document.readOnly && !isViewOnlyFormat(docPath);
    announceMountReport(document, { editable });
  }

  const comesBack = !pending && (startsAtPage || resumed !== undefined);
  try {
    const citation = pending ?? (await activeCitation());
    if (!citation || !isCurrent()) return;
    await desktop().showViewerCitation(comesBack ? { ...citation, keepsPlace: true } : citation);
  } catch (error) {
    // The document may have lost the cited passage since. It stays on screen all the same, and whoever
    // comes back to it has asked for no citation.
    if (isCurrent() && !comesBack) panelError.set(errorMessage(error));
  } finally {
    updateOnScreen(document, { isTurning: false });
  }
}

/** Keeps the job's context at the native viewer's page, for which this page gets no event. */
async function followNativePage(document: MountedDocument): Promise<void> {
  while (onScreen.get()?.document === document) {
    try {
      const page = await desktop().viewerPage(CANVAS_SLOT);
      if (page) announceMountReport(document, page);
    } catch (error) {
      return updateOnScreen(document, { viewerFailure: errorMessage(error) });
    }
    await new Promise((resolve) => setTimeout(resolve, PAGE_POLL_MS));
  }
}

/** Only the first mount that ends opens at the start page; a later one of the same viewer is new. */
async function mountAtStartPage(
  document: MountedDocument | undefined,
  agentId: string,
  { slot, docPath, mountKey, version }: ViewportMount,
): Promise<NativeMount> {
  const startPage = document && onScreen.get()?.startPage;
  const request = [slot, agentId, docPath, mountKey, version] as const;
  try {
    return await (startPage === undefined
      ? desktop().mountViewerDocument(...request)
      : desktop().mountViewerDocument(...request, startPage));
  } finally {
    if (document) updateOnScreen(document, { startPage: undefined });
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

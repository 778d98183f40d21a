/*
 * Connects the selected job's canvas in the stores to the viewer that draws it, and asks what to
 * do when a document has changed both on screen and on disk. The panel only reads the stores; the
 * callbacks it hands to the viewer change them, and the change comes back as new props. The
 * conflict question works apart from the panel: it follows `diskConflict` and passes the choice to
 * `resolveDiskConflict`. While that choice is carried out it covers the viewers, and the keyboard
 * goes back to the document afterwards if it was there before.
 */
import { useCoverViewers, useIsCoveredByDialog } from "@kyr/agent-ui/lib/covering-dialogs.ts";
import { DiskConflictDialog } from "@kyr/agent-ui/viewer/disk-conflict-dialog.tsx";
import { defaultViewerHost } from "@kyr/agent-ui/viewer/viewer-host.ts";
import { ViewerPanel, type ViewerPanelProps } from "@kyr/agent-ui/viewer/viewer-panel.tsx";
import { useEffect, useRef, useState } from "react";
import { deskFor } from "../desk/use-desk.ts";
import { fsGeneration, selectedAgentId } from "../shared/selection.ts";
import { derive, useStore } from "../shared/store.ts";
import { setViewerBounds } from "../shared/viewer-placement.ts";
import { activeTab, withReload } from "./canvas.ts";
import { handleCanvasMessage } from "./canvas-messages.ts";
import { closeTab, collapseCanvas, selectTab, selectVersion } from "./canvas-operations.ts";
import { panelError, selectedCanvas, updateCanvas } from "./canvas-store.ts";
import { paneSize } from "./context-announcer.ts";
import type { ConflictChoice } from "./disk-sync.ts";
import { enterDocument, isInDocument } from "./document-keyboard.ts";
import { listVersions, loadBytes, restoreVersion } from "./document-reads.ts";
import {
  diskConflict,
  handleDocumentEdited,
  isConflictUnreadable,
  resolveDiskConflict,
  unsavedChanges,
} from "./document-save.ts";
import { onScreen } from "./on-screen.ts";
import {
  type ActiveCitationTarget,
  handleViewerReady,
  mountInViewer,
  releaseViewer,
  setViewerCovered,
} from "./viewer-mount.ts";

interface CanvasPanelProps
  extends Pick<
    ViewerPanelProps,
    "desk" | "citationStrip" | "onFocus" | "focused" | "onOpenExternalLink"
  > {
  readonly activeCitationTarget: ActiveCitationTarget;
}

/**
 * Built once for the module, so these callbacks keep their identity from one render to the next.
 * They are spread first in the JSX, so a prop of the same name from `props` or `state` would win.
 */
const OPERATIONS = {
  host: defaultViewerHost,
  onSelectTab(tabId: string) {
    deskFor.set(undefined);
    // `selectTab` starts before `enterDocument` is called, which receives its result. Nothing here
    // waits for either.
    void enterDocument(selectTab(tabId));
  },
  onCloseTab: closeTab,
  onCollapse: collapseCanvas,
  onError: panelError.set,
  onGeometryChange: paneSize.set,
  loadBytes,
  onViewerReady: handleViewerReady,
  onDocumentEdited: handleDocumentEdited,
  listVersions,
  restoreVersion,
  onSelectVersion: selectVersion,
  onCanvasMessage: handleCanvasMessage,
  releaseViewer,
  setViewerBounds,
  setViewerCovered,
} satisfies Partial<ViewerPanelProps>;

const nativeViewerFailure = derive([onScreen], (mount) => mount?.viewerFailure);

function reloadTop(): void {
  // Reads the selection at the moment of the call, not at render. A document's reload count goes
  // up by one (none becomes 1), a page's version likewise; without a selected job or canvas
  // nothing happens.
  updateCanvas(selectedAgentId.get(), withReload);
}

/** The selected job's canvas; nothing when it has none. A collapsed one stays mounted, but hidden. */
export function CanvasPanel({ activeCitationTarget, ...props }: CanvasPanelProps) {
  const isUnderDialog = useIsCoveredByDialog();
  const agentId = useStore(selectedAgentId);
  const canvas = useStore(selectedCanvas);
  const viewerFailure = useStore(nativeViewerFailure);
  const state = {
    error: useStore(panelError),
    unsavedChanges: useStore(unsavedChanges),
    refreshToken: useStore(fsGeneration),
  };
  // The hooks all stand above this return, because React needs the same hooks in the same order on
  // every render.
  if (agentId === undefined || !canvas) return null;
  return (
    <div hidden={canvas.collapsed} className="size-full min-h-0 min-w-0 flex-1">
      <ViewerPanel
        {...OPERATIONS}
        {...props}
        {...state}
        agentId={agentId}
        entry={activeTab(canvas).entry}
        tabs={canvas.tabs}
        activeTabId={canvas.activeTabId}
        collapsed={canvas.collapsed}
        coveredByDialog={isUnderDialog}
        viewerFailure={viewerFailure}
        onReload={reloadTop}
        mountInViewer={(mount) => mountInViewer(mount, activeCitationTarget)}
      />
    </div>
  );
}

/** The conflict dialog, while the document on screen and its file have both changed. */
export function DiskConflictQuestion() {
  const conflict = useStore(diskConflict);
  // Kept here and not in the dialog, which unmounts as soon as `diskConflict` clears, possibly
  // before the choice has been carried out.
  const [isAnswered, setAnswered] = useState(false);
  // What somebody typed into the version that they have given up would go with it.
  useCoverViewers(isAnswered);
  const answer = async (choice: ConflictChoice) => {
    setAnswered(true);
    // `finally` lifts the cover after a failure too, and the rejection still reaches whoever holds
    // the returned promise.
    await resolveDiskConflict(choice).finally(() => setAnswered(false));
  };
  return conflict ? <ConflictDialog docPath={conflict} answer={answer} /> : null;
}

/**
 * Mounts when a conflict appears and unmounts when it is gone, so its state and its cleanup belong
 * to one showing of the dialog.
 */
function ConflictDialog(props: {
  readonly docPath: string;
  /** Resolves when edits that the person gives up have left the screen. */
  readonly answer: (choice: ConflictChoice) => Promise<void>;
}) {
  const { docPath, answer } = props;
  const isUnreadable = useStore(isConflictUnreadable);
  // The initializer runs in the first render, before the dialog is in the page and can take the
  // focus. Asking later could give the dialog's own state.
  const [wasInDocument] = useState(isInDocument);
  // Starts out resolved, so a conflict that goes away unanswered leaves nothing to wait for. A ref
  // lets the cleanup read the latest promise without another render.
  const resolved = useRef(Promise.resolve());
  const resolve = (choice: ConflictChoice) => {
    resolved.current = answer(choice);
  };
  useEffect(() => {
    // By itself, the focus would return to what had it last in this page, which is not a native viewer.
    if (wasInDocument) return () => void enterDocument(resolved.current);
    return undefined;
  }, [wasInDocument]);
  return (
    <DiskConflictDialog
      docPath={docPath}
      isUnreadable={isUnreadable}
      onReload={() => resolve("reload")}
      onKeep={() => resolve("keep")}
    />
  );
}

/*
 * Lays out the canvas: a header with tabs, rows that belong to the active document, an error line,
 * and the content itself. The entry's kind and format decide what fills the content area: a frame
 * for a canvas page, a viewport for documents in the native viewer, and DocumentViewer for the
 * rest. The native view lies over the page, so the panel gathers what would be hidden beneath it
 * and reports that through setViewerCovered. Tabs, entry and version come from the caller; the
 * panel's own state is whether its two menus are open.
 */
import {
  hasInFileRevisionHistory,
  isViewOnlyFormat,
  resolveViewerKind,
  usesEngineView,
} from "@kyr/agent-protocol/documents.ts";
import type { CanvasMessage } from "@kyr/desktop-protocol/canvas-messages.ts";
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { useCoverViewers } from "../lib/covering-dialogs.ts";
import {
  createSettledSizeTracker,
  measuredGeometry,
  motionSettleMs,
  type PaneSize,
} from "../lib/settled-layout.ts";
import { CanvasFrame, type CanvasFrameProps } from "./canvas-frame.tsx";
import { CitationStrip, type CitationStripProps } from "./citation-strip.tsx";
import { DeskChip } from "./desk-chip.tsx";
import { DocumentViewer } from "./document-viewer.tsx";
import { PanelHeader } from "./panel-header.tsx";
import {
  type CanvasEntry,
  type CanvasPage,
  type CanvasTab,
  type DocumentEntry,
  documentKey,
  entryLabel,
  mountKey,
} from "./shared/canvas.ts";
import { DocumentLoadFailure } from "./shared/document-load-failure.tsx";
import type { ViewerHandle } from "./shared/viewer-handle.ts";
import { TabStrip } from "./tab-strip.tsx";
import type { OpenExternalLink } from "./text/markdown-viewer.tsx";
import type { LoadedBytes, LoadPurpose } from "./text/text-session.ts";
import { useReportedFlag } from "./use-reported-flag.ts";
import { VersionToolbar, type VersionToolbarProps } from "./version-toolbar.tsx";
import type { ViewerHost } from "./viewer-host.ts";
import { type ViewerRect, ViewerViewport, type ViewportMount } from "./viewer-viewport.tsx";

/** The job's desk, which the panel can show over its content. */
export interface PanelDesk {
  /**
   * While true, no tab is marked active, the document's rows are hidden, and the content beneath
   * stays mounted but inert.
   */
  readonly active: boolean;
  /** Shows or hides the desk. */
  readonly onSelect: () => void;
  readonly content: ReactNode;
  /** Follows the desk chip. */
  readonly badge?: ReactNode;
}

/** What the content area needs to show an entry of any kind. */
interface PanelContentProps {
  readonly agentId: string;
  /** The active tab's entry. */
  readonly entry: CanvasEntry;
  /** The panel is not laid out, but stays mounted. */
  readonly collapsed?: boolean;
  /** Sets or clears the error line. */
  readonly onError: (message: string | undefined) => void;

  readonly host: ViewerHost;
  readonly loadBytes: (
    docPath: string,
    version: number | undefined,
    purpose: LoadPurpose,
  ) => Promise<LoadedBytes>;
  readonly onViewerReady: (handle: ViewerHandle) => void;
  readonly onDocumentEdited: () => void;
  readonly onOpenExternalLink: OpenExternalLink;

  /** Why the native viewer has stopped showing the document. */
  readonly viewerFailure?: string | undefined;
  /** Loads what is on top again. */
  readonly onReload: () => void;
  readonly mountInViewer: (mount: ViewportMount) => Promise<unknown>;
  readonly releaseViewer: (slot: number) => void;
  readonly setViewerBounds: (slot: number, rect: ViewerRect | null) => void;

  readonly onCanvasMessage: (
    message: CanvasMessage,
    page: CanvasPage,
  ) => ReturnType<CanvasFrameProps["onMessage"]>;
}

/**
 * Adds the document's path in front of an operation's own arguments. A function that takes
 * (version, expectedHash, expectedRevisionCount) becomes one that takes (docPath, version,
 * expectedHash, expectedRevisionCount), with the same result. VersionToolbar can thus stay unaware
 * of paths, and DocumentRows binds them.
 */
type ForDocument<Operation> = Operation extends (...args: infer Args) => infer Result
  ? (docPath: string, ...args: Args) => Result
  : never;

export interface ViewerPanelProps
  extends PanelContentProps,
    Pick<VersionToolbarProps, "onSelectVersion" | "refreshToken"> {
  readonly tabs: readonly CanvasTab[];
  readonly activeTabId: string;
  /** Absent while it is not known. */
  readonly unsavedChanges?: boolean | undefined;
  readonly onSelectTab: (tabId: string) => void;
  readonly onCloseTab: (tabId: string) => void;
  readonly onCollapse: () => void;
  /** Hides or docks the chat; without it there is no such button. */
  readonly onFocus?: () => void;
  /** The chat is not docked. */
  readonly focused?: boolean;
  readonly desk?: PanelDesk | undefined;
  /** Absent when the document has no citations. */
  readonly citationStrip?: CitationStripProps | undefined;
  readonly error?: string | undefined;
  readonly listVersions: ForDocument<VersionToolbarProps["listVersions"]>;
  readonly restoreVersion: ForDocument<VersionToolbarProps["restoreVersion"]>;
  /** A dialog of the page is open, which the native viewer would lie over. */
  readonly coveredByDialog?: boolean;
  /**
   * Concerns native documents only; for a canvas page, or a document that is rendered in the page,
   * the reported flag is false.
   */
  readonly setViewerCovered: (covered: boolean) => void;
  /** Receives the content area's size once it has settled, and null when the area is gone. */
  readonly onGeometryChange?: (size: PaneSize | null) => void;
}

/**
 * The location is checked before the format, so a file that is both outside the folder and
 * view-only gets the first explanation. Undefined means that there is nothing to explain here.
 * Historical revisions are not considered; VersionToolbar labels them.
 */
function whyReadOnly({ docPath, readOnly }: DocumentEntry): string | undefined {
  if (readOnly) return "This file is outside this task's folder, so it opens read-only.";
  return isViewOnlyFormat(docPath)
    ? "Only .docx files can be edited here. To change this one, download it as DOCX."
    : undefined;
}

/** The canvas beside a job's chat: its tabs, and the document or page on the active one. */
export function ViewerPanel(props: ViewerPanelProps) {
  const { entry, desk, collapsed = false, coveredByDialog = false } = props;
  const [pickerOpen, setPickerOpen] = useState(false);
  const [tabListOpen, setTabListOpen] = useState(false);
  // Refers to the container that holds both desk and content, so the observed element stays the
  // same when the tab or the desk changes.
  const content = useRef<HTMLDivElement>(null);
  useSettledSize(content, props.onGeometryChange);

  // Undefined for a canvas page, which has no document rows, no read-only notice and no native
  // view.
  const shown = entry.kind === "document" ? entry : undefined;
  const showsDesk = desk?.active ?? false;
  useCoverViewers(pickerOpen || tabListOpen);
  // A collapsed canvas and an active desk count as well as menus and dialogs, since the native
  // view does not follow the page's own stacking and would lie over them.
  const isOverlaid = pickerOpen || tabListOpen || collapsed || coveredByDialog || showsDesk;
  useReportedFlag(
    shown !== undefined && showsNativeViewer(shown) && isOverlaid,
    props.setViewerCovered,
  );

  return (
    <div
      data-testid="viewer-panel"
      className="flex size-full min-h-0 min-w-0 flex-col bg-background"
    >
      <PanelHeader
        whyReadOnly={shown && !showsDesk ? whyReadOnly(shown) : undefined}
        focused={props.focused ?? false}
        onFocus={props.onFocus}
        onCollapse={props.onCollapse}
      >
        {desk && <DeskChip active={desk.active} onSelect={desk.onSelect} badge={desk.badge} />}
        <TabStrip
          tabs={props.tabs.map((tab) => ({ id: tab.id, label: entryLabel(tab.entry) }))}
          activeTabId={showsDesk ? "" : props.activeTabId}
          unsavedChanges={props.unsavedChanges}
          onSelectTab={props.onSelectTab}
          onCloseTab={props.onCloseTab}
          onListOpenChange={setTabListOpen}
        />
      </PanelHeader>
      {shown && !showsDesk && (
        <DocumentRows {...props} entry={shown} onPickerOpenChange={setPickerOpen} />
      )}
      {props.error && (
        <p
          role="alert"
          data-testid="canvas-error"
          className="wrap-anywhere max-h-24 shrink-0 select-text overflow-y-auto border-b bg-support-error-subtler px-3 py-2 text-support-error-strong text-xs"
        >
          {props.error}
        </p>
      )}
      <div ref={content} className="relative min-h-0 flex-1">
        {showsDesk && (
          <div
            data-testid="canvas-desk"
            className="absolute inset-0 z-10 overflow-auto bg-background"
          >
            {desk?.content}
          </div>
        )}
        <div inert={showsDesk} className="absolute inset-0 isolate">
          <PanelContent {...props} covered={pickerOpen} />
        </div>
      </div>
    </div>
  );
}

function showsNativeViewer({ docPath, docKind }: DocumentEntry): boolean {
  return usesEngineView(resolveViewerKind(docPath, docKind));
}

type DocumentRowsProps = ViewerPanelProps &
  Pick<VersionToolbarProps, "onPickerOpenChange"> & { readonly entry: DocumentEntry };

/** The citation strip and the version row, where the document has them. */
function DocumentRows({ entry, citationStrip, ...props }: DocumentRowsProps) {
  const { docPath, docKind, version } = entry;
  // A read-only file gets no row, since the row offers a restore that would change the file. For
  // other files the resolved kind decides whether the format keeps revisions inside the file.
  const showsVersionRow =
    !entry.readOnly && hasInFileRevisionHistory(resolveViewerKind(docPath, docKind));
  return (
    <>
      {citationStrip && version === undefined && <CitationStrip {...citationStrip} />}
      {showsVersionRow && (
        <VersionToolbar
          // Another job may have a document of the same name.
          key={`${props.agentId} ${docPath}`}
          version={version}
          mount={entry.mount}
          listVersions={() => props.listVersions(docPath)}
          restoreVersion={(...revision) => props.restoreVersion(docPath, ...revision)}
          onSelectVersion={props.onSelectVersion}
          onError={props.onError}
          refreshToken={props.refreshToken}
          onPickerOpenChange={props.onPickerOpenChange}
        />
      )}
    </>
  );
}

/**
 * Only the version picker counts as covered here, because the viewport's notice speaks of the
 * version history. The tab list, the desk and dialogs are reported through setViewerCovered
 * without that notice.
 */
function PanelContent({ entry, covered, ...props }: PanelContentProps & { covered: boolean }) {
  // The key joins page id and version, so when a page goes from version 1 to 2 it gets a fresh
  // frame instead of a new URL in the old one.
  if (entry.kind === "page") {
    const { page, url } = entry;
    return (
      <CanvasFrame
        key={`${page.pageId}:${page.version}`}
        url={url}
        title={page.title}
        onMessage={(message) => props.onCanvasMessage(message, page)}
      />
    );
  }
  const { docPath, version } = entry;
  // Used as the React key, so a change of it creates a new viewer and state such as a load failure
  // does not pass from one document to the next.
  const key = mountKey(entry, props.agentId);
  if (showsNativeViewer(entry)) {
    const { viewerFailure: headline, onReload } = props;
    // Replacing the viewport unmounts it, which clears its bounds and releases the slot. Retry
    // goes to the caller, and the viewport returns once viewerFailure is undefined again.
    if (headline !== undefined)
      return <DocumentLoadFailure failure={{ headline }} onRetry={onReload} />;
    return (
      <ViewerViewport
        key={key}
        slot={0}
        mountKey={key}
        docPath={docPath}
        version={version}
        covered={covered}
        collapsed={props.collapsed}
        onMount={props.mountInViewer}
        onRelease={props.releaseViewer}
        onBounds={props.setViewerBounds}
      />
    );
  }
  // Path and version are bound here, and the viewer adds only the purpose of a load. A historical
  // version opens read-only whatever the entry's own flag says.
  return (
    <DocumentViewer
      key={key}
      documentKey={documentKey(entry, props.agentId)}
      docPath={docPath}
      kind={entry.docKind}
      loadBytes={(purpose) => props.loadBytes(docPath, version, purpose)}
      readOnly={version !== undefined || entry.readOnly === true}
      host={props.host}
      onReady={props.onViewerReady}
      onEdited={props.onDocumentEdited}
      onOpenExternalLink={props.onOpenExternalLink}
    />
  );
}

/** Reports the element's size once the pane's animation has ended, and null when it is removed. */
function useSettledSize(
  ref: RefObject<HTMLElement | null>,
  onSettled: ViewerPanelProps["onGeometryChange"],
): void {
  // Calls the newest onSettled without making it a dependency, so a caller that passes a new
  // function with each render does not restart the observer.
  const report = useEffectEvent((size: PaneSize | null) => onSettled?.(size));
  const isWanted = onSettled !== undefined;
  useEffect(() => {
    const element = ref.current;
    if (!element || !isWanted) return;
    // Waits for the length of the pane's motion, so that the sizes passed through during an
    // animation are not reported one by one.
    const tracker = createSettledSizeTracker((size: PaneSize | null) => report(size), {
      debounceMs: motionSettleMs(element),
    });
    const observer = new ResizeObserver(([change]) => {
      tracker.push(measuredGeometry(change?.contentRect));
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      // Cancelling comes before the final null; a size still waiting in the tracker could
      // otherwise arrive after it and describe an area that is gone.
      tracker.cancel();
      report(null);
    };
  }, [ref, isWanted]);
}

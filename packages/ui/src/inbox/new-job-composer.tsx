/*
 * Draws the screen on which a job is started, from two hooks that `NewJobComposer` calls: one
 * result holds the desk and the request, the other the import of a session. The mode then picks a
 * one-column or a two-column layout, and both objects are handed down whole to the parts that read
 * them. Changes go back through functions on those objects, so the parts here hold no state of
 * their own beyond the refs that return focus after an import. The session picker is drawn beside
 * the scrolling content, which is inert while the picker is open.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { ExternalSessionSource } from "@kyr/desktop-protocol/records.ts";
import type { DeskFile } from "@kyr/desktop-protocol/results.ts";
import { type ReactNode, useEffect, useRef } from "react";
import { DeskPreview } from "../files/desk-preview.tsx";
import { TranscriptGlyph } from "../files/open-action.tsx";
import { DeskChip } from "../viewer/desk-chip.tsx";
import { ExternalSessionPicker } from "./external-session-picker.tsx";
import { deskSection } from "./start-desk-section.tsx";
import { requestBox } from "./start-request-box.tsx";
import type { NewJobComposerProps } from "./start-screen-props.ts";
import { useSessionImport } from "./use-session-import.ts";
import { type StartScreen, useStartScreen } from "./use-start-screen.ts";

/** The source on which the import picker opens. */
const DEFAULT_IMPORT_SOURCE: ExternalSessionSource = "claude-code";

/**
 * Shared by the refusal, the drop error and the import error. `wrap-anywhere` lets a long path or
 * word break instead of widening the column.
 */
const ERROR_TEXT = "wrap-anywhere px-1 text-sm text-support-error-strong";

/**
 * Taken from the hook's return type, so the parts below follow the hook when it changes.
 */
type SessionImport = ReturnType<typeof useSessionImport>;

interface LayoutProps {
  screen: StartScreen;
  sessions: SessionImport;
}

/**
 * The screen on which a job is started: the person gathers a folder, documents or the sample, and
 * writes the first request. It fills its parent and scrolls by itself.
 */
export function NewJobComposer(props: NewJobComposerProps) {
  // Both hooks run here, above the choice of layout. `OneColumn` and `TwoColumns` are different
  // components, so React discards everything below when the mode moves into or out of "documents";
  // whatever must outlast that switch has to live in these hooks. Moving between the other modes
  // keeps `OneColumn` mounted.
  const screen = useStartScreen(props);
  const sessions = useSessionImport(props);
  const Layout = screen.mode === "documents" ? TwoColumns : OneColumn;
  return (
    <div className="relative h-full min-h-0 flex-1" {...screen.dropZoneProps}>
      <div aria-live="polite" className="sr-only">
        {screen.isSampleReady && <p>Sample agreement added. Question, editable.</p>}
        {screen.previewing && <p>Preview of {screen.previewing.name}, read-only</p>}
      </div>
      <div inert={sessions.picker !== undefined} className="relative h-full overflow-y-auto">
        <Layout screen={screen} sessions={sessions} />
      </div>
      {sessions.picker && <ExternalSessionPicker {...sessions.picker} />}
    </div>
  );
}

/**
 * Serves each mode but "documents". On landing the desk section takes the place of headline,
 * request box and refusal. The import entry appears only in this layout, and only when
 * `importWired` is set.
 */
function OneColumn({ screen, sessions }: LayoutProps) {
  const isLanding = screen.mode === "landing";
  // The landing content is centred in the full height. The plain composer starts at a fixed
  // distance from the top instead, so its headline stays put while the box or the notices below it
  // grow.
  const spacing = isLanding ? "min-h-full justify-center gap-2 py-4" : "gap-6 pt-[18vh] pb-8";
  return (
    <div className={`motion-content-enter mx-auto flex max-w-2xl flex-col px-8 ${spacing}`}>
      {isLanding ? (
        deskSection(screen)
      ) : (
        <>
          <Headline title="What should the agent work on?">
            Describe the task. You can add a folder or documents if you want — the agent reads,
            writes, and asks when it needs you.
          </Headline>
          {requestBox(screen)}
          <Refusal screen={screen} />
        </>
      )}
      {sessions.importWired && <ImportEntry sessions={sessions} isLanding={isLanding} />}
      <Notices screen={screen} sessions={sessions} />
    </div>
  );
}

/**
 * The request is on the left, and the desk or a preview on the right. The desk stays mounted and
 * is only hidden during a preview, so closing the preview doesn't build it anew. The preview is
 * keyed by path, so another file gets a fresh one. While `starting` is set, it replaces the whole
 * left side and the right side turns inert, so the selection can't change under a job that is
 * being created.
 */
function TwoColumns({ screen, sessions }: LayoutProps) {
  const { props, isSampleReady, previewing } = screen;
  // Only the sample stacks its two halves on a narrow window; chosen documents keep both columns
  // at any width.
  const stacking = isSampleReady ? "max-[641px]:h-auto max-[641px]:grid-cols-1" : "";
  // The one way back from a preview, shared by the desk chip, the tab's close button and the
  // preview itself. The chip receives it only during a preview, since otherwise the desk is
  // already in view.
  const showDesk = () => screen.change({ previewing: undefined });
  return (
    <div className={`grid h-full grid-cols-2 grid-rows-1 ${stacking}`}>
      <div className="relative flex min-h-0 min-w-0 flex-col overflow-y-auto">
        {props.starting ?? (
          <div className="motion-content-enter m-auto flex w-full max-w-xl flex-col gap-3 px-[4%] py-8">
            {isSampleReady ? (
              <Headline title="Ask about the sample agreement">
                Edit the question or press Start.
              </Headline>
            ) : (
              <Headline title="What should the agent work on?">
                Select pages on the desk to narrow the request, or ask about all of them.
              </Headline>
            )}
            {requestBox(screen)}
            <Refusal screen={screen} />
            <Notices screen={screen} sessions={sessions} />
          </div>
        )}
      </div>
      <div inert={Boolean(props.starting)} className="flex min-h-0 min-w-0 flex-col border-l">
        <div className="flex h-11 shrink-0 items-center gap-1.5 border-b px-3">
          <DeskChip active={!previewing} onSelect={previewing && showDesk} />
          {previewing && <PreviewTab file={previewing} onClose={showDesk} />}
        </div>
        <div hidden={previewing !== undefined} className="flex min-h-0 flex-1 flex-col">
          {deskSection(screen)}
        </div>
        {previewing && props.preview && (
          <div className="relative flex min-h-0 flex-1 flex-col">
            <DeskPreview
              key={previewing.absolutePath}
              file={previewing.absolutePath}
              host={props.preview}
              onClose={showDesk}
            />
          </div>
        )}
      </div>
    </div>
  );
}

function Headline({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="mb-2 text-balance text-center">
      <h1 className="font-display text-2xl leading-tight">{title}</h1>
      <p className="mt-2 text-muted-foreground text-sm">{children}</p>
    </div>
  );
}

/**
 * The name may be cut short, so the full path is in its tooltip. Closing the tab ends the preview
 * but leaves the document on the desk.
 */
function PreviewTab({ file, onClose }: { file: DeskFile; onClose: () => void }) {
  return (
    <div className="flex h-7 min-w-0 items-center gap-2 rounded-md bg-brand-tint pr-0.5 pl-2.5 text-xs">
      <span title={file.absolutePath} className="truncate font-medium">
        {file.name}
      </span>
      <span className="shrink-0 text-muted-foreground">Read-only</span>
      <button
        type="button"
        aria-label={`Close ${file.name}`}
        onClick={onClose}
        className="size-6 shrink-0 cursor-pointer rounded-sm text-base text-muted-foreground leading-none outline-ring hover:text-foreground focus-visible:outline-2"
      >
        ×
      </button>
    </div>
  );
}

/**
 * Says why the job can't start. Each refused press creates a new alert, so that a screen reader
 * announces it again.
 */
function Refusal({ screen: { refusedPresses, missing } }: { screen: StartScreen }) {
  // The count, not `missing`, decides whether anything shows: an unfinished request draws no
  // complaint until a start has been refused once.
  if (refusedPresses === 0) return null;
  return (
    <p key={refusedPresses} role="alert" className={ERROR_TEXT}>
      {missing}
    </p>
  );
}

/**
 * Offers the import and takes the focus back afterwards. The button is disabled during a scan and
 * lies in the inert part while the picker is open, so the focus can't stay on it through either.
 */
function ImportEntry({ sessions, isLanding }: { sessions: SessionImport; isLanding: boolean }) {
  const button = useRef<HTMLElement>(null);
  // Scanning and the open picker count as one absence, so passing straight from one to the other
  // doesn't trigger the return of focus.
  const isAway = sessions.picker !== undefined || sessions.scanning;
  // Remembers the value from the last run of the effect. It starts as false, so the first render
  // never takes the focus from the request field.
  const wasAway = useRef(false);
  useEffect(() => {
    // The picker takes the focus with it when it closes.
    if (wasAway.current && !isAway && document.activeElement === document.body) {
      // Reached only when the focus has fallen back to the body. If the person has already moved
      // to another control, it stays there.
      button.current?.focus();
    }
    // Has to come after the test above, which needs the earlier value. A press stores true, and
    // the close that follows finds true here and `isAway` false, which is the one combination that
    // restores the focus.
    wasAway.current = isAway;
  }, [isAway]);

  return (
    <div
      className={`flex flex-col ${isLanding ? "items-start border-t pt-3" : "items-center gap-4"}`}
    >
      {!isLanding && (
        <div aria-hidden className="flex w-full items-center gap-3 text-muted-foreground text-xs">
          <hr className="flex-1" />
          or
          <hr className="flex-1" />
        </div>
      )}
      <ActionButton
        ref={button}
        variant="ghost"
        className={`ui-ghost ${isLanding ? "-ml-2" : ""}`}
        iconStart={TranscriptGlyph}
        label={sessions.scanning ? "Looking for sessions…" : "Continue a session from another tool"}
        isDisabled={sessions.scanning}
        onPress={() => sessions.showSource(DEFAULT_IMPORT_SOURCE)}
      />
    </div>
  );
}

/**
 * The import error waits until the picker is closed. The status line is always present, also when
 * empty, so that screen readers notice a change of its text.
 */
function Notices({ screen: { dropError, over }, sessions }: LayoutProps) {
  // An error wins over the hint. With neither, the value is `false` or empty, which React draws as
  // nothing.
  const dropMessage = dropError ?? (over && "Drop to add it to this task");
  return (
    <div>
      {/* The line keeps its room, so that a drag moves nothing under the pointer. */}
      <p
        role="status"
        className={`min-h-5 ${dropError ? ERROR_TEXT : "px-1 text-muted-foreground text-sm"}`}
      >
        {dropMessage}
      </p>
      {!sessions.picker && sessions.importError !== null && (
        <p role="alert" className={ERROR_TEXT}>
          {sessions.importError}
        </p>
      )}
    </div>
  );
}

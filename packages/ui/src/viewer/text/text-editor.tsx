/*
 * Puts one text file on screen in a source editor and, when the caller can render the text, lets
 * the person switch between source and preview. A layout effect opens the session once per mount,
 * moving the load state from loading to ready or error. After that, edits and cursor moves reach
 * the status bar through a ref without changing that state, while content taken in by the session
 * replaces the ready state and so redraws the notices and preview. Unmounting aborts the signal
 * the session was given.
 */
import { presentIpcError } from "@kyr/desktop-protocol/present-ipc-error.ts";
import {
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { DocumentLoadFailure, type LoadFailure } from "../shared/document-load-failure.tsx";
import type { ViewerHandle } from "../shared/viewer-handle.ts";
import { isReadRendered, leaveText, leftText, noteReading } from "./left-texts.ts";
import type { SourceEditorHandle, SourceEditorOptions } from "./source-editor.ts";
import {
  type LoadedBytes,
  type LoadPurpose,
  type MountSource,
  openTextSession,
  type TextFileFacts,
} from "./text-session.ts";
import { type StatusBarHandle, TextStatusBar } from "./text-status.tsx";

export interface TextEditorProps {
  /** Another path mounts the view afresh. */
  readonly docPath: string;
  /** The next view of the same document goes on with this one's history, selection and scroll position. */
  readonly documentKey?: string;
  /**
   * Looked up afresh for each load, so a new function from the parent takes effect without
   * reopening the session.
   */
  readonly loadBytes: (purpose: LoadPurpose) => Promise<LoadedBytes>;
  /** Read when the view mounts, as is `language`. */
  readonly readOnly?: boolean;
  readonly language?: SourceEditorOptions["language"];
  /** Gives the view a second mode, which shows the text rendered. */
  readonly renderPreview?: (text: string) => ReactNode;
  /**
   * Read once when the session opens; passing another one later changes nothing until the next
   * mount.
   */
  readonly mountSource: MountSource;
  /** Called after each edit by the person. */
  readonly onEdited?: () => void;
  /** Receives the viewer handle once the editor is mounted. */
  readonly onReady?: (handle: ViewerHandle) => void;
}

/**
 * The editor and its facts exist only in the ready phase. The identity of that object matters too,
 * because the preview is memoised on it.
 */
type LoadState =
  | { readonly phase: "loading" }
  | { readonly phase: "ready"; readonly editor: SourceEditorHandle; readonly facts: TextFileFacts }
  | { readonly phase: "error"; readonly failure: LoadFailure };

/** A text file in the source editor, with its notices and a status bar. */
export function TextEditor(props: TextEditorProps) {
  // The key is what reopens the session for another path, since the effect that opens it does not
  // depend on the path. A changed `documentKey` alone does not remount.
  return <TextView key={props.docPath} {...props} />;
}

function TextView(props: TextEditorProps) {
  const { renderPreview } = props;
  const container = useRef<HTMLDivElement>(null);
  const statusBar = useRef<StatusBarHandle>(null);
  const { state, isRendered, setIsRendered } = useTextSession(props, container, statusBar);
  // This is the state object itself, not a copy, so it changes identity exactly when a new ready
  // state is set.
  const ready = state.phase === "ready" ? state : undefined;
  // The state is a new one after each change on disk, and nobody types while the preview shows.
  const preview = useMemo(
    () => isRendered && ready && renderPreview?.(ready.editor.getText()),
    [isRendered, ready, renderPreview],
  );
  useRefreshWhenShown(container, ready?.editor);

  return (
    <div className="flex size-full min-h-0 min-w-0 flex-col">
      {renderPreview && (
        <ViewModeSwitch
          isRendered={isRendered}
          onChoose={(isChosen) => {
            // Only a choice made with the switch is noted. When the session itself asks for the
            // source, the mode changes without a note.
            noteReading(props.documentKey, isChosen);
            setIsRendered(isChosen);
          }}
        />
      )}
      {ready && <FileNotices facts={ready.facts} />}
      <div className="relative min-h-0 flex-1">
        {/* The editor is only hidden, so that its history and selection survive the preview. */}
        <div ref={container} hidden={isRendered} className="absolute inset-0" />
        {ready && isRendered && (
          <section
            aria-label={`${props.docPath}, rendered`}
            // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
            tabIndex={0}
            className="absolute inset-0 overflow-auto outline-ring -outline-offset-2 focus-visible:outline-2"
          >
            {preview}
          </section>
        )}
        {state.phase === "loading" && (
          <p className="absolute inset-0 grid place-items-center text-muted-foreground text-sm">
            Loading document…
          </p>
        )}
        {state.phase === "error" && (
          <div className="absolute inset-0">
            <DocumentLoadFailure failure={state.failure} />
          </div>
        )}
      </div>
      {ready && (
        <TextStatusBar
          ref={statusBar}
          editor={ready.editor}
          facts={ready.facts}
          hidden={isRendered}
        />
      )}
    </div>
  );
}

/** Opens the file in the container. */
function useTextSession(
  props: TextEditorProps,
  container: RefObject<HTMLElement | null>,
  statusBar: RefObject<StatusBarHandle | null>,
) {
  const [state, setState] = useState<LoadState>({ phase: "loading" });
  // Without `renderPreview` the mode must start as source: the editor would otherwise be hidden
  // with no switch to bring it back.
  const [isRendered, setIsRendered] = useState(
    () => props.renderPreview !== undefined && isReadRendered(props.documentKey),
  );
  // Gives the session's long-lived callbacks the props and mode of the latest render. The effect
  // can therefore depend on the two stable refs alone; listing the props there would reopen the
  // file whenever one changed.
  const latest = useEffectEvent(() => ({ ...props, isRendered }));

  // A layout effect, because the scroll position is lost once the editor has left the page.
  useLayoutEffect(() => {
    const mount = new AbortController();
    async function open(element: HTMLElement) {
      const { docPath, documentKey, readOnly = false, language = "plain", mountSource } = latest();
      const { editor, handle, facts } = await openTextSession({
        container: element,
        mountSource,
        readOnly,
        language,
        label: docPath,
        signal: mount.signal,
        // Both this and `onLeave` use the key captured at opening, so what is left behind is filed
        // under the key it was looked up with.
        left: () => leftText(documentKey),
        onLeave: (left) => leaveText(documentKey, left),
        loadBytes: (purpose) => latest().loadBytes(purpose),
        isRendered: () => latest().isRendered,
        showSource: () => setIsRendered(false),
        // The preview is a sibling of the container, hence the search from the parent. Until it is
        // rendered there is nothing to find and the call does nothing.
        focusRendered: () => element.parentElement?.querySelector("section")?.focus(),
        // The status bar mounts only once the state is ready, so earlier cursor moves are dropped
        // here.
        onCursorChange: (cursor) => statusBar.current?.moveCursor(cursor),
        onEdited() {
          statusBar.current?.textChanged();
          latest().onEdited?.();
        },
        // The editor stays the same, but the new state object makes the preview read its text
        // again.
        onTakenIn(newFacts) {
          statusBar.current?.textChanged();
          setState({ phase: "ready", editor, facts: newFacts });
        },
      });
      setState({ phase: "ready", editor, facts });
      latest().onReady?.(handle);
    }
    // The container is rendered in every phase, loading included, so its ref is already set when a
    // layout effect runs. Rendering it conditionally would break this.
    open(container.current!).catch((error) => {
      // A rejection that arrives after unmounting belongs to a view that is gone, so it is not
      // shown.
      if (!mount.signal.aborted) setState({ phase: "error", failure: presentIpcError(error) });
    });
    return () => mount.abort();
  }, [container, statusBar]);

  return { state, isRendered, setIsRendered };
}

/** The editor measures itself only while it is visible: not behind the preview, nor collapsed. */
function useRefreshWhenShown(
  container: RefObject<HTMLElement | null>,
  editor: SourceEditorHandle | undefined,
): void {
  useEffect(() => {
    const element = container.current;
    if (!element || !editor) return;
    // Starting from the current width keeps the observer's first callback from refreshing an
    // editor that is already visible. With widths 0, 640, 800, 0, 800, it refreshes at 640 and at
    // the last 800, but not on the plain resize between them.
    let wasShown = element.clientWidth > 0;
    const observer = new ResizeObserver(() => {
      const isShown = element.clientWidth > 0;
      if (isShown && !wasShown) editor.refresh();
      wasShown = isShown;
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [container, editor]);
}

interface ViewModeSwitchProps {
  readonly isRendered: boolean;
  readonly onChoose: (isRendered: boolean) => void;
}

function ViewModeSwitch({ isRendered, onChoose }: ViewModeSwitchProps) {
  // Exactly one button is pressed at a time, as both states derive from the one flag. Clicking the
  // pressed button still calls `onChoose`, with the unchanged value.
  const modes = [
    { label: "Rendered", isPressed: isRendered, onClick: () => onChoose(true) },
    { label: "Source", isPressed: !isRendered, onClick: () => onChoose(false) },
  ];
  return (
    <div className="flex shrink-0 border-b px-3 py-1.5">
      <fieldset aria-label="View mode" className="flex gap-0.5 rounded-md bg-muted p-0.5">
        {modes.map(({ label, isPressed, onClick }) => (
          <button
            key={label}
            type="button"
            aria-pressed={isPressed}
            onClick={onClick}
            className="h-6 cursor-pointer rounded-sm px-2.5 font-medium text-muted-foreground text-xs outline-ring transition-colors hover:text-foreground focus-visible:outline-2 aria-pressed:bg-background aria-pressed:text-foreground aria-pressed:shadow-xs"
          >
            {label}
          </button>
        ))}
      </fieldset>
    </div>
  );
}

/**
 * The two notices are independent, so both, one or neither may appear.
 */
function FileNotices({ facts }: { readonly facts: TextFileFacts }) {
  return (
    <>
      {facts.undecodable && (
        <p
          role="status"
          className="shrink-0 border-b bg-support-warning-subtler px-3 py-2 text-support-warning-strong text-xs"
        >
          This file is not valid UTF-8. It is shown with replacement characters and cannot be edited
          here; saving it elsewhere writes the original bytes back unchanged.
        </p>
      )}
      {facts.mixedNewlines && (
        <p className="shrink-0 border-b px-3 py-1 text-muted-foreground text-xs">
          Mixed line endings — editing this file normalises them.
        </p>
      )}
    </>
  );
}

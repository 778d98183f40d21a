import { presentIpcError } from "@kyr/desktop-protocol/present-ipc-error.ts";
import {
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { DocumentLoadFailure, type LoadFailure } from "./shared/document-load-failure.tsx";

/** A place in the window, in the page's CSS pixels. */
export interface ViewerRect {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** The size at which a document mounts in a collapsed canvas whose slot was never on screen. */
const COLLAPSED_FALLBACK_RECT: ViewerRect = { x: 0, y: 0, width: 800, height: 600 };

/** The last rectangle with an area that any viewport reported, by slot. */
const lastRealRect = new Map<number, ViewerRect>();

/** A document to show in a native viewer slot. */
export interface ViewportMount {
  readonly slot: number;
  readonly docPath: string;
  readonly mountKey: string;
  /** A historical PDF revision. */
  readonly version?: number | undefined;
}

interface ViewerViewportProps extends ViewportMount {
  /** The native view is hidden behind the version history. */
  readonly covered?: boolean;
  /** The viewport is not laid out, so it has no size of its own. */
  readonly collapsed?: boolean;
  readonly onMount: (mount: ViewportMount) => Promise<unknown>;
  readonly onRelease: (slot: number) => void;
  /** Receives null when the viewport is removed. */
  readonly onBounds: (slot: number, rect: ViewerRect | null) => void;
}

/** Shows a document in a native viewer slot, or why that failed. Key it by what it shows. */
export function ViewerViewport(props: ViewerViewportProps) {
  const [failure, setFailure] = useState<LoadFailure>();
  if (!failure) return <SlotPlaceholder {...props} onError={setFailure} />;
  return <DocumentLoadFailure failure={failure} onRetry={() => setFailure(undefined)} />;
}

/**
 * The placeholder over which the main process lays a native viewer view. It fills its parent,
 * reports where it is, and mounts its document once it has a size.
 */
function SlotPlaceholder(
  props: ViewerViewportProps & { readonly onError: (failure: LoadFailure) => void },
) {
  const { slot, mountKey, covered = false, collapsed = false } = props;
  const ref = useRef<HTMLDivElement>(null);
  const isMeasured = useReportedBounds(ref, slot, collapsed, props.onBounds);

  const mount = useEffectEvent((target: Pick<ViewportMount, "slot" | "mountKey">) =>
    props.onMount({ ...target, docPath: props.docPath, version: props.version }),
  );
  const release = useEffectEvent(props.onRelease);
  const showError = useEffectEvent(props.onError);
  const [isOpening, setOpening] = useState(true);
  useLayoutEffect(() => {
    if (!isMeasured) return;
    let isLeft = false;
    mount({ slot, mountKey }).then(
      () => isLeft || setOpening(false),
      (error) => isLeft || showError(presentIpcError(error)),
    );
    return () => {
      isLeft = true;
      release(slot);
    };
  }, [isMeasured, slot, mountKey]);

  return (
    <div
      ref={ref}
      data-testid="viewer-viewport"
      className="flex size-full min-h-0 flex-1 items-end justify-center"
    >
      {isOpening && (
        <p className="m-auto p-6 text-center text-muted-foreground text-sm">Loading document…</p>
      )}
      {covered && !isOpening && (
        <p data-testid="viewer-covered" className="p-6 text-center text-muted-foreground text-sm">
          The document is behind the version history — close it to see the document again.
        </p>
      )}
    </div>
  );
}

/** Keeps reporting the element's rectangle. Returns whether the slot has been given a usable size. */
function useReportedBounds(
  ref: RefObject<HTMLElement | null>,
  slot: number,
  collapsed: boolean,
  onBounds: ViewerViewportProps["onBounds"],
): boolean {
  const [isMeasured, setMeasured] = useState(false);
  const hasReportedFallback = useRef(false);
  const report = useEffectEvent(onBounds);

  useEffect(() => {
    if (!collapsed || hasReportedFallback.current) return;
    // A canvas that is expanded in the same job as it opens the document needs no stand-in size.
    const timer = setTimeout(() => {
      hasReportedFallback.current = true;
      report(slot, lastRealRect.get(slot) ?? COLLAPSED_FALLBACK_RECT);
      setMeasured(true);
    });
    return () => clearTimeout(timer);
  }, [slot, collapsed]);

  useLayoutEffect(() => {
    const element = ref.current;
    if (collapsed || !element) return;
    return followRect(element, (rect) => {
      report(slot, rect);
      if (rect.width <= 0 || rect.height <= 0) return;
      lastRealRect.set(slot, rect);
      setMeasured(true);
    });
  }, [ref, slot, collapsed]);

  // A layout effect, so that it runs before the next viewport of the slot reports its rectangle.
  useLayoutEffect(() => () => report(slot, null), [slot]);

  return isMeasured;
}

/** Calls the listener now, and whenever a resize or a scroll has moved the element. */
function followRect(element: HTMLElement, listener: (rect: ViewerRect) => void): () => void {
  let last = "";
  const measure = () => {
    const { left, top, width, height } = element.getBoundingClientRect();
    const { round } = Math;
    const rect = { x: round(left), y: round(top), width: round(width), height: round(height) };
    // The transcript scrolls with every streamed word, which must not cost a desktop call each.
    const key = JSON.stringify(rect);
    if (key === last) return;
    last = key;
    listener(rect);
  };
  measure();
  const observer = new ResizeObserver(measure);
  observer.observe(element);
  const listeners = new AbortController();
  const { signal } = listeners;
  window.addEventListener("resize", measure, { signal });
  window.addEventListener("scroll", measure, { signal, capture: true });
  return () => {
    observer.disconnect();
    listeners.abort();
  };
}

import { useEffect, useEffectEvent, useRef } from "react";
import { createSettledSizeTracker, settledWindowRect } from "../lib/settled-layout.ts";
import { TOAST_CLEARANCE_ATTRIBUTE } from "../toasts/toast-clearance.ts";

/** A place in the window's content area, in whole CSS pixels. */
export interface OverlayRect {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

interface ChatOverlaySlotProps {
  readonly kind: "pill" | "card";
  /** Changes whenever the layout around the slot moves. */
  readonly layoutToken: string;
  /** Receives the slot's place once it is at rest, and null while no overlay should be shown. */
  readonly onRect: (rect: OverlayRect | null) => void;
}

/** Both editors keep the line that is being written above the pill: their `COVERED_HEIGHT` follows from this. */
const PILL_HEIGHT = 36;
const CARD_HEIGHT = 320;

const SIZES = {
  pill: { width: "min(20rem, 60%)", height: PILL_HEIGHT },
  card: { width: "min(26rem, 58%)", height: CARD_HEIGHT },
};

/** Reserves the floating chat's place in a pane and reports it. The chat is drawn by another view. */
export function ChatOverlaySlot({ kind, layoutToken, onRect }: ChatOverlaySlotProps) {
  const ref = useRef<HTMLDivElement>(null);
  const reportedToken = useRef<string>(undefined);
  const report = useEffectEvent(onRect);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another kind has another size
  useEffect(() => {
    const element = ref.current!;
    let isReady = reportedToken.current === layoutToken;
    let isCancelled = false;
    const tracker = createSettledSizeTracker<void>(() => report(rectOf(element)));
    const settle = () => {
      if (isReady) tracker.push();
    };
    const observer = new ResizeObserver(settle);
    observer.observe(element);
    window.addEventListener("resize", settle);
    if (isReady) settle();
    else {
      // A layout that changes back before it has settled is still moving.
      reportedToken.current = undefined;
      waitForLayoutMotion(element).then(() => {
        if (isCancelled) return;
        isReady = true;
        reportedToken.current = layoutToken;
        report(rectOf(element));
      }, reportError);
    }
    return () => {
      isCancelled = true;
      observer.disconnect();
      window.removeEventListener("resize", settle);
      tracker.cancel();
      report(null);
    };
  }, [kind, layoutToken]);

  return (
    <div
      ref={ref}
      aria-hidden
      data-testid="chat-overlay-slot"
      data-kind={kind}
      {...{ [TOAST_CLEARANCE_ATTRIBUTE]: "" }}
      style={SIZES[kind]}
      className="pointer-events-none absolute bottom-4 left-4 z-10 opacity-0"
    />
  );
}

function rectOf(element: Element): OverlayRect | null {
  const box = element.getBoundingClientRect();
  const [width, height] = [Math.round(box.width), Math.round(box.height)];
  if (width === 0 || height === 0) return null;
  return { x: Math.round(box.x), y: Math.round(box.y), width, height };
}

/** Resolves when the panes and the sidebar have stopped moving, and the element with them. */
export async function waitForLayoutMotion(element: Element): Promise<void> {
  // One frame applies the new layout, and in the next its transitions are running.
  await new Promise(requestAnimationFrame);
  await new Promise(requestAnimationFrame);
  const moving = [...document.querySelectorAll(".motion-pane, .motion-sidebar")];
  await Promise.allSettled(
    moving.flatMap((pane) => pane.getAnimations()).map(({ finished }) => finished),
  );
  await settledWindowRect(element, { stableForMs: 32 });
}

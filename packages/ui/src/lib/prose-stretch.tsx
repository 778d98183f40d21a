import { type ReactNode, useEffect, useEffectEvent, useRef } from "react";
import { flushSync } from "react-dom";
import { skippedOutOfSight, useIsMeasured } from "./skipped-layout.ts";

/*
 * A long Markdown text is drawn in stretches, one below the other in a flex column. The browser lays out each
 * apart from the others.
 */

interface DrawnStretchProps {
  /** The stretch may still grow, so it is always laid out. */
  readonly isLast?: boolean;
  readonly children: ReactNode;
}

export function DrawnStretch({ isLast = false, children }: DrawnStretchProps) {
  const isMeasured = useIsMeasured();
  return (
    <div className={`markdown-prose min-w-0 ${skippedOutOfSight(isMeasured && !isLast)}`}>
      {children}
    </div>
  );
}

/** How many characters make the text one em higher, in a window of the usual width. */
const CHARS_PER_EM = 55;

interface UndrawnStretchProps {
  /** In characters. */
  readonly length: number;
  /** Otherwise the stretch is drawn only when it is scrolled near. */
  readonly isDrawnWhenIdle?: boolean;
  readonly onDraw: () => void;
}

/** Takes about the room of a stretch that is drawn later, so that it can be scrolled to. */
export function UndrawnStretch({ length, isDrawnWhenIdle = true, onDraw }: UndrawnStretchProps) {
  const ref = useRef<HTMLDivElement>(null);
  const draw = useEffectEvent(onDraw);
  useEffect(() => {
    // Drawn within the callback, so that the browser sees how long it takes.
    const idle = isDrawnWhenIdle ? requestIdleCallback(() => flushSync(() => draw())) : 0;
    const observer = new IntersectionObserver(
      (changes) => changes.some(({ isIntersecting }) => isIntersecting) && draw(),
      { scrollMargin: "50%" },
    );
    observer.observe(ref.current!);
    return () => {
      cancelIdleCallback(idle);
      observer.disconnect();
    };
  }, [isDrawnWhenIdle]);
  return (
    <div ref={ref} className="markdown-prose" style={{ blockSize: `${length / CHARS_PER_EM}em` }} />
  );
}

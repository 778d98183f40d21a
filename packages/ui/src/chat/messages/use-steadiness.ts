import { type RefObject, useEffect, useRef, useState } from "react";

const STEADY_AFTER_MS = 1000;
const CHECK_INTERVAL_MS = 100;
/** A hidden page draws no frames. After a gap this long the element counts as having appeared anew. */
const HIDDEN_AFTER_MS = 2000;

/**
 * Follows whether an element has been on screen and in its place for a second. Until then a press on
 * it may have been meant for what was there before.
 */
export function useSteadiness(element: RefObject<HTMLElement | null>, isFollowed: boolean) {
  const [isSteady, setSteady] = useState(false);
  const place = useRef("");

  useEffect(() => {
    if (!isFollowed) return;
    let placedAt = 0;
    let checkedAt = 0;
    let frame = requestAnimationFrame(check);
    let timer: ReturnType<typeof setTimeout> | undefined;

    function check(now: number): void {
      const current = placeOf(element);
      if (current !== place.current || now - checkedAt > HIDDEN_AFTER_MS) placedAt = now;
      place.current = current;
      checkedAt = now;
      setSteady(now - placedAt >= STEADY_AFTER_MS);
      timer = setTimeout(() => {
        frame = requestAnimationFrame(check);
      }, CHECK_INTERVAL_MS);
    }

    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
  }, [element, isFollowed]);

  return {
    isSteady,
    /** Also notices a move since the last check. */
    takesPress: () => isSteady && placeOf(element) === place.current,
  };
}

function placeOf({ current }: RefObject<HTMLElement | null>): string {
  const { x, y, width, height } = current!.getBoundingClientRect();
  return [x, y, width, height].map(Math.round).join(" ");
}

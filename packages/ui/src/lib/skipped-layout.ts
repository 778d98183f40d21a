import { useEffect, useState } from "react";

/**
 * The classes of a long element. When `isSkipped`, the browser leaves it out while it is out of sight,
 * and keeps the height that it had. The padding leaves room for focus rings, which that would clip.
 */
export function skippedOutOfSight(isSkipped: boolean): string {
  const skipped = isSkipped ? "[content-visibility:auto]" : "";
  return `-m-1 p-1 [contain-intrinsic-block-size:auto_150rem] ${skipped}`;
}

/** Turns true once the component has been laid out for a frame. */
export function useIsMeasured(): boolean {
  const [isMeasured, setMeasured] = useState(false);
  useEffect(() => {
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setMeasured(true));
    });
    return () => cancelAnimationFrame(frame);
  }, []);
  return isMeasured;
}

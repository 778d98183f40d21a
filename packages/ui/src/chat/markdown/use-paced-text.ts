import { useEffect, useEffectEvent, useRef, useState } from "react";
import { flushSync } from "react-dom";

/** The pause between two redraws lasts one millisecond for this many code units of text. */
const CHARS_PER_PAUSE_MS = 250;
const UNPACED_CHARS = 6000;
const LONGEST_PAUSE_MS = 250;

/**
 * A long text that still grows is redrawn only now and then, because each redraw reads it. At least
 * half of the time is left for everything else in the page.
 */
export function usePacedText(text: string, streaming: boolean): string {
  const [held, setHeld] = useState<string>();
  const isPaced = streaming && text.length > UNPACED_CHARS;
  if (isPaced && held === undefined) setHeld(text);
  const lastRedrawMs = useRef(0);
  const catchUp = useEffectEvent(() => {
    const start = performance.now();
    flushSync(() => setHeld(text));
    lastRedrawMs.current = performance.now() - start;
  });
  const pauseMs =
    isPaced && held && held !== text
      ? Math.min(held.length / CHARS_PER_PAUSE_MS, LONGEST_PAUSE_MS)
      : undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each redraw starts a pause of its own
  useEffect(() => {
    if (pauseMs === undefined) return;
    const timer = setTimeout(() => catchUp(), Math.max(pauseMs, lastRedrawMs.current));
    return () => clearTimeout(timer);
  }, [pauseMs, held]);
  return isPaced ? (held ?? text) : text;
}

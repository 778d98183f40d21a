import { useEffect, useState } from "react";
import type { TranscriptSection } from "./transcript-sections.ts";

/** How many sections at the end of a transcript are drawn at once. */
const TAIL_SECTIONS = 2;

/** How long a busy page may put off drawing one more section. */
const IDLE_TIMEOUT_MS = 200;

/**
 * Returns the index of the first section to draw. A transcript appears with its last screens, and the
 * earlier ones follow one by one while the page is idle. The section of `neededId` is drawn at once.
 */
export function useBacklog(
  sections: readonly TranscriptSection[],
  neededId: string | undefined,
): number {
  const firstKey = sections[0]?.key;
  const tail = Math.max(0, sections.length - TAIL_SECTIONS);
  const [backlog, setBacklog] = useState({ firstKey, from: tail });
  const drawn = backlog.firstKey === firstKey ? Math.min(backlog.from, tail) : tail;
  const needed = sections
    .slice(0, neededId === undefined ? 0 : drawn)
    .findIndex(({ messages }) => messages.some(({ id }) => id === neededId));
  const from = needed < 0 ? drawn : needed;
  if (backlog.firstKey !== firstKey || backlog.from !== from) setBacklog({ firstKey, from });

  useEffect(() => {
    if (from === 0) return;
    const idle = requestIdleCallback(() => setBacklog({ firstKey, from: from - 1 }), {
      timeout: IDLE_TIMEOUT_MS,
    });
    return () => cancelIdleCallback(idle);
  }, [firstKey, from]);
  return from;
}

import { useEffect, useState } from "react";
import type { FocusedCitation } from "../markdown/citation-contexts.ts";
import type { TranscriptSection } from "./transcript-sections.ts";

/** How many sections at the end of a transcript are drawn at once. */
const TAIL_SECTIONS = 2;

/** How long a busy page may put off drawing one more section. */
const IDLE_TIMEOUT_MS = 200;

/** Longer than the browser's longest smooth scroll. */
const SCROLL_PAUSE_MS = 2000;

/**
 * Returns the index of the first section to draw. The last sections are drawn first, and earlier
 * ones follow one by one while the page is idle. The section of a focused citation is drawn at
 * once.
 */
export function useBacklog(
  sections: readonly TranscriptSection[],
  focus: FocusedCitation | undefined,
): number {
  const { messageId: neededId, requestId } = focus ?? {};
  const firstKey = sections[0]?.key;
  const tail = Math.max(0, sections.length - TAIL_SECTIONS);
  const [backlog, setBacklog] = useState({ firstKey, from: tail });
  const drawn = backlog.firstKey === firstKey ? Math.min(backlog.from, tail) : tail;
  const needed = sections
    .slice(0, neededId === undefined ? 0 : drawn)
    .findIndex(({ messages }) => messages.some(({ id }) => id === neededId));
  const from = needed < 0 ? drawn : needed;
  if (backlog.firstKey !== firstKey || backlog.from !== from) setBacklog({ firstKey, from });

  // Sections drawn above a citation would move it away from where the scroll is heading.
  const [reachedId, setReachedId] = useState<number>();
  const isPaused = requestId !== undefined && requestId !== reachedId;
  useEffect(() => {
    if (requestId === undefined) return;
    const timer = setTimeout(() => setReachedId(requestId), SCROLL_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [requestId]);

  useEffect(() => {
    if (from === 0 || isPaused) return;
    const idle = requestIdleCallback(() => setBacklog({ firstKey, from: from - 1 }), {
      timeout: IDLE_TIMEOUT_MS,
    });
    return () => cancelIdleCallback(idle);
  }, [firstKey, from, isPaused]);
  return from;
}

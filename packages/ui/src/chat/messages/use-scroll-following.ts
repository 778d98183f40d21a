import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { useCallback, useEffect, useLayoutEffect, useRef } from "react";

const NEAR_BOTTOM_THRESHOLD_PX = 48;

/** A text that changes whenever something is added at the end of the transcript. */
export function scrollSignal(messages: readonly ChatMessage[], busy: boolean): string {
  const parts = messages.at(-1)?.parts ?? [];
  const last = parts.at(-1);
  return [messages.length, parts.length, last?.kind === "text" ? last.text.length : "", busy].join(
    ":",
  );
}

/**
 * Keeps a scroll area at its end when `signal` or the area's own size changes, until the person
 * scrolls away. Coming back near the end, or a call of `follow`, resumes it.
 */
export function useScrollFollowing(signal: string) {
  const areaRef = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);
  const lastAutomaticScroll = useRef<number>(undefined);

  const keepAtEnd = useCallback(() => {
    const area = areaRef.current;
    if (!area || !isFollowing.current) return;
    area.scrollTop = area.scrollHeight;
    lastAutomaticScroll.current = area.scrollTop;
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the signal stands for the area's content
  useLayoutEffect(keepAtEnd, [signal]);

  useEffect(() => {
    const observer = new ResizeObserver(keepAtEnd);
    observer.observe(areaRef.current!);
    return () => observer.disconnect();
  }, [keepAtEnd]);

  function handleScroll() {
    const { scrollHeight, scrollTop, clientHeight } = areaRef.current!;
    if (scrollHeight - scrollTop - clientHeight < NEAR_BOTTOM_THRESHOLD_PX) {
      isFollowing.current = true;
    } else if (scrollTop !== lastAutomaticScroll.current) {
      // Otherwise the event is the late echo of an automatic scroll, after more content has come.
      lastAutomaticScroll.current = undefined;
      isFollowing.current = false;
    }
  }

  const follow = useCallback(() => {
    isFollowing.current = true;
  }, []);

  return { areaRef, handleScroll, follow };
}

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
 * scrolls away or a new `focusRequest` asks for a citation. Coming back near the end, or a call of
 * `follow`, resumes it.
 */
export function useScrollFollowing(signal: string, focusRequest: number | undefined) {
  const areaRef = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);
  const lastAutomaticScroll = useRef<number>(undefined);
  const lastScroll = useRef(0);
  const observedWidth = useRef<number>(undefined);

  useLayoutEffect(() => {
    if (focusRequest !== undefined) isFollowing.current = false;
  }, [focusRequest]);

  const keepAtEnd = useCallback(() => {
    const area = areaRef.current;
    if (!area || !isFollowing.current) return;
    area.scrollTop = area.scrollHeight;
    lastAutomaticScroll.current = area.scrollTop;
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the signal stands for the area's content
  useLayoutEffect(keepAtEnd, [signal]);

  useEffect(() => {
    const observer = new ResizeObserver(() => {
      observedWidth.current = areaRef.current?.clientWidth;
      keepAtEnd();
    });
    observer.observe(areaRef.current!);
    return () => observer.disconnect();
  }, [keepAtEnd]);

  function handleScroll() {
    const { scrollHeight, scrollTop, clientHeight, clientWidth } = areaRef.current!;
    const isRising = scrollTop < lastScroll.current;
    lastScroll.current = scrollTop;
    // The event of an automatic scroll may arrive after more content was added.
    if (scrollTop === lastAutomaticScroll.current) return;
    // When text rewraps, the browser may fire its own scroll event before it reports the new size.
    if (clientWidth !== (observedWidth.current ?? clientWidth)) return;
    lastAutomaticScroll.current = undefined;
    const distance = scrollHeight - scrollTop - clientHeight;
    if (distance >= NEAR_BOTTOM_THRESHOLD_PX) isFollowing.current = false;
    // The first steps of a smooth scroll up to a citation are still near the end.
    else if (!isRising || distance < 1) isFollowing.current = true;
  }

  const follow = useCallback(() => {
    isFollowing.current = true;
  }, []);

  return { areaRef, handleScroll, follow };
}

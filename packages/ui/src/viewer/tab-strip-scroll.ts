import {
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";

/** A chip's horizontal extent in pixels, from the start of the strip's scrollable content. */
export interface ChipSpan {
  readonly start: number;
  readonly end: number;
}

/** How many chips are cut off at each end of the strip. */
interface HiddenChips {
  readonly before: number;
  readonly after: number;
}

/** Layout positions are fractional, and scroll positions are rounded. */
const TOLERANCE_PX = 1;

/** The tab id and the span of each child of the strip. */
function chipSpans(strip: HTMLElement): { id: string | undefined; span: ChipSpan }[] {
  const origin = strip.getBoundingClientRect().left - strip.scrollLeft;
  return Array.from(strip.children, (chip) => {
    const { left, right } = chip.getBoundingClientRect();
    const id = chip.getAttribute("data-tab-id") ?? undefined;
    return { id, span: { start: left - origin, end: right - origin } };
  });
}

/** Counts the chips that an edge cuts off. One that covers the whole view counts as visible. */
export function hiddenChips(
  spans: readonly ChipSpan[],
  scrollLeft: number,
  viewWidth: number,
): HiddenChips {
  const right = scrollLeft + viewWidth;
  const hidden = { before: 0, after: 0 };
  for (const { start, end } of spans) {
    if (start <= scrollLeft + TOLERANCE_PX && end >= right - TOLERANCE_PX) continue;
    if (start < scrollLeft - TOLERANCE_PX) hidden.before++;
    else if (end > right + TOLERANCE_PX) hidden.after++;
  }
  return hidden;
}

/** The nearest scroll position that shows the chip, or its start when it is too wide. */
export function revealScrollLeft(
  { start, end }: ChipSpan,
  scrollLeft: number,
  viewWidth: number,
): number {
  if (end - start >= viewWidth || start < scrollLeft) return start;
  return end > scrollLeft + viewWidth ? end - viewWidth : scrollLeft;
}

/**
 * Keeps the active chip in view until the person scrolls it away, and counts the hidden chips.
 * `contentKey` changes whenever the chips may have changed their widths.
 */
export function useActiveChipInView(
  ref: RefObject<HTMLElement | null>,
  activeTabId: string,
  contentKey: string,
): { hidden: HiddenChips; onScroll: () => void } {
  const [hidden, setHidden] = useState<HiddenChips>({ before: 0, after: 0 });
  const isFollowing = useRef(true);
  /** The position that the strip last set itself. Any other one comes from the person. */
  const ownScrollLeft = useRef<number | null>(null);

  const activeSpan = (strip: HTMLElement) =>
    chipSpans(strip).find(({ id }) => id === activeTabId)?.span;

  function measure(strip: HTMLElement) {
    const spans = chipSpans(strip).map(({ span }) => span);
    const next = hiddenChips(spans, strip.scrollLeft, strip.clientWidth);
    setHidden((last) => (last.before === next.before && last.after === next.after ? last : next));
  }

  const keepInView = useEffectEvent(() => {
    const strip = ref.current;
    if (!strip) return;
    const span = isFollowing.current && activeSpan(strip);
    if (span) {
      strip.scrollLeft = revealScrollLeft(span, strip.scrollLeft, strip.clientWidth);
      ownScrollLeft.current = strip.scrollLeft;
    }
    measure(strip);
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: each new active tab is revealed
  useLayoutEffect(() => {
    isFollowing.current = true;
    keepInView();
  }, [activeTabId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the chips' widths
  useLayoutEffect(() => keepInView(), [contentKey]);

  useEffect(() => {
    const observer = new ResizeObserver(() => keepInView());
    if (ref.current) observer.observe(ref.current);
    return () => observer.disconnect();
  }, [ref]);

  function onScroll() {
    const strip = ref.current;
    if (!strip) return;
    const own = ownScrollLeft.current;
    if (own === null || Math.abs(strip.scrollLeft - own) > TOLERANCE_PX) {
      const span = activeSpan(strip);
      const cut = span && hiddenChips([span], strip.scrollLeft, strip.clientWidth);
      ownScrollLeft.current = null;
      isFollowing.current = cut?.before === 0 && cut.after === 0;
    }
    measure(strip);
  }

  return { hidden, onScroll };
}

import type { TabStop } from "../../model/paragraph-layout.ts";

/** What a paragraph's element says about its tabs, as JSON in `data-tabs`. All lengths are in twips. */
export interface TabRuler {
  stops: TabStop[];
  interval: number;
  /** How far the element's edge lies from the edge of the text area. */
  origin: number;
}

/** A CSS pixel is a 96th of an inch, a twip a 1440th. */
export const TWIPS_PER_PIXEL = 15;

interface Sides {
  readonly start: number;
  readonly end: number;
}

const LEADERS: Record<string, string> = {
  dot: "dotted",
  middleDot: "dotted",
  hyphen: "dashed",
  underscore: "solid",
  heavy: "solid",
};

let observer: IntersectionObserver | undefined;

/** Makes the element of a tab. CSS has no tab stops, so it gets its width when it first comes near the screen. */
export function createTab(): HTMLElement {
  const tab = document.createElement("span");
  tab.className = "tab";
  observer ??= new IntersectionObserver(alignSeenTabs, {
    scrollMargin: "600px",
  } as IntersectionObserverInit);
  observer.observe(tab);
  return tab;
}

/** Has the tabs of a paragraph reach their stops again once its text has changed, when they are near the screen. */
export function realignTabs(paragraph: HTMLElement): void {
  for (const tab of paragraph.querySelectorAll(".tab")) observer?.observe(tab);
}

/** Gives the tabs of a paragraph the widths that reach their stops. */
export function alignTabs(paragraph: HTMLElement): void {
  if (!paragraph.dataset.tabs) return;
  const ruler: TabRuler = JSON.parse(paragraph.dataset.tabs);
  const tabs = [...paragraph.querySelectorAll<HTMLElement>(".tab")].filter(
    (tab) => tab.closest("p") === paragraph,
  );
  for (const tab of tabs) tab.style.width = "0";
  const box = paragraph.getBoundingClientRect();
  const isRightToLeft = getComputedStyle(paragraph).direction === "rtl";
  /** How far an element's sides lie from the edge at which lines start. */
  const sidesOf = ({ left, right }: DOMRect): Sides =>
    isRightToLeft
      ? { start: box.right - right, end: box.right - left }
      : { start: left - box.left, end: right - box.left };
  const scale = paragraph.currentCSSZoom / TWIPS_PER_PIXEL;
  const limit = ruler.origin + box.width / scale;
  tabs.forEach((tab, index) => {
    const place = tab.getBoundingClientRect();
    const x = ruler.origin + sidesOf(place).start / scale;
    const stop = ruler.stops.find(({ at }) => at > x + 1) ?? {
      at: (Math.floor((x + 1) / ruler.interval) + 1) * ruler.interval,
      align: "left",
    };
    const share =
      stop.align === "center" ? 0.5 : ["right", "end", "decimal"].includes(stop.align) ? 1 : 0;
    const rest = share ? rectsOnLine(paragraph, tab, tabs[index + 1], place.bottom) : [];
    const { end: from } = sidesOf(place);
    const following = Math.max(from, ...rest.map((rect) => sidesOf(rect).end)) - from;
    // Leaves one pixel free, so that rounding doesn't push the text to the next line.
    const width = following / scale;
    const end = Math.min(stop.at - share * width, limit - width - TWIPS_PER_PIXEL);
    tab.style.width = `${Math.max(0, end - x) / TWIPS_PER_PIXEL}px`;
    tab.style.borderBottomStyle = Object.hasOwn(LEADERS, stop.leader ?? "")
      ? LEADERS[stop.leader!]!
      : "";
  });
}

function alignSeenTabs(entries: IntersectionObserverEntry[]): void {
  const seen = entries.filter(({ isIntersecting }) => isIntersecting).map(({ target }) => target);
  for (const tab of seen) observer?.unobserve(tab);
  for (const paragraph of new Set(seen.map((tab) => tab.closest("p"))))
    if (paragraph) alignTabs(paragraph);
}

/** The boxes of what follows a tab on its line, up to the next tab. */
function rectsOnLine(
  paragraph: HTMLElement,
  tab: HTMLElement,
  next: HTMLElement | undefined,
  baseline: number,
): DOMRect[] {
  const range = document.createRange();
  range.selectNodeContents(paragraph);
  range.setStartAfter(tab);
  if (next) range.setEndBefore(next);
  return [...range.getClientRects()].filter(
    ({ top, bottom }) => top <= baseline && bottom >= baseline - 1,
  );
}

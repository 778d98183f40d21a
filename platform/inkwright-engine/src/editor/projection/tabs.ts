/** A tab stop. */
export interface TabStop {
  /** In twips from the edge of the text area. */
  at: number;
  align: string;
  leader?: string;
}

/** What a paragraph's element says about its tabs, as JSON in `data-tabs`. All lengths are in twips. */
export interface TabRuler {
  stops: TabStop[];
  interval: number;
  /** How far the element's edge lies from the edge of the text area. */
  origin: number;
}

/** A CSS pixel is a 96th of an inch, a twip a 1440th. */
export const TWIPS_PER_PIXEL = 15;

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

/** Gives the tabs of a paragraph the widths that reach their stops. */
export function alignTabs(paragraph: HTMLElement): void {
  if (!paragraph.dataset.tabs) return;
  const ruler: TabRuler = JSON.parse(paragraph.dataset.tabs);
  const tabs = [...paragraph.querySelectorAll<HTMLElement>(".tab")].filter(
    (tab) => tab.closest("p") === paragraph,
  );
  for (const tab of tabs) tab.style.width = "0";
  const box = paragraph.getBoundingClientRect();
  const scale = paragraph.currentCSSZoom / TWIPS_PER_PIXEL;
  const limit = ruler.origin + box.width / scale;
  tabs.forEach((tab, index) => {
    const { left, bottom } = tab.getBoundingClientRect();
    const x = ruler.origin + (left - box.left) / scale;
    const stop = ruler.stops.find(({ at }) => at > x + 1) ?? {
      at: (Math.floor((x + 1) / ruler.interval) + 1) * ruler.interval,
      align: "left",
    };
    const share =
      stop.align === "center" ? 0.5 : ["right", "end", "decimal"].includes(stop.align) ? 1 : 0;
    const following = share && widthOnLine(paragraph, tab, tabs[index + 1], bottom) / scale;
    // Leaves one pixel free, so that rounding doesn't push the text to the next line.
    const end = Math.min(stop.at - share * following, limit - following - TWIPS_PER_PIXEL);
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

/** The width of what follows a tab on its line, up to the next tab. */
function widthOnLine(
  paragraph: HTMLElement,
  tab: HTMLElement,
  next: HTMLElement | undefined,
  baseline: number,
): number {
  const range = document.createRange();
  range.selectNodeContents(paragraph);
  range.setStartAfter(tab);
  if (next) range.setEndBefore(next);
  const { right } = tab.getBoundingClientRect();
  const onLine = [...range.getClientRects()].filter(
    ({ top, bottom }) => top <= baseline && bottom >= baseline - 1,
  );
  return Math.max(right, ...onLine.map((rect) => rect.right)) - right;
}

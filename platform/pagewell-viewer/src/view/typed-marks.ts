/*
 * Draws a `mark` overlay on each rectangle of the matches that the finder reports in typed text.
 * An event for one page redraws that page; a negative page index clears everything and redraws the
 * pages that the finder lists as typed. The ids of the overlays are kept by page, so that a page's
 * old marks can be removed before its new ones are set.
 */
import { element } from "./element.ts";
import { Overlays } from "./overlays.ts";
import type { Pages } from "./pages.ts";

/** Marks what the search has found in typed text. pdf.js does so in printed text alone. */
export class TypedMarks {
  readonly #pages: Pages;
  readonly #overlays: Overlays;
  /** The marks on each page. */
  readonly #ids = new Map<number, string[]>();

  constructor(pages: Pages) {
    this.#pages = pages;
    this.#overlays = new Overlays(pages);
    pages.events.on("updatetextlayermatches", ({ pageIndex }: { pageIndex: number }) => {
      if (pageIndex >= 0) return this.#markPage(pageIndex);
      this.clear();
      for (const index of pages.finder.typedPages) this.#markPage(index);
    });
    pages.events.on("pagesdestroy", () => this.clear());
  }

  clear(): void {
    // A Map may lose the entry being visited while its keys are iterated, so `#clearPage` can
    // delete it here.
    for (const pageIndex of this.#ids.keys()) this.#clearPage(pageIndex);
  }

  #clearPage(pageIndex: number): void {
    for (const id of this.#ids.get(pageIndex) ?? []) this.#overlays.remove(id);
    this.#ids.delete(pageIndex);
  }

  #markPage(pageIndex: number): void {
    this.#clearPage(pageIndex);
    const { finder } = this.#pages;
    const ids: string[] = [];
    for (const { index: matchIndex, isSelected, rects } of finder.typedMatches(pageIndex)) {
      for (const [line, { left, top, width, height }] of rects.entries()) {
        const node = element("mark", { className: "Ormskel-Match" });
        node.classList.toggle("selected", isSelected);
        node.style.cssText = `width:${width}px;height:${height}px`;
        // Unique by page, match and rectangle: the second rectangle of match 3 on page 0 gets "0 3
        // 1".
        const id = `${pageIndex} ${matchIndex} ${line}`;
        this.#overlays.set({ id, node, pageIndex, position: { x: left, y: top } });
        ids.push(id);
        // Scrolls only to the match that was asked for.
        finder.scrollMatchIntoView({ element: node, pageIndex, matchIndex });
      }
    }
    if (ids.length > 0) this.#ids.set(pageIndex, ids);
  }
}

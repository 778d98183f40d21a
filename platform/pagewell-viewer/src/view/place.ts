import { PixelsPerInch } from "pdfjs-dist";
import type { PageRect } from "../edits/page-geometry.ts";
import { atEdgesOfBurst } from "./burst.ts";
import type { Pages } from "./pages.ts";
import type { ViewStateStore } from "./view-state.ts";
import type { Zoom } from "./zoom.ts";

/** A page, with a rectangle to centre on or a scroll offset in pixels from its top left corner. */
export interface Place {
  pageIndex: number;
  rect?: PageRect;
  offset?: { top: number; left: number };
}

/** The space left above a page or a passage that is scrolled to the top, in pixels. */
const PAGE_MARGIN = 12;
const PASSAGE_MARGIN = 48;

/**
 * Keeps the scroll position and the view state's page in step. A place that was asked for is held
 * until the person takes over, because the layout goes on changing: a view is mounted hidden, and
 * pdf.js gives every page the size of the first until it has read it.
 */
export class PlaceKeeper {
  readonly #pages: Pages;
  readonly #state: ViewStateStore;
  #held: Place | null = { pageIndex: 0 };
  /** Where the person was when the view last had a size. */
  #lastSeen: Place = { pageIndex: 0 };

  constructor(pages: Pages, zoom: Zoom, state: ViewStateStore) {
    this.#pages = pages;
    this.#state = state;
    const relayout = () => {
      if (!pages.hasSize) this.#held ??= this.#lastSeen;
      zoom.apply();
      this.#scrollToHeld();
      pages.viewer.update();
    };
    // Fitting draws every visible page again, which is too much for each frame of a drag.
    const refit = atEdgesOfBurst(relayout);
    let hadSize = false;
    new ResizeObserver(() => {
      const { hasSize } = pages;
      refit(!hasSize || !hadSize);
      hadSize = hasSize;
    }).observe(pages.scroller);
    // A newer version of the document comes with the zoom and the place of the one before.
    pages.events.on("pagesinit", relayout, { once: true });
    pages.events.on("pagesloaded", () => this.#scrollToHeld());
    pages.events.on("updateviewarea", () => this.#followScroll());
    pages.scroller.addEventListener("scroll", () => this.#releaseWhenOutOfSight());
    for (const type of ["wheel", "pointerdown", "keydown"]) {
      document.addEventListener(type, () => this.#release(), { capture: true, passive: true });
    }
  }

  /** Where the view is now. */
  get current(): Place {
    return this.#held ?? this.#measure();
  }

  /** Scrolls to the place, now or as soon as the view has a size. */
  goTo(place: Place): void {
    this.#held = place;
    this.#state.update({ currentPageIndex: place.pageIndex });
    this.#scrollToHeld();
    void this.#readPageSize(place.pageIndex);
  }

  async #readPageSize(pageIndex: number): Promise<void> {
    const view = this.#pages.pageView(pageIndex);
    if (!view || view.pdfPage) return;
    // pdf.js reports a page that cannot be read when it comes to draw it.
    const page = await this.#pages.document.getPage(pageIndex + 1).catch(() => null);
    if (page && !view.pdfPage) view.setPdfPage(page);
    this.#scrollToHeld();
  }

  #release(): void {
    if (this.#pages.hasSize) this.#held = null;
  }

  /** A script or assistive technology can scroll without any input event. */
  #releaseWhenOutOfSight(): void {
    const page = this.#held && this.#pages.pageView(this.#held.pageIndex)?.div;
    if (!page) return;
    const { scrollTop, clientHeight } = this.#pages.scroller;
    const top = page.offsetTop - scrollTop;
    if (top > clientHeight || top + page.offsetHeight < 0) this.#release();
  }

  #followScroll(): void {
    if (this.#held || !this.#pages.hasSize) return;
    this.#lastSeen = this.#measure();
    this.#state.update({ currentPageIndex: this.#lastSeen.pageIndex });
  }

  #measure(): Place {
    const { scroller, viewer } = this.#pages;
    const pageIndex = viewer.currentPageNumber - 1;
    const { offsetTop, offsetLeft } = this.#pages.pageView(pageIndex).div;
    const offset = { top: scroller.scrollTop - offsetTop, left: scroller.scrollLeft - offsetLeft };
    return { pageIndex, offset };
  }

  #scrollToHeld(): void {
    const { scroller, viewer, hasSize } = this.#pages;
    const page = this.#held && this.#pages.pageView(this.#held.pageIndex)?.div;
    if (!this.#held || !page || !hasSize) return;
    const { rect, offset } = this.#held;
    const { top, left } = offset ?? (rect ? this.#offsetShowing(rect) : { top: -PAGE_MARGIN });
    scroller.scrollTop = page.offsetTop + top;
    if (left !== undefined) scroller.scrollLeft = page.offsetLeft + left;
    viewer.update();
  }

  /** Centres the rectangle, or shows its beginning when it is larger than the view. */
  #offsetShowing(rect: PageRect): { top: number; left?: number } {
    const { scroller, viewer } = this.#pages;
    const scale = viewer.currentScale * PixelsPerInch.PDF_TO_CSS_UNITS;
    const before = (room: number, size: number) =>
      Math.max((room - size * scale) / 2, Math.min(PASSAGE_MARGIN, room / 10));
    return {
      top: Math.max(rect.top * scale - before(scroller.clientHeight, rect.height), -PAGE_MARGIN),
      left: rect.left * scale - before(scroller.clientWidth, rect.width),
    };
  }
}

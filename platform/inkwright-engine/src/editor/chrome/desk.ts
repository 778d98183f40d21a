import type { Point } from "../../edits/comments.ts";
import type { Surface } from "../surface/surface.ts";
import { create } from "./dom.ts";

// In pixels.
const PADDING = 20;
const MARGIN_WIDTH = 252;

/** When open cards would force the zoom below this factor, they collapse to pins. */
const SMALLEST_ZOOM_BESIDE_CARDS = 0.68;
const SMALLEST_ZOOM = 0.3;

/**
 * How many frames `reveal` keeps correcting the scroll position. Blocks get their real height only
 * on screen, so a distant target moves during the scroll.
 */
const REVEAL_FRAMES = 3;

/** The scrolling area on which the sheets and the margin lie. */
export class Desk {
  /** Holds the sheets, at the zoom factor. */
  readonly sheets = create("div", { class: "zoomed" });
  readonly #spread = create("div", { class: "spread" }, this.sheets);
  readonly dom = create("div", { class: "desk" }, this.#spread);
  factor = 1;
  /** Whether the zoom follows the available width, up to 100%. */
  fits = true;
  /** Whether there is no room for open cards. */
  isNarrow = false;
  readonly #changed: () => void;

  constructor(changed: () => void) {
    this.#changed = changed;
    this.dom.addEventListener("scroll", changed, { passive: true });
  }

  /** Puts the margin beside the sheets. */
  addMargin(margin: HTMLElement): void {
    this.#spread.append(margin);
  }

  /** Whether the mouse is on the bare desk, and not on a sheet, a card or a scroll bar. */
  isBareAt({ target, offsetX, offsetY }: MouseEvent): boolean {
    if (target === this.dom)
      return offsetX < this.dom.clientWidth && offsetY < this.dom.clientHeight;
    return target === this.#spread || (target as Element).parentNode === this.#spread;
  }

  /** Sets the zoom. */
  set(factor: number | "fit"): void {
    this.fits = factor === "fit";
    if (factor !== "fit") this.#zoomTo(factor);
    this.#changed();
  }

  /**
   * Divides the available width between the sheets, whose width is given in pixels, and any cards.
   */
  arrange(sheetWidth: number, hasCards: boolean): void {
    const room = this.dom.clientWidth - 2 * PADDING;
    if (room <= 0) return;
    const besideCards = (room - MARGIN_WIDTH) / sheetWidth;
    this.isNarrow = besideCards < (this.fits ? SMALLEST_ZOOM_BESIDE_CARDS : this.factor);
    const hasMargin = hasCards && !this.isNarrow;
    this.#spread.classList.toggle("with-margin", hasMargin);
    if (this.fits)
      this.#zoomTo(
        Math.max(
          SMALLEST_ZOOM,
          Math.min(1, Math.floor(100 * (hasMargin ? besideCards : room / sheetWidth)) / 100),
        ),
      );
  }

  /** Scrolls a place to the upper third of the screen, unless it is well within the screen. */
  reveal(surface: Surface, point: Point, frames = REVEAL_FRAMES): void {
    if (surface.view.isDestroyed || !surface.shows(point.key)) return;
    const screen = this.dom.getBoundingClientRect();
    const { top, left } = surface.rectAt(point);
    if (top < screen.top + PADDING || top > screen.bottom - screen.height / 3)
      this.dom.scrollTop += top - screen.top - screen.height / 3;
    if (left < screen.left || left > screen.right - PADDING)
      this.dom.scrollLeft += left - screen.left - screen.width / 3;
    if (frames > 0) requestAnimationFrame(() => this.reveal(surface, point, frames - 1));
  }

  #zoomTo(factor: number): void {
    if (factor === this.factor) return;
    const scrollTop = (this.dom.scrollTop * factor) / this.factor;
    this.factor = factor;
    this.sheets.style.zoom = String(factor);
    this.dom.scrollTop = scrollTop;
  }
}

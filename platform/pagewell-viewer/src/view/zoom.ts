import type { Pages } from "./pages.ts";

/** The zoom values that follow the size of the view, with their labels. */
export const FITTED_ZOOMS = new Map([
  ["auto", "Automatic"],
  ["page-width", "Fit width"],
  ["page-fit", "Fit page"],
]);

const ZOOM_STEPS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.9, 1, 1.1, 1.25, 1.5, 2, 3, 4, 6];

/** While the wheel turns, pages are stretched; they are drawn again after this pause. */
const REDRAW_DELAY_MS = 150;

/** The zoom that the person chose: a fitted value or a scale. */
export class Zoom {
  readonly #pages: Pages;
  #value = "auto";

  constructor(pages: Pages) {
    this.#pages = pages;
    pages.events.on("scalechanging", (change: { scale: number; presetValue?: string }) => {
      this.#value = change.presetValue ?? String(change.scale);
    });
    pages.scroller.addEventListener("wheel", (event) => this.#followWheel(event), {
      passive: false,
    });
  }

  set(value: string): void {
    this.#value = value;
    this.apply();
  }

  /** Goes to the next larger or smaller step. */
  step(direction: 1 | -1): void {
    const scale = this.#pages.viewer.currentScale;
    const next =
      direction > 0
        ? ZOOM_STEPS.find((step) => step > scale + 0.01)
        : ZOOM_STEPS.findLast((step) => step < scale - 0.01);
    if (next) this.set(String(next));
  }

  /** Fits the pages again. Without a size the scale would turn negative, so it waits for one. */
  apply(): void {
    if (this.#pages.hasSize) this.#pages.viewer.currentScaleValue = this.#value;
  }

  /** Browsers report a pinch on a touchpad as the wheel with Control. */
  #followWheel(event: WheelEvent): void {
    if (!event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    const { viewer, scroller } = this.#pages;
    const { left, top } = scroller.getBoundingClientRect();
    viewer.updateScale({
      scaleFactor: Math.exp(-Math.max(-15, Math.min(15, event.deltaY)) / 100),
      origin: [event.clientX - left, event.clientY - top],
      drawingDelay: REDRAW_DELAY_MS,
    });
  }
}

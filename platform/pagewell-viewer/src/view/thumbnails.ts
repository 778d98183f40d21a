import { element } from "./element.ts";
import type { Pages } from "./pages.ts";

/** In CSS pixels. */
const WIDTH = 120;

/** The list of page thumbnails. Only those in or near the viewport are drawn. */
export class Thumbnails {
  readonly element = element("div", { className: "Ormskel-Thumbnails" });
  readonly #pages: Pages;
  readonly #pictures: HTMLElement[];
  readonly #inSight = new Set<Element>();
  #lastDrawing: Promise<unknown> = Promise.resolve();

  constructor(pages: Pages, onChoose: (pageIndex: number) => void) {
    this.#pages = pages;
    const observer = new IntersectionObserver((entries) => this.#follow(entries), {
      root: this.element,
      rootMargin: "200px 0px",
    });
    this.#pictures = Array.from({ length: pages.document.numPages }, (_, pageIndex) => {
      const { width, height } = pages.pageView(pageIndex);
      const picture = element("span");
      picture.style.cssText = `width:${WIDTH}px;aspect-ratio:${width}/${height}`;
      const label = String(pageIndex + 1);
      const properties = { ariaLabel: `Page ${label}`, onclick: () => onChoose(pageIndex) };
      this.element.append(element("button", { ...properties, tabIndex: -1 }, picture, label));
      observer.observe(picture);
      return picture;
    });
    this.element.addEventListener("keydown", moveWithArrows);
    pages.events.on("pagesinit", () => {
      for (const picture of this.#pictures) this.#drawWhenInSight(picture);
    });
    const drawAnew = ({ target }: Event) =>
      this.#drawWhenInSight((target as HTMLCanvasElement).parentElement!);
    this.element.addEventListener("contextrestored", drawAnew, true);
  }

  markCurrent(pageIndex: number): void {
    const previous = this.element.querySelector<HTMLElement>("[aria-current]");
    if (previous) Object.assign(previous, { ariaCurrent: null, tabIndex: -1 });
    const button = this.#pictures[pageIndex]!.parentElement!;
    Object.assign(button, { ariaCurrent: "page", tabIndex: 0 });
    const { scrollTop, clientHeight } = this.element;
    const lowest = button.offsetTop + button.offsetHeight - clientHeight;
    this.element.scrollTop = Math.min(button.offsetTop, Math.max(scrollTop, lowest));
  }

  #follow(entries: IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting } of entries) {
      if (isIntersecting) this.#inSight.add(target);
      else if (this.#inSight.delete(target)) target.replaceChildren();
      this.#drawWhenInSight(target as HTMLElement);
    }
  }

  /**
   * Draws one thumbnail at a time, so that fast scrolling skips pages. A failed one stays blank.
   */
  #drawWhenInSight(picture: HTMLElement): void {
    if (!this.#inSight.has(picture)) return;
    this.#lastDrawing = this.#lastDrawing.then(() => this.#draw(picture)).catch(() => {});
  }

  async #draw(picture: HTMLElement): Promise<void> {
    if (!this.#inSight.has(picture)) return;
    const pageNumber = this.#pictures.indexOf(picture) + 1;
    const pdfPage = await this.#pages.document.getPage(pageNumber);
    const scale = (WIDTH * Math.max(2, devicePixelRatio)) / pdfPage.getViewport({ scale: 1 }).width;
    const viewport = pdfPage.getViewport({ scale });
    const canvas = element("canvas", { width: viewport.width, height: viewport.height });
    await pdfPage.render({ canvas, viewport }).promise;
    picture.style.aspectRatio = `${viewport.width}/${viewport.height}`;
    if (this.#inSight.has(picture)) picture.replaceChildren(canvas);
    // On this event the viewer frees the page's resources, unless it shows the page itself.
    this.#pages.events.dispatch("thumbnailrendered", { source: this, pageNumber, pdfPage });
  }
}

function moveWithArrows(event: KeyboardEvent): void {
  if (event.key !== "ArrowUp" && event.key !== "ArrowDown") return;
  event.preventDefault();
  const { previousElementSibling, nextElementSibling } = event.target as HTMLElement;
  const next = event.key === "ArrowUp" ? previousElementSibling : nextElementSibling;
  if (!(next instanceof HTMLElement)) return;
  next.focus();
  next.click();
}

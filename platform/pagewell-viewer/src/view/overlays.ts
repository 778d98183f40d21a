import type { OverlayItem } from "../contract.ts";
import { element } from "./element.ts";
import type { Pages } from "./pages.ts";

/** Keeps the embedding page's elements at their positions on the pages. */
export class Overlays {
  readonly #pages: Pages;
  readonly #placed = new Map<string, { pageIndex: number; wrapper: HTMLElement }>();
  /** pdf.js removes foreign nodes from a page whenever it draws the page anew. */
  readonly #observer = new MutationObserver(() => this.#attachAll());

  constructor(pages: Pages) {
    this.#pages = pages;
    pages.events.on("pagesinit", () => this.#attachAll());
  }

  /** Replaces any item with the same id. */
  set({ id, node, pageIndex, position }: OverlayItem): void {
    this.remove(id);
    const wrapper = element("div", { className: "Ormskel-Overlay" }, node);
    wrapper.style.left = `calc(${position.x}px * var(--scale-factor))`;
    wrapper.style.top = `calc(${position.y}px * var(--scale-factor))`;
    this.#placed.set(id, { pageIndex, wrapper });
    this.#attach(pageIndex, wrapper);
  }

  remove(id: string): void {
    this.#placed.get(id)?.wrapper.remove();
    this.#placed.delete(id);
  }

  #attachAll(): void {
    for (const { pageIndex, wrapper } of this.#placed.values()) this.#attach(pageIndex, wrapper);
  }

  #attach(pageIndex: number, wrapper: HTMLElement): void {
    const page = this.#pages.pageView(pageIndex)?.div;
    if (!page || wrapper.parentNode === page) return;
    page.append(wrapper);
    this.#observer.observe(page, { childList: true });
  }
}

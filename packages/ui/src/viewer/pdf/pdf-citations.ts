import type { CitationPassage, CitationTarget } from "@kyr/desktop-protocol/records.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";
import type { PageRect, PagewellInstance, PagewellSdk } from "../shared/pagewell-sdk.ts";

/** Shows citations in a PDF viewer, one request at a time. */
export class PdfCitations {
  readonly #instance: PagewellInstance;
  readonly #sdk: PagewellSdk;
  readonly #queue = new KeyedQueue();
  #shownIds: string[] = [];
  #isDisposed = false;

  constructor(instance: PagewellInstance, sdk: PagewellSdk) {
    this.#instance = instance;
    this.#sdk = sdk;
  }

  /**
   * Scrolls to the target, unless it keeps the place, and replaces the marks. A failure affects no other
   * request.
   */
  show(target: CitationTarget): Promise<void> {
    return this.#queue.run("citation", () => this.#show(target));
  }

  /** Refuses further requests, and starts to remove the marks. */
  dispose(): void {
    this.#isDisposed = true;
    // The viewer is being unloaded, which may cut the removals short.
    this.#removeMarks().catch(() => {});
  }

  async #show(target: CitationTarget): Promise<void> {
    const instance = this.#instance;
    const { pageIndex, keepsPlace } = target;
    this.#assertAlive();
    if (pageIndex >= instance.totalPageCount) {
      throw new Error(
        `This citation names page ${pageIndex + 1}, but the document has ${instance.totalPageCount} pages.`,
      );
    }
    if (!keepsPlace) instance.setViewState((state) => state.set("currentPageIndex", pageIndex));
    const { citations, activeIndex } = target.marks ?? { citations: [target], activeIndex: 0 };
    const located = await Promise.all(citations.map((passage) => this.#locate(passage)));
    this.#assertAlive();
    const union = unionRect(located[activeIndex]!.rects);
    if (union && !keepsPlace) instance.jumpToRect(pageIndex, new this.#sdk.Geometry.Rect(union));
    await this.#removeMarks();
    this.#assertAlive();
    const items = located.flatMap((passage, index) =>
      this.#marksFor(
        passage,
        target.marks ? `citation-${index}` : "citation",
        index === activeIndex,
      ),
    );
    this.#shownIds = items.map(({ id }) => id);
    await Promise.all(items.map((item) => instance.setCustomOverlayItem(item)));
  }

  /** Finds the place of a passage whose document has changed since the agent read it. */
  async #locate(passage: CitationPassage): Promise<CitationPassage> {
    const { rects, textOnPage, pageIndex } = passage;
    if (rects.length > 0 || textOnPage === undefined) return passage;
    const found = await this.#instance.findText(textOnPage, pageIndex).catch(() => []);
    const place = found.length === 1 ? unionRect(found[0]!.rects) : undefined;
    return place ? { ...passage, rects: [place] } : passage;
  }

  #marksFor({ pageIndex, rects }: CitationPassage, prefix: string, isActive: boolean) {
    const { CustomOverlayItem, Geometry } = this.#sdk;
    return rects.map(
      (rect, n) =>
        new CustomOverlayItem({
          id: `${prefix}-${pageIndex}-${n}`,
          node: highlightNode(rect, isActive),
          pageIndex,
          position: new Geometry.Point({ x: rect.left, y: rect.top }),
        }),
    );
  }

  async #removeMarks(): Promise<void> {
    await Promise.all(
      this.#shownIds.splice(0).map((id) => this.#instance.removeCustomOverlayItem(id)),
    );
  }

  #assertAlive(): void {
    if (this.#isDisposed) throw new Error("cannot show a citation in a destroyed PDF viewer");
  }
}

/** The smallest rectangle that holds all of them. */
function unionRect(rects: readonly PageRect[]): PageRect | undefined {
  if (rects.length === 0) return undefined;
  const left = Math.min(...rects.map((rect) => rect.left));
  const top = Math.min(...rects.map((rect) => rect.top));
  const right = Math.max(...rects.map((rect) => rect.left + rect.width));
  const bottom = Math.max(...rects.map((rect) => rect.top + rect.height));
  return { left, top, width: right - left, height: bottom - top };
}

function highlightNode({ width, height }: PageRect, active: boolean): HTMLElement {
  const node = document.createElement("div");
  node.dataset.kyrCitationMark = active ? "active" : "other";
  Object.assign(node.style, {
    width: `${width}px`,
    height: `${height}px`,
    boxSizing: "border-box",
    pointerEvents: "none",
    background: active ? "rgba(255, 214, 0, 0.35)" : "rgba(255, 214, 0, 0.14)",
    border: active ? "1px solid rgba(255, 179, 0, 0.9)" : "none",
  });
  return node;
}

import { type PDFDocumentProxy, TextLayer } from "pdfjs-dist";
import type { PDFPageView } from "pdfjs-dist/web/pdf_viewer.mjs";
import { element } from "./element.ts";
import { Finder } from "./finder.ts";
import { assetUrl, EventBus, GenericL10n, PDFLinkService, PDFViewer } from "./pdfjs.ts";

/** The colours that the highlighter offers, by the names that pdf.js has labels for. */
export const HIGHLIGHT_COLORS = {
  yellow: "#FFFF98",
  green: "#53FFBC",
  blue: "#80EBFF",
  pink: "#FFCBE6",
  red: "#FF4F5F",
};

/** Shows where an outside link leads, but never follows it: that would replace the viewer. */
class InertLinkService extends PDFLinkService {
  override externalLinkEnabled = false;

  override addLinkAttributes(link: HTMLAnchorElement, url: string): void {
    super.addLinkAttributes(link, url);
    link.removeAttribute("href");
    link.title = url;
  }
}

/** The scrolling column of pages: pdf.js's viewer with its services. */
export class Pages {
  readonly events = new EventBus();
  readonly links = new InertLinkService({ eventBus: this.events, ignoreDestinationZoom: true });
  readonly finder = new Finder({ eventBus: this.events, linkService: this.links });
  readonly scroller = element("div", {
    className: "Ormskel-Scroll",
    tabIndex: 0,
    role: "region",
    ariaLabel: "Pages",
  });
  readonly viewer: PDFViewer;
  #cached = new Set<PDFPageView>();

  /** `commentManager` is what pdf.js calls to show and edit comments. */
  constructor(commentManager: object) {
    this.scroller.append(element("div", { className: "pdfViewer" }));
    const services = { eventBus: this.events, linkService: this.links };
    const l10n = new GenericL10n(undefined);
    // The published types lack the options for comments and the floating highlight button.
    const options = {
      ...services,
      l10n,
      container: this.scroller,
      findController: this.finder,
      commentManager,
      imageResourcesPath: assetUrl("images/"),
      annotationEditorHighlightColors: Object.entries(HIGHLIGHT_COLORS)
        .map((pair) => pair.join("="))
        .join(","),
      enableHighlightFloatingButton: true,
      enableAutoLinking: false,
    };
    this.viewer = new PDFViewer(options);
    this.links.setViewer(this.viewer);
    // Left to itself, the viewer labels every page for screen readers before it draws the first.
    this.events.on("pagesloaded", () => l10n.translate(this.scroller), { once: true });
    this.events.on("textlayerrendered", () => this.#freeEvictedText());
    // The browser empties every canvas when its graphics process dies.
    this.scroller.addEventListener("contextrestored", () => this.#redraw(), true);
    this.#followScreen();
  }

  /** The document on show. */
  get document(): PDFDocumentProxy {
    return this.viewer.pdfDocument!;
  }

  /** False in a hidden or collapsed view, where nothing can be fitted or scrolled. */
  get hasSize(): boolean {
    return this.scroller.clientWidth > 60 && this.scroller.clientHeight > 20;
  }

  pageView(pageIndex: number): PDFPageView {
    return this.viewer.getPageView(pageIndex);
  }

  /** Resolves when the pages are laid out. It awaits no drawing: a hidden view gets no frames. */
  async show(document: PDFDocumentProxy): Promise<void> {
    const laidOut = new Promise((resolve) => this.events.on("pagesinit", resolve, { once: true }));
    this.viewer.setDocument(document);
    this.links.setDocument(document);
    await Promise.race([laidOut, this.viewer.pagesPromise]);
  }

  /** Draws the pages anew whenever the window comes to a screen with finer or coarser pixels. */
  #followScreen(): void {
    const screen = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
    const onChange = () => {
      this.viewer.refresh();
      this.#followScreen();
    };
    screen.addEventListener("change", onChange, { once: true });
  }

  /**
   * Draws the pages anew, and leaves everything else on them as it is. `refresh` would only stretch the
   * canvas of a page that is too large to be drawn in full detail.
   */
  #redraw(): void {
    for (const pageView of this.viewer.getCachedPageViews()) {
      pageView.reset({
        keepAnnotationLayer: true,
        keepAnnotationEditorLayer: true,
        keepXfaLayer: true,
        keepTextLayer: true,
      });
    }
    this.viewer.update();
  }

  /**
   * Frees the text of evicted pages. Otherwise memory grows with every page scrolled past: pdf.js
   * keeps each page's text elements for search marks, and the browser keeps every line measured on
   * pdf.js's hidden canvas.
   */
  #freeEvictedText(): void {
    const cached: Set<PDFPageView> = this.viewer.getCachedPageViews();
    for (const evicted of this.#cached.difference(cached)) {
      if (!evicted.textLayer) evicted._textHighlighter.setTextMapping([], []);
      TextLayer.cleanup();
    }
    this.#cached = cached;
  }
}

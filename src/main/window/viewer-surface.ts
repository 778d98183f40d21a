import type { ShellPage } from "@kyr/shell/page.ts";
import type { EmbeddedView, Rectangle, ShellWindow } from "@kyr/shell/window.ts";
import { withRejectionOrigin } from "../diagnostics/rejection-origin.ts";
import type { ViewerCharges } from "./viewer-charges.ts";
import { loadViewerPage } from "./viewer-page.ts";

/** What making a slot's views needs. */
export interface SurfaceServices {
  createView(window: ShellWindow, placement: "on-top" | "underneath"): EmbeddedView;
  appRendererUrl: string;
}

/**
 * The views of one slot in one window: the one on show, if there is one, and fresh ones that load beneath
 * it. Every view covers the window's page, so none is visible unless the slot is shown and paid for.
 */
export class ViewerSurface {
  readonly #services: SurfaceServices;
  readonly #window: ShellWindow;
  readonly #charges: ViewerCharges;
  readonly #onCrash: () => void;
  #view: EmbeddedView | null;
  #hasMounted = false;
  readonly #fresh = new Set<EmbeddedView>();
  /** The views that are mounting a document whose session is not paid yet. */
  readonly #unpaid = new Set<EmbeddedView>();
  #showsDocument = false;
  #box: Rectangle | null = null;
  #opening: Rectangle | null = null;
  #covered = false;
  #hadKeyboard = false;

  /** Starts a hidden page. A failure of its load ends the app. */
  constructor(
    services: SurfaceServices,
    window: ShellWindow,
    charges: ViewerCharges,
    onCrash: () => void,
  ) {
    this.#services = services;
    this.#window = window;
    this.#charges = charges;
    this.#onCrash = onCrash;
    const view = this.#createView("on-top");
    this.#view = view;
    view.setVisible(false);
    void withRejectionOrigin(loadViewerPage(view.page, services.appRendererUrl), "viewer.loadURL");
  }

  get page(): ShellPage | undefined {
    return this.#view?.page;
  }

  /** The page on show, unless it never took a mount or can no longer answer. */
  get mountedPage(): ShellPage | undefined {
    const { page } = this;
    const isUsable = this.#hasMounted && !page?.isDestroyed() && !page?.hasCrashed();
    return isUsable ? page : undefined;
  }

  /** Whether the slot has a size and nothing lies over it. */
  get isShown(): boolean {
    return this.#box !== null && !this.#covered;
  }

  /** A rectangle without an area hides the slot. */
  setBounds(rect: Rectangle): void {
    this.#box = rect.width > 0 && rect.height > 0 ? rect : null;
    if (!this.#box) this.#hadKeyboard = false;
    for (const view of this.#box ? this.#views : []) {
      view.setBounds(rect);
      this.#open(view);
    }
    this.#applyVisibility();
  }

  /** Lets the window's page show through a part of every view. */
  setOpening(opening: Rectangle | null): void {
    this.#opening = opening;
    for (const view of this.#views) this.#open(view);
  }

  /** A view that has the keyboard when it is covered gets it back afterwards. */
  setCovered(covered: boolean): void {
    if (covered && !this.#covered) this.#hadKeyboard = this.page?.isFocused() ?? false;
    const regainsKeyboard = this.#covered && !covered && this.#hadKeyboard;
    this.#covered = covered;
    this.#applyVisibility();
    if (regainsKeyboard) this.page?.focus();
  }

  /** The view for the next mount: the current one if it never took one, else a fresh one. */
  async viewToMountIn(isPaid: boolean): Promise<EmbeddedView> {
    if (this.#view && !this.#hasMounted) {
      this.#hasMounted = true;
      if (!isPaid) this.#unpaid.add(this.#view);
      this.#applyVisibility();
      return this.#view;
    }
    if (!this.#box) {
      throw new Error(
        "cannot mount into this pane: it has no size on screen, and a page loaded into a view with no bounds gets a 0x0 viewport that no engine can mount into. Size the pane first.",
      );
    }
    const view = this.#createView("underneath");
    this.#fresh.add(view);
    if (!isPaid) this.#unpaid.add(view);
    view.setBounds(this.#box);
    this.#open(view);
    this.#applyVisibility();
    try {
      await loadViewerPage(view.page, this.#services.appRendererUrl);
    } catch (error) {
      this.discard(view);
      throw error;
    }
    return view;
  }

  /** Closes a view from `viewToMountIn`, unless it is the one on show. */
  discard(view: EmbeddedView): void {
    this.#unpaid.delete(view);
    if (this.#fresh.delete(view)) view.page.close();
  }

  /** Puts a view from `viewToMountIn` or `takeOff` on show in place of the previous one. */
  adopt(view: EmbeddedView): void {
    const previous = this.#view;
    const hadKeyboard = previous?.page.isFocused();
    this.#fresh.delete(view);
    this.#unpaid.delete(view);
    this.#view = view;
    this.#hasMounted = this.#showsDocument = true;
    if (this.#box) view.setBounds(this.#box);
    this.#open(view);
    this.#applyVisibility();
    if (view === previous) return;
    previous?.page.close();
    if (hadKeyboard) view.page.focus();
  }

  /** Notes that the document on show is going. */
  noteEmpty(): void {
    this.#showsDocument = false;
    if (this.#view) this.#open(this.#view);
  }

  /** Hides the view on show and hands it out. It is not closed with the others. */
  takeOff(): EmbeddedView | null {
    const view = this.#view;
    view?.setVisible(false);
    this.#view = null;
    this.#hasMounted = false;
    return view;
  }

  close(): void {
    for (const view of this.#views) view.page.close();
    this.#fresh.clear();
  }

  get #views(): EmbeddedView[] {
    return [...(this.#view ? [this.#view] : []), ...this.#fresh];
  }

  #createView(placement: "on-top" | "underneath"): EmbeddedView {
    const view = this.#services.createView(this.#window, placement);
    // Until the page has its own background, white would flash in a dark window.
    view.setBackgroundColor("#00000000");
    view.page.on("crashed", () => {
      if (view !== this.#view) return;
      this.#hasMounted = true;
      this.#onCrash();
    });
    return view;
  }

  /** Who clicks where no document is shown yet clicks the pane below, which keeps what they type for it. */
  #open(view: EmbeddedView): void {
    const showsDocument = view === this.#view && this.#showsDocument;
    view.setOpening(showsDocument ? this.#opening : this.#box);
  }

  #applyVisibility(): void {
    const { isShown } = this;
    const mayShow = (view: EmbeddedView) => isShown && !this.#unpaid.has(view);
    this.#view?.setVisible(mayShow(this.#view) && !this.#charges.isWaiting);
    for (const view of this.#fresh) view.setVisible(mayShow(view));
    if (isShown) void this.#charges.payDeferred(() => this.#applyVisibility());
  }
}

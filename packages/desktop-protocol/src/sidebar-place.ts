/** The view state of a PDF viewer, as far as its place is concerned. */
export interface PlacedViewState {
  /** What the sidebar shows; null while it is closed. */
  readonly sidebarMode: string | null;
  /** Counted from 0. */
  readonly currentPageIndex: number;
  /** The same state with another page. */
  set(name: "currentPageIndex", value: number): PlacedViewState;
}

type ViewStateListener = (next: PlacedViewState, previous: PlacedViewState) => void;

/** What the keeper needs of a PDF viewer instance. */
export interface PlacedViewer {
  readonly contentDocument: Document;
  setViewState(update: (state: PlacedViewState) => PlacedViewState): void;
  addEventListener(name: "viewState.change", listener: ViewStateListener): void;
  removeEventListener(name: "viewState.change", listener: ViewStateListener): void;
}

/**
 * Keeps a PDF viewer on its page when its sidebar opens, and puts it back where the person was
 * reading when the sidebar closes: in a narrow window the viewer's new layout loses both. Returns
 * a function that ends this.
 *
 * Its source text also runs inside canvas pages. It may therefore use nothing but its argument and
 * what every page has.
 */
export function keepPlaceAcrossSidebar(viewer: PlacedViewer): () => void {
  /** How long after the opening a jump counts as the layout's, not the person's. */
  const GRACE_MS = 250;
  const MAX_FRAMES = 60;
  /** How long a restored offset is defended against late layouts. */
  const STICK_FRAMES = 10;

  let heldPage: number | null = null;
  let heldTop = 0;
  let openWidth = 0;
  let graceEnd = 0;
  let restoreRun = 0;
  let unrestoredPage: number | null = null;

  const scroller = () => viewer.contentDocument.querySelector(".Ormskel-Scroll");
  /** Whether the sidebar leaves the pages less than a quarter of their former width. */
  const isSqueezed = (element: Element | null) =>
    element !== null && element.clientWidth * 4 < openWidth;

  const hold = (page: number) => {
    const element = scroller();
    if (unrestoredPage === null) {
      heldTop = element ? element.scrollTop : 0;
      openWidth = element ? element.clientWidth : 0;
    }
    heldPage = element ? page : null;
    unrestoredPage = null;
    graceEnd = Number.POSITIVE_INFINITY;
    requestAnimationFrame(() => {
      if (graceEnd === Number.POSITIVE_INFINITY) graceEnd = performance.now() + GRACE_MS;
    });
  };

  const returnToHeldPage = (page: number) => {
    if (performance.now() < graceEnd && isSqueezed(scroller())) {
      graceEnd = 0;
      viewer.setViewState((state) => state.set("currentPageIndex", page));
    } else {
      heldPage = null;
    }
  };

  const restoreOffset = (page: number) => {
    unrestoredPage = page;
    const run = restoreRun;
    let frames = 0;
    let landed = false;
    const step = () => {
      if (run !== restoreRun) return;
      const element = scroller();
      if (element && !isSqueezed(element) && element.scrollHeight > heldTop) {
        const lost = landed
          ? element.scrollTop <= 1 && heldTop > 1
          : Math.abs(element.scrollTop - heldTop) > 1;
        if (lost) element.scrollTop = heldTop;
        landed = true;
        unrestoredPage = null;
        frames = Math.max(frames, MAX_FRAMES - STICK_FRAMES);
      }
      frames += 1;
      if (frames < MAX_FRAMES) requestAnimationFrame(step);
      else unrestoredPage = null;
    };
    requestAnimationFrame(step);
  };

  const follow: ViewStateListener = (next, previous) => {
    const isOpen = next.sidebarMode !== null;
    const wasOpen = previous.sidebarMode !== null;
    const page = next.currentPageIndex;
    const turned = page !== previous.currentPageIndex;
    if (isOpen || turned) restoreRun += 1;
    if (turned) unrestoredPage = null;
    if (isOpen && !wasOpen) hold(previous.currentPageIndex);
    if (isOpen && heldPage !== null && page !== heldPage) returnToHeldPage(heldPage);
    if (isOpen || !wasOpen) return;
    const wasHeld = heldPage === page;
    heldPage = null;
    if (wasHeld && isSqueezed(scroller())) restoreOffset(page);
  };

  viewer.addEventListener("viewState.change", follow);
  return () => {
    restoreRun += 1;
    viewer.removeEventListener("viewState.change", follow);
  };
}

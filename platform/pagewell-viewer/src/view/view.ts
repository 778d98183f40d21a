/*
 * Builds the viewer in this frame and returns the object through which its host drives it.
 * `createParts` makes the parts and ties them together. `openView` puts their controls on the
 * page, waits for the worker, opens the document and only then installs what works on it. `viewOf`
 * wraps the parts in the `View` interface. One state store is shared by the parts, and its changes
 * reach the host through `emit`.
 */
import type { View, ViewOptions, ViewWindow } from "../contract.ts";
import { loadFailure, markupOn, type OpenPdf, pageAt } from "../edits/documents.ts";
import { calculatedWidgets } from "../edits/fields.ts";
import { restrictionOf } from "../edits/restriction.ts";
import type { ScriptTarget } from "../edits/script-operations.ts";
import { CommentManager } from "./comments.ts";
import { EditSession } from "./edit-session.ts";
import { element } from "./element.ts";
import { selectTextByMouse } from "./mouse-selection.ts";
import { Overlays } from "./overlays.ts";
import { Pages } from "./pages.ts";
import { focusPassages } from "./passage-focus.ts";
import { pdfOpener } from "./pdfjs.ts";
import { PlaceKeeper } from "./place.ts";
import { SearchBar } from "./search.ts";
import { copyTextAsRead, textSelection } from "./selection.ts";
import { installShortcuts } from "./shortcuts.ts";
import { createSidebar } from "./sidebar.ts";
import { createToolOptions } from "./tool-options.ts";
import { createToolbar } from "./toolbar.ts";
import { ViewStateStore } from "./view-state.ts";
import { Zoom } from "./zoom.ts";

type Parts = ReturnType<typeof createParts>;

/** Fills this frame with a viewer for the document. It never takes the focus. */
export async function openView({ document: buffer, emit }: ViewOptions): Promise<View> {
  const { pdfWorker } = window as ViewWindow;
  const open = pdfOpener(pdfWorker);
  const parts = createParts(open, new Uint8Array(buffer), emit);
  const { bytes, pages, place, protection, search, state, tools } = parts;
  // All controls are made while the worker is starting, which takes longer.
  const toolOptions = createToolOptions(pages, tools, state);
  const stage = [pages.scroller, search.element, toolOptions];
  document.body.prepend(
    createToolbar(parts),
    element(
      "main",
      { className: "Ormskel-Row" },
      createSidebar(pages, place, state),
      element("div", { className: "Ormskel-Stage" }, ...stage),
    ),
  );
  // Awaited outside the `try`, whose failures are reported as faults of the document.
  await pdfWorker;
  try {
    // A copy is opened, since pdf.js may transfer the buffer that it gets to its worker. That
    // would empty `bytes`, which the restriction check and the edit session are given too.
    const pdf = await open(new Uint8Array(bytes));
    // The three run side by side. The first to fail ends the wait, and is thrown as a load
    // failure.
    const [restriction, calculated] = await Promise.all([
      restrictionOf(bytes, pdf),
      calculatedWidgets(pdf),
      pages.show(pdf),
    ]);
    protection.restrict(restriction);
    protection.openCalculated(calculated);
  } catch (cause) {
    throw loadFailure(cause);
  }
  installShortcuts(parts);
  copyTextAsRead(pages, () => parts.edits.current);
  selectTextByMouse(pages);
  protection.follow(() => (document.body.dataset.access = protection.access));
  // Subscribed only now, so changes made while the document was opening aren't emitted. When the
  // page has turned, the event for its index goes out before the general one.
  state.subscribe((next, previous) => {
    if (next.currentPageIndex !== previous.currentPageIndex) {
      emit("viewState.currentPageIndex.change", next.currentPageIndex);
    }
    emit("viewState.change", next, previous);
  });
  return viewOf(parts);
}

/**
 * The parts form a circle: `comments` needs `edits`, which needs `pages`, which needs `comments`.
 * Callbacks break it, as they look up `edits` and `search` only when they run. None may run before
 * those constants are set, or it would throw.
 */
function createParts(open: OpenPdf, bytes: Uint8Array, emit: ViewOptions["emit"]) {
  const state = new ViewStateStore();
  // The module is loaded at the first use, and later calls get the one already loaded.
  const operationsOn = async (target: ScriptTarget) =>
    (await import("../edits/script-operations.ts")).createScriptOperations(target);
  const comments = new CommentManager({
    mayEdit: () => edits.protection.access === "all",
    async authorOf(pageIndex, id) {
      const annotations = await markupOn(await pageAt(pages.document, pageIndex));
      return annotations.find((annotation) => annotation.id === id)?.titleObj?.str;
    },
    async removeAnnotation(id) {
      // `mayEdit` reads the access known at the moment, while a removal waits for the confirmed
      // one and does nothing unless that is "all".
      if ((await edits.protection.confirmedAccess()) !== "all") return;
      const { read, untilPause, changeAtOnce: change } = edits;
      await (await operationsOn({ read, untilPause, change })).removeAnnotations([id]);
    },
    onChanged: () => edits.lookForEdits(),
  });
  const pages: Pages = new Pages(comments);
  const zoom = new Zoom(pages);
  const place = new PlaceKeeper(pages, zoom, state);
  const edits: EditSession = new EditSession({
    open,
    bytes,
    pages,
    comments,
    state,
    emit(name) {
      emit(name);
      search.followEdits();
    },
  });
  const { tools, protection } = edits;
  const search = new SearchBar(pages, state, () => edits.current);
  return {
    bytes,
    state,
    pages,
    zoom,
    place,
    edits,
    tools,
    protection,
    search,
    scriptOperations: () => operationsOn(edits),
  };
}

function viewOf({ pages, state, place, edits, tools, scriptOperations }: Parts): View {
  const pageCount = pages.document.numPages;
  const overlays = new Overlays(pages);
  const focusPassage = focusPassages(pages, place);
  // With 36 pages, 0 to 35 pass, while -1, 36 and 1.5 throw.
  const assertPage = (pageIndex: number) => {
    if (Number.isInteger(pageIndex) && pageIndex >= 0 && pageIndex < pageCount) return;
    throw new Error(`The page index ${pageIndex} lies outside the document's ${pageCount} pages.`);
  };
  return {
    pageCount,
    get state() {
      return state.current;
    },
    // The index is checked first, so that a bad one changes nothing. It is left out of the update:
    // a turn goes through `place.goTo` once the other values are set. The current index moves
    // nothing, which keeps the place within the page.
    setState({ currentPageIndex: pageIndex, readOnly, sidebarMode, interactionMode }) {
      assertPage(pageIndex);
      const isTurned = pageIndex !== state.current.currentPageIndex;
      state.update({ readOnly, sidebarMode, interactionMode });
      if (isTurned) place.goTo({ pageIndex });
    },
    jumpToRect(pageIndex, rect) {
      assertPage(pageIndex);
      place.goTo({ pageIndex, rect });
      focusPassage();
    },
    setOverlay: (item) => overlays.set(item),
    removeOverlay: (id) => overlays.remove(id),
    textSelection: () => textSelection(pages),
    selectedAnnotation: () => tools.selectedAnnotation(),
    finishInput: () => edits.finishInput(),
    async takeIn(buffer) {
      const bytes = new Uint8Array(buffer);
      // If the session refuses the bytes, the old restriction stays. Otherwise it is worked out
      // anew from the new bytes.
      if (!(await edits.takeIn(bytes))) return false;
      edits.protection.restrict(await restrictionOf(bytes, pages.document));
      return true;
    },
    export: () => edits.export(),
    scriptOperations,
  };
}

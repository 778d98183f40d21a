import { keepPlaceAcrossSidebar } from "@kyr/desktop-protocol/sidebar-place.ts";
import type { PagewellInstance, PagewellSdk } from "../shared/pagewell-sdk.ts";
import { samplePdfAttention } from "../shared/viewer-attention.ts";
import type { ViewerHandle } from "../shared/viewer-handle.ts";
import { PdfCitations } from "./pdf-citations.ts";
import { liveDocumentOps } from "./pdf-live-ops.ts";

const LOOK_MS = 200;
const PAGE_CHANGE = "viewState.currentPageIndex.change";

/** What the handle takes from the options of its mount. */
export interface PdfHandleOptions {
  readOnly?: boolean;
  /** Receives what agents' scripts work on after the load, and null at `destroy`. */
  publishContext?(
    context: { instance: PagewellInstance; VeltraneViewer: PagewellSdk } | null,
  ): void;
}

/** Turns a loaded viewer into a handle. `unload` is called last when the handle is destroyed. */
export function finishMount(
  instance: PagewellInstance,
  { readOnly, publishContext }: PdfHandleOptions,
  sdk: PagewellSdk,
  unload: () => void,
): ViewerHandle {
  if (readOnly) instance.setViewState((state) => state.set("readOnly", true));
  const { live, onEdited, takeIn, detach } = liveDocumentOps(instance);
  const releasePlace = keepPlaceAcrossSidebar(instance);
  const citations = new PdfCitations(instance, sdk);
  let disposed = false;
  const assertAlive = (message: string) => {
    if (disposed) throw new Error(message);
  };
  publishContext?.({ instance, VeltraneViewer: sdk });
  const isAtWork = () =>
    instance.untilPause(0).then(
      () => false,
      () => true,
    );

  return {
    live,
    async makeEditable() {
      assertAlive("cannot make a destroyed PDF viewer editable");
      instance.setViewState((state) => state.set("readOnly", false));
    },
    onEdited(callback) {
      assertAlive("cannot observe edits on a viewer that has already been destroyed");
      return onEdited(callback);
    },
    onPageChange(callback) {
      assertAlive("cannot observe pages on a viewer that has already been destroyed");
      const report = (pageIndex: number) =>
        callback({ pageIndex, pageCount: instance.totalPageCount });
      instance.addEventListener(PAGE_CHANGE, report);
      report(instance.viewState.currentPageIndex);
      return () => {
        if (!disposed) instance.removeEventListener(PAGE_CHANGE, report);
      };
    },
    sampleAttention: async () => (disposed ? null : samplePdfAttention(instance).catch(() => null)),
    showCitation: (target) => citations.show(target),
    applyDiskBytes: takeIn,
    async untilPause() {
      while (!disposed && !live.isDirty() && (await isAtWork()))
        await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    },
    async isInUse() {
      const { contentDocument } = instance;
      // The next viewer would not get the keyboard, so that an entry would land elsewhere.
      const isInField = contentDocument.activeElement?.matches("[data-element-id]") === true;
      if (isInField && contentDocument.hasFocus()) return true;
      return isAtWork();
    },
    destroy() {
      if (disposed) return;
      disposed = true;
      try {
        publishContext?.(null);
        citations.dispose();
        detach();
        releasePlace();
      } finally {
        unload();
      }
    },
  };
}

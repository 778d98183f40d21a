import { PixelsPerInch } from "pdfjs-dist";
import type { PageRect } from "../edits/page-geometry.ts";
import type { Pages } from "./pages.ts";
import type { PlaceKeeper } from "./place.ts";
import { PIECE } from "./text-places.ts";

/**
 * Focuses the text of a passage that the view was sent to, once the view has the keyboard: screen readers go on
 * reading where the focus is. Returns the function to call after the view was sent there.
 */
export function focusPassages(pages: Pages, place: PlaceKeeper): () => void {
  const enter = () => {
    const { pageIndex, rect } = place.current;
    const { activeElement, body } = document;
    const isElsewhere = activeElement !== body && !pages.scroller.contains(activeElement);
    if (!rect || !document.hasFocus() || isElsewhere) return;
    const text = textIn(pages, pageIndex, rect);
    if (text && text !== activeElement) focusText(text);
  };
  addEventListener("focus", enter);
  pages.events.on("textlayerrendered", enter);
  return enter;
}

/** Focuses a piece of a page's text. */
export function focusText(text: HTMLElement): void {
  text.tabIndex = -1;
  // As mere presentation it would be passed over.
  text.role = null;
  text.focus({ preventScroll: true, focusVisible: false });
}

/** The first piece of text whose middle is as high as the rectangle, and that is not beside it. */
function textIn(pages: Pages, pageIndex: number, rect: PageRect): HTMLElement | undefined {
  const layer = pages.pageView(pageIndex)?.div.querySelector(".textLayer");
  if (!layer) return undefined;
  const scale = pages.viewer.currentScale * PixelsPerInch.PDF_TO_CSS_UNITS;
  const origin = layer.getBoundingClientRect();
  const [left, top] = [origin.left + rect.left * scale, origin.top + rect.top * scale];
  const [right, bottom] = [left + rect.width * scale, top + rect.height * scale];
  return [...layer.querySelectorAll<HTMLElement>(PIECE)].find((piece) => {
    const box = piece.getBoundingClientRect();
    const middle = (box.top + box.bottom) / 2;
    return middle > top && middle < bottom && box.left < right && box.right > left;
  });
}

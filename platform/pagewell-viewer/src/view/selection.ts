import type { TextSelection } from "../contract.ts";
import type { Pages } from "./pages.ts";

/** The text that is selected on the pages, or null. */
export function textSelection(pages: Pages): TextSelection | null {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return null;
  const touched = touchedLayers(pages, selection.getRangeAt(0)).map((layer) => pageIndexOf(layer));
  if (touched.length === 0) return null;
  return { startPageIndex: touched[0]!, endPageIndex: touched.at(-1)!, text: selection.toString() };
}

/** The parts of a range that lie on one page each. */
export function rangesByPage(pages: Pages, range: Range): Range[] {
  return touchedLayers(pages, range).map((layer) => {
    const part = document.createRange();
    part.selectNodeContents(layer);
    const { startContainer, startOffset, endContainer, endOffset } = range;
    if (layer.contains(startContainer)) part.setStart(startContainer, startOffset);
    if (layer.contains(endContainer)) part.setEnd(endContainer, endOffset);
    return part;
  });
}

function touchedLayers(pages: Pages, range: Range): Element[] {
  const layers = [...pages.scroller.querySelectorAll(".textLayer")];
  return layers.filter((layer) => range.intersectsNode(layer));
}

/** The index of the page that an element lies on. */
export function pageIndexOf(inside: Element): number {
  return Number(inside.closest<HTMLElement>(".page")?.dataset.pageNumber) - 1;
}

/**
 * Makes "select all, copy" take the text of every page, drawn or not. Embedded pages may not use
 * `navigator.clipboard`, so the copy command is given again once the text has been read.
 */
export function copyWholeDocumentOnRequest(pages: Pages): void {
  let wholeText: string | null = null;
  const onCopy = async (event: ClipboardEvent) => {
    const { anchorNode, focusNode, isCollapsed } = document.getSelection() ?? {};
    if (isCollapsed || anchorNode !== pages.scroller || focusNode !== pages.scroller) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (wholeText !== null) return event.clipboardData?.setData("text/plain", wholeText);
    wholeText = (await pages.viewer.getAllText()) ?? "";
    document.execCommand("copy");
    wholeText = null;
  };
  document.addEventListener("copy", onCopy, { capture: true });
}

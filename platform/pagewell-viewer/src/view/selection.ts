import { normalizeUnicode } from "pdfjs-dist";
import type { TextSelection } from "../contract.ts";
import { getPageText } from "../edits/page-text.ts";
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
 * Makes "copy" take the text of every selected page, drawn or not. Embedded pages may not use
 * `navigator.clipboard`, so the copy command is given again once the text has been read.
 */
export function copyPagesOutOfSight(pages: Pages): void {
  let text: string | null = null;
  const onCopy = async (event: ClipboardEvent) => {
    const read = readerOfPagesOutOfSight(pages);
    if (!read) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (text !== null) return event.clipboardData?.setData("text/plain", text);
    text = await read();
    document.execCommand("copy");
    text = null;
  };
  document.addEventListener("copy", onCopy, { capture: true });
}

/** Reads the selected text, if pages belong to it that may not be drawn. */
function readerOfPagesOutOfSight(pages: Pages): (() => Promise<string>) | undefined {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return undefined;
  const { anchorNode, focusNode } = selection;
  if (anchorNode === pages.scroller && focusNode === pages.scroller)
    return async () => (await pages.viewer.getAllText()) ?? "";
  const range = selection.getRangeAt(0);
  const [first = 0, ...others] = touchedLayers(pages, range).map((layer) => pageIndexOf(layer));
  const last = others.at(-1) ?? first;
  if (last - first < 2) return undefined;
  const parts = rangesByPage(pages, range);
  const [start, end] = [linesIn(parts.at(0)!), linesIn(parts.at(-1)!)];
  return async () => {
    const texts = [start];
    for (let index = first + 1; index < last; index++)
      texts.push(await getPageText(pages.document, index));
    return [...texts, end].join("\n");
  };
}

function linesIn(range: Range): string {
  const content = range.cloneContents();
  for (const lineBreak of content.querySelectorAll("br")) lineBreak.replaceWith("\n");
  return normalizeUnicode(content.textContent);
}

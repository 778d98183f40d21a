// The engine's entry for pages: documents, and the editor that shows them.
import type { InkwrightDocument } from "./document/document.ts";
import {
  createDocumentSystem,
  type InkwrightSystem,
  type SystemOptions,
} from "./document/system.ts";
import { createEditor } from "./editor/editor.ts";
import { pictureOfFirstPage } from "./editor/first-page.ts";
import type { DocumentLocation, InkwrightEditor } from "./editor/types.ts";
import type { FontFinder } from "./formats/pdf-fonts.ts";
import type { SavedDocument } from "./formats/saved-document.ts";

/** A system that can also show documents. */
export interface InkwrightPageSystem extends InkwrightSystem {
  /** Creates an editor that fills the element. */
  createEditor(
    element: HTMLElement,
    options: { document: InkwrightDocument },
  ): Promise<InkwrightEditor>;
}

/** Creates a system that opens, creates, saves and shows documents. */
export async function createInkwrightSystem(
  _options?: SystemOptions,
): Promise<InkwrightPageSystem> {
  return {
    ...createDocumentSystem(findServedFont),
    createEditor: async (element, { document }) => createEditor(element, document),
  };
}

/**
 * Pages can't read the fonts of the machine, so the app gives them out under the address of this module.
 * That is a reserved name then. A real host would learn letters of the document, and is never asked.
 */
const findServedFont: FontFinder = async (characters, { font, bold, italic }, skipped) => {
  const address = new URL("font", import.meta.url);
  if (!address.hostname.endsWith(".example")) return undefined;
  const request = new URLSearchParams({ characters, font, skipped: String(skipped) });
  if (bold) request.set("bold", "");
  if (italic) request.set("italic", "");
  address.search = request.toString();
  const response = await fetch(address).catch(() => undefined);
  return response?.ok ? response.bytes() : undefined;
};

/** A location in a saved document. It is the pointer and range themselves, which an editor resolves when it is given them. */
export async function createDocumentLocation(
  _saved: SavedDocument,
  { pointer, range }: DocumentLocation,
): Promise<DocumentLocation> {
  return range ? { pointer, range: { begin: range.begin, end: range.end } } : { pointer };
}

/** Draws a Word file's first page for a thumbnail whose longer side has this many pixels. */
export async function drawFirstPage(
  bytes: Uint8Array,
  longerSide: number,
): Promise<HTMLCanvasElement> {
  const document = await createDocumentSystem().import(bytes, { fileName: "thumbnail.docx" });
  return pictureOfFirstPage(document, longerSide);
}

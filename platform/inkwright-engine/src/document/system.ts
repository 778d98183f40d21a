import { type Imported, importFile, noFonts } from "../formats/formats.ts";
import { documentOfText } from "../formats/new-document.ts";
import { isSavedDocument, readSavedForm, type SavedDocument } from "../formats/saved-document.ts";
import { decodeText } from "../xml/parse.ts";
import { createDocument, type InkwrightDocument } from "./document.ts";

/** What hosts may pass when they create a system. This engine has no assets to find, and needs neither. */
export interface SystemOptions {
  appName?: string;
  assets?: { base: string };
}

/** Opens and creates documents. */
export interface InkwrightSystem {
  /** The file name's extension chooses the importer. Fails with a `DocumentImportError`. */
  import(
    bytes: Uint8Array | ArrayBuffer,
    options?: { fileName?: string },
  ): Promise<InkwrightDocument>;
  /** A document with one paragraph per line. */
  createDocumentFromPlaintext(text: string): Promise<InkwrightDocument>;
  /** The document that `saveDocument` described. */
  loadDocument(model: SavedDocument): Promise<InkwrightDocument>;
  /** Ends the system. The documents that it has opened go on working. */
  destroy(): void;
}

/** A file that can't be opened. Its message is one sentence that says why. */
export class DocumentImportError extends Error {
  override readonly name = "DocumentImportError";
}

/** Creates the part of a system that needs no page. PDF copies take their fonts from `findFont`. */
export function createDocumentSystem(findFont = noFonts): InkwrightSystem {
  let isDestroyed = false;

  async function open(name: string | undefined, read: () => Imported | Promise<Imported>) {
    if (isDestroyed) throw new Error("The system has been destroyed.");
    try {
      return createDocument(await read(), findFont, name);
    } catch (cause) {
      const reason = cause instanceof Error ? cause.message : String(cause);
      throw new DocumentImportError(
        `${name ? `"${name}"` : "The document"} can't be opened: ${reason}.`,
        { cause },
      );
    }
  }

  return {
    // The document keeps the bytes, so it takes a copy that the caller can't change.
    import: (bytes, { fileName } = {}) =>
      open(fileName, () =>
        readFile(
          new Uint8Array(ArrayBuffer.isView(bytes) ? bytes : bytes.slice(0)),
          fileName ?? "",
        ),
      ),
    createDocumentFromPlaintext: (text) =>
      open(undefined, () => ({ state: documentOfText(text), lossyFormat: null })),
    loadDocument: (model) => open(undefined, () => readSavedForm(model)),
    destroy() {
      isDestroyed = true;
    },
  };
}

function readFile(bytes: Uint8Array, fileName: string): Imported | Promise<Imported> {
  const extension = /\.([^./\\]+)$/.exec(fileName)?.[1]?.toLowerCase() ?? "";
  const json = ["docjson", "json", ""].includes(extension) ? parsedJson(bytes) : undefined;
  return extension === "docjson" || isSavedDocument(json)
    ? readSavedForm(json)
    : importFile(bytes, extension);
}

function parsedJson(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(decodeText(bytes));
  } catch {
    return undefined;
  }
}

import { fileURLToPath } from "node:url";

/** What reading PDFs takes besides code that is imported. The build puts it beside the program. */

/** The folder with the character maps of fonts that a PDF names without holding them. */
export const CHARACTER_MAPS = fileURLToPath(
  new URL("cmaps/", import.meta.resolve("pdfjs-dist/package.json")),
);

/** The module that a reader's thread runs. */
export const READER_MODULE = new URL("./pdf-reader.ts", import.meta.url);

/** The module that an editor's thread runs. */
export const EDITOR_MODULE = new URL("./pdf-editor.ts", import.meta.url);

/** The modules that threads run. The build puts them beside the program and replaces this module. */

/** Reads documents for the library. */
export const READER_MODULE = new URL("./document-reader.ts", import.meta.url);

/** Edits one PDF. */
export const PDF_EDITOR_MODULE = new URL("./pdf-editor.ts", import.meta.url);

/** Does the work of the Word tools. */
export const WORD_MODULE = new URL("../tools/word-thread.ts", import.meta.url);

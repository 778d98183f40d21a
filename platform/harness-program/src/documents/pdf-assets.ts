/** The modules that threads run. The build puts them beside the program and replaces this module. */

/** The module that a reader's thread runs. */
export const READER_MODULE = new URL("./pdf-reader.ts", import.meta.url);

/** The module that an editor's thread runs. */
export const EDITOR_MODULE = new URL("./pdf-editor.ts", import.meta.url);

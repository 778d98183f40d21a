import { fileURLToPath } from "node:url";

/**
 * The folder with the character maps of fonts that a PDF names without embedding them. A bundle
 * replaces this module and carries a copy of the folder (see `build.mjs`).
 */
export const CHARACTER_MAPS = fileURLToPath(
  new URL("cmaps/", import.meta.resolve("pdfjs-dist/package.json")),
);

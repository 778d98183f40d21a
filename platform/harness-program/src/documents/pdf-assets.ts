import { fileURLToPath } from "node:url";

/** The folder with the character maps of fonts that a PDF names without holding them. The build puts it beside the program. */
export const CHARACTER_MAPS = fileURLToPath(
  new URL("cmaps/", import.meta.resolve("pdfjs-dist/package.json")),
);

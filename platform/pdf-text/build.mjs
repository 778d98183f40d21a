// What a bundle that contains this package needs besides its code.
import { cpSync } from "node:fs";
import { join } from "node:path";
import { CHARACTER_MAPS } from "./src/character-maps.ts";

/**
 * A bundler plugin that copies the character maps into `folder`, and makes the bundle look for them
 * there. The chunks that read PDFs must be written to the same folder.
 * @param {string} folder
 * @returns {import("rolldown").Plugin}
 */
export function bundledCharacterMaps(folder) {
  return {
    name: "character-maps",
    load: {
      filter: { id: /pdf-text\/src\/character-maps\.ts$/ },
      handler: () => `
        import { fileURLToPath } from "node:url";
        export const CHARACTER_MAPS = fileURLToPath(new URL("./cmaps/", import.meta.url));`,
    },
    writeBundle() {
      cpSync(CHARACTER_MAPS, join(folder, "cmaps"), { recursive: true });
    },
  };
}

// Builds the native PDF SDK, and gives other bundles of this package what they need besides its code.
import { cpSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "rolldown";
import { CHARACTER_MAPS } from "./src/character-maps.ts";

/**
 * Builds the SDK as a package whose entry is `dist/index.js`. Returns the files that it was made of.
 * @param {string} folder
 */
export async function buildNativeSdk(folder) {
  const dir = join(folder, "dist");
  const { output } = await build({
    input: { index: join(import.meta.dirname, "src/native-sdk.ts") },
    platform: "node",
    output: { dir, minify: true },
    plugins: [bundledCharacterMaps(dir)],
  });
  writeFileSync(join(folder, "package.json"), `${JSON.stringify({ type: "module" })}\n`);
  const modules = output.flatMap((file) => (file.type === "chunk" ? file.moduleIds : []));
  return [import.meta.filename, ...modules];
}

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

// Builds the engine's two forms: the package that the script runtime loads, and the module for pages.
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { bundle } from "../../scripts/bundle.mjs";

const SOURCES = "platform/inkwright-engine/src";

/** The path, relative to the host's address, from which pages load this release. */
const RELEASE_FOLDER = "2026/1";

/** A WebAssembly module with nothing in it. The file tells a loader that no asset folder is needed. */
const OWN_ASSETS_MARKER = Uint8Array.of(0x00, 0x61, 0x73, 0x6d, 0x01, 0x00, 0x00, 0x00);

/**
 * Makes the folder an SDK home, with the entry `lib/inkwright.mjs`. Returns the files that it was made of.
 * @param {string} home
 */
export async function buildInkwrightRuntime(home) {
  rmSync(home, { recursive: true, force: true });
  const inputs = await bundle(`${SOURCES}/node.ts`, "node", {
    dir: join(home, "lib"),
    entryFileNames: "inkwright.mjs",
    chunkFileNames: "[name]-[hash].mjs",
    minify: true,
  });
  writeFileSync(join(home, "lib/inkwright.wasm"), OWN_ASSETS_MARKER);
  return [import.meta.filename, ...inputs];
}

/**
 * Fills the folder that stands for the SDK's host. Returns the files that the module was made of.
 * @param {string} folder
 */
export async function buildInkwrightPageModule(folder) {
  rmSync(folder, { recursive: true, force: true });
  const inputs = await bundle(`${SOURCES}/page.ts`, "browser", {
    dir: join(folder, RELEASE_FOLDER),
    entryFileNames: "inkwright.js",
    chunkFileNames: "[name]-[hash].js",
    minify: true,
  });
  return [import.meta.filename, ...inputs];
}

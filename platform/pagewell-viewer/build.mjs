// Builds the viewer as a host serves it: a small classic script, and a folder with all other files.
import { createHash } from "node:crypto";
import {
  cpSync,
  globSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import { basename, dirname, join, resolve } from "node:path";
import { build } from "rolldown";

const SOURCES = join(import.meta.dirname, "src");
const PDFJS = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));

/** The script that pages load, below the host's address. */
const LOADER_FILE = "pagewell-viewer.js";

/** The module that draws thumbnails, beside that script. */
const FIRST_PAGE_FILE = "first-page.js";

/** What is copied from pdf.js, by its name in the viewer's folder. */
const COPIED = {
  LICENSE: "LICENSE",
  cmaps: "cmaps",
  iccs: "iccs",
  images: "web/images",
  standard_fonts: "standard_fonts",
  wasm: "wasm",
};

/**
 * Fills the folder afresh. Returns the files that the viewer was made of.
 * @param {string} folder
 */
export async function buildPagewellViewer(folder) {
  rmSync(folder, { recursive: true, force: true });
  const staging = join(folder, "assets");
  const view = await bundle("view/main.ts", {
    dir: staging,
    entryFileNames: "view.js",
    chunkFileNames: "[name].js",
  });
  const worker = await bundle(join(PDFJS, "build/pdf.worker.mjs"), {
    file: join(staging, "worker.js"),
  });
  const styles = globSync(join(SOURCES, "view/styles/*.css")).sort();
  writeFileSync(join(staging, "view.css"), styleSheet(styles));
  for (const [name, source] of Object.entries(COPIED)) {
    // Without the script engine, a document's JavaScript cannot run.
    const filter = (/** @type {string} */ file) => !/quickjs/i.test(basename(file));
    cpSync(join(PDFJS, source), join(staging, name), { recursive: true, filter });
  }
  const assets = hashOfCode(staging);
  renameSync(staging, join(folder, assets));
  writeFileSync(
    join(folder, FIRST_PAGE_FILE),
    `export { drawFirstPage } from "./${assets}/view.js";\n`,
  );
  const loader = await bundle(
    "loader/main.ts",
    { file: join(folder, LOADER_FILE), format: "iife" },
    { ASSET_FOLDER: JSON.stringify(assets) },
  );
  return [import.meta.filename, ...view, ...worker, ...loader, ...styles];
}

/**
 * Layers let the view's rules win over those of pdf.js, and an embedding page's over both.
 * @param {string[]} ownFiles
 */
function styleSheet(ownFiles) {
  return [
    `@layer pdfjs {\n${readFileSync(join(PDFJS, "web/pdf_viewer.css"))}\n}`,
    `@layer view {\n${ownFiles.map((file) => readFileSync(file)).join("\n")}\n}`,
    "[hidden], .hidden { display: none }",
  ].join("\n");
}

/**
 * @param {string} entry
 * @param {import("rolldown").OutputOptions} output
 * @param {Record<string, string>} [define]
 */
async function bundle(entry, output, define = {}) {
  const result = await build({
    input: resolve(SOURCES, entry),
    platform: "browser",
    // Lazy parts then import shared code from the view, which would else wait for a further file.
    preserveEntrySignatures: "allow-extension",
    transform: { define },
    output: { ...output, minify: true },
  });
  return result.output.flatMap((chunk) => (chunk.type === "chunk" ? chunk.moduleIds : []));
}

/**
 * The subfolders only change with pdf.js's version, and its worker with them.
 * @param {string} folder
 */
function hashOfCode(folder) {
  const hash = createHash("sha256");
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isFile()) hash.update(readFileSync(join(folder, entry.name)));
  }
  return hash.digest("hex").slice(0, 16);
}

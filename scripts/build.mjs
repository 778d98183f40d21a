// Builds what has changed: the main process, the bridge scripts and the page, into out/, and the
// harness and its document runtime into dist/.
import { existsSync, globSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { isDeepStrictEqual } from "node:util";
import "./patch-pdfjs.mjs";
import { gatherChromiumCredits, writeAcknowledgements } from "./acknowledgements.mjs";
import { BUILD_SETTINGS, bundle, moduleCollector } from "./bundle.mjs";
import { DOCUMENT_RUNTIME_FOLDER, stageDocumentRuntime } from "./document-runtime.mjs";
import { ROOT } from "./files.mjs";
import { packageFoldersOf } from "./package-notices.mjs";

/**
 * One thing to build, and a file or folder that comes of it. `build` gives the files that it was made of.
 * @typedef {{ name: string, output: string, build: (output: string) => Promise<string[]> }} Target
 */

/** @type {Target[]} */
const TARGETS = [
  { name: "main", output: "out/main/index.mjs", build: buildMain },
  {
    name: "preload",
    output: "out/preload/index.js",
    build: (output) => buildBridge("src/preload/index.ts", output),
  },
  {
    name: "viewer",
    output: "out/preload/viewer.js",
    build: (output) => buildBridge("src/preload/viewer.ts", output),
  },
  { name: "renderer", output: "out/renderer", build: buildPage },
  { name: "pagewell", output: "out/sdk/pagewell", build: buildPdfViewer },
  { name: "inkwright", output: "out/sdk/inkwright", build: buildWordEditor },
  { name: "harness", output: "dist", build: buildAgentProgram },
  { name: "runtime", output: DOCUMENT_RUNTIME_FOLDER, build: stageDocumentRuntime },
];

/** A change in one of these may change everything. */
const SHARED_INPUTS = [
  "package-lock.json",
  "scripts/build.mjs",
  "scripts/bundle.mjs",
  "scripts/debug-ids.mjs",
  "scripts/acknowledgements.mjs",
  "scripts/package-notices.mjs",
  "patches/pdfjs-dist.patch",
];

const changed = TARGETS.filter((target) => !isFresh(target));
const [credits] = await Promise.all([gatherChromiumCredits(), ...changed.map(buildTarget)]);
if (changed.length > 0 || credits?.isNew) {
  const packages = TARGETS.flatMap((target) => readRecord(target).packages);
  await writeAcknowledgements(packages, credits?.file);
}

/** @param {Target} target */
async function buildTarget(target) {
  const start = Date.now();
  const inputs = await target.build(target.output);
  const files = [...SHARED_INPUTS, ...inputs.map((file) => relative(ROOT, file)).filter(isSource)];
  mkdirSync(join(ROOT, "out/.inputs"), { recursive: true });
  // The build may have missed what was saved while it ran.
  const stamps = files.map((file) => [file, isOlder(file, start) ? stampOf(file) : ""]);
  const packages = packageFoldersOf(ROOT, inputs);
  writeFileSync(recordOf(target), JSON.stringify({ stamps, packages, settings: BUILD_SETTINGS }));
  console.log(`Built ${target.name} in ${Date.now() - start} ms`);
}

/**
 * Whether the target is there, and nothing that it was made of has changed since.
 * @param {Target} target
 */
function isFresh(target) {
  if (!existsSync(recordOf(target)) || !existsSync(join(ROOT, target.output))) return false;
  const { stamps, settings } = readRecord(target);
  return (
    isDeepStrictEqual(settings, BUILD_SETTINGS) &&
    stamps.every(([file, stamp]) => stampOf(file) === stamp)
  );
}

/**
 * What the target's last build was made of: the project's files, the folders of packages, and the
 * settings.
 * @param {Target} target
 * @returns {{ stamps: [string, string][], packages: string[], settings: Record<string, string> }}
 */
function readRecord(target) {
  return JSON.parse(readFileSync(recordOf(target), "utf8"));
}

/** @param {Target} target */
function recordOf({ name }) {
  return join(ROOT, "out/.inputs", `${name}.made-of.json`);
}

/** @param {string} file */
function stampOf(file) {
  const stats = statSync(join(ROOT, file), { throwIfNoEntry: false });
  return stats ? `${stats.mtimeMs} ${stats.size}` : "";
}

/**
 * @param {string} file
 * @param {number} time
 */
function isOlder(file, time) {
  const stats = statSync(join(ROOT, file), { throwIfNoEntry: false });
  return stats !== undefined && stats.mtimeMs < time;
}

/**
 * Packages only change with the lock file.
 * @param {string} file
 */
function isSource(file) {
  return !/^\.\.|node_modules/.test(file) && existsSync(join(ROOT, file));
}

/**
 * What the app can start without lies in parts of its own, which are read when they are needed.
 * Its workers lie beside it.
 * @param {string} output
 */
async function buildMain(output) {
  const dir = join(ROOT, dirname(output));
  const main = await bundle("src/main/index.ts", "node", {
    dir,
    entryFileNames: basename(output),
    chunkFileNames: "parts/[name]-[hash].mjs",
    cleanDir: true,
  });
  const workers = [
    "src/main/citations/current-citation-text-worker.ts",
    "src/main/live-documents/copy-thread.ts",
  ].map((input) =>
    bundle(input, "node", {
      file: join(dir, `${basename(input, ".ts")}.mjs`),
      codeSplitting: false,
    }),
  );
  return [...main, ...(await Promise.all(workers)).flat()];
}

/**
 * @param {string} input
 * @param {string} output
 */
function buildBridge(input, output) {
  const file = join(ROOT, output);
  return bundle(input, "browser", { file, format: "iife", minify: true, codeSplitting: false });
}

async function buildPage() {
  const { build } = await import("vite");
  const modules = moduleCollector();
  await build({
    configFile: join(ROOT, "vite.config.ts"),
    logLevel: "warn",
    plugins: [modules.plugin],
  });
  const settings = ["vite.config.ts", ...globSync("scripts/*.ts", { cwd: ROOT })];
  // A sheet that another one imports is no module of its own.
  const sheets = globSync("{src/renderer,packages/ui/src,plinth-ui/*/src}/**/*.css", { cwd: ROOT });
  return [...modules.files, ...[...settings, ...sheets].map((file) => join(ROOT, file))];
}

/** @param {string} output */
async function buildPdfViewer(output) {
  const { buildPagewellViewer } = await import("../platform/pagewell-viewer/build.mjs");
  return buildPagewellViewer(join(ROOT, output));
}

/** @param {string} output */
async function buildWordEditor(output) {
  const { buildInkwrightPageModule } = await import("../platform/inkwright-engine/build.mjs");
  return buildInkwrightPageModule(join(ROOT, output));
}

async function buildAgentProgram() {
  const { buildHarnessProgram } = await import("../platform/harness-program/build.mjs");
  const { inputs } = await buildHarnessProgram();
  return inputs;
}

// Stages the document runtime: the packages and skills that ship beside the harness.
import { cpSync, globSync, rmSync } from "node:fs";
import { join } from "node:path";
import { buildInkwrightRuntime } from "../platform/inkwright-engine/build.mjs";
import { buildNativeSdk } from "../platform/pdf-text/build.mjs";
import { ROOT } from "./files.mjs";

/** Where an unpackaged app looks for it. */
export const DOCUMENT_RUNTIME_FOLDER = `dist/veltrane-harness-${process.platform}-${process.arch}-config/runtime`;

/**
 * Each step writes its piece into the runtime folder and returns the files that it was made of.
 * @type {((folder: string) => Promise<string[]>)[]}
 */
const STEPS = [copyManifestAndSkills, stageAuthoringEngine, stageNativeSdk];

/**
 * Fills the runtime folder afresh. Returns the files that it was made of.
 * @param {string} output
 */
export async function stageDocumentRuntime(output) {
  const folder = join(ROOT, output);
  rmSync(folder, { recursive: true, force: true });
  const inputs = await Promise.all(STEPS.map((step) => step(folder)));
  return [import.meta.filename, ...inputs.flat()];
}

/** @param {string} folder */
async function copyManifestAndSkills(folder) {
  const source = join(ROOT, "resources/runtime");
  cpSync(source, folder, { recursive: true });
  // Folders count as inputs too, so that a new file is noticed.
  return [source, ...globSync("**", { cwd: source }).map((file) => join(source, file))];
}

/** @param {string} folder */
function stageAuthoringEngine(folder) {
  return buildInkwrightRuntime(join(folder, "packages/authoring/inkwright"));
}

/** @param {string} folder */
function stageNativeSdk(folder) {
  return buildNativeSdk(join(folder, "packages/native-sdk/native-sdk"));
}

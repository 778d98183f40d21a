// Builds the harness for this machine: `node platform/harness-program/build.mjs`.
import { createHash } from "node:crypto";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { HARNESS_BUNDLE_EXTENSION } from "@kyr/agent-protocol/harness-launch.ts";
import { bundledCharacterMaps } from "@kyr/pdf-text/build.mjs";
import { build } from "rolldown";

const FOLDER = dirname(fileURLToPath(import.meta.url));
const ROOT = join(FOLDER, "../..");
const NAME = `veltrane-harness-${process.platform}-${process.arch}`;

const READER = join(FOLDER, "src/documents/pdf-reader.ts");
const EDITOR = join(FOLDER, "src/documents/pdf-editor.ts");

/** The module that locates assets which are not imported; a bundle has them beside it. */
const ASSETS_MODULE = /documents\/pdf-assets\.ts$/;

/**
 * Builds the program. Beside it lies a folder with the parts that it loads when they are needed.
 * @param {string} [outputFolder]
 * @returns {Promise<{ program: string, inputs: string[] }>} the program, and the files it was made of
 */
export async function buildHarnessProgram(outputFolder = join(ROOT, "dist")) {
  const program = join(outputFolder, `${NAME}.${HARNESS_BUNDLE_EXTENSION}`);
  const parts = join(outputFolder, `${NAME}-parts`);
  rmSync(parts, { recursive: true, force: true });
  const inputs = await bundle(outputFolder, parts);
  addDebugId(program);
  return { program, inputs };
}

/**
 * @param {string} outputFolder
 * @param {string} parts
 */
async function bundle(outputFolder, parts) {
  /** @type {string[]} */
  const inputs = [fileURLToPath(import.meta.url)];
  await build({
    input: { [NAME]: join(FOLDER, "src/main.ts"), "pdf-reader": READER, "pdf-editor": EDITOR },
    platform: "node",
    output: {
      dir: outputFolder,
      entryFileNames: ({ name }) =>
        name === NAME ? `${name}.${HARNESS_BUNDLE_EXTENSION}` : `${NAME}-parts/${name}.mjs`,
      chunkFileNames: `${NAME}-parts/[name]-[hash].mjs`,
      minify: true,
    },
    plugins: [
      bundledCharacterMaps(parts),
      {
        name: "harness-program",
        load: {
          filter: { id: ASSETS_MODULE },
          handler: () => `
            export const READER_MODULE = new URL("./pdf-reader.mjs", import.meta.url);
            export const EDITOR_MODULE = new URL("./pdf-editor.mjs", import.meta.url);`,
        },
        buildEnd() {
          inputs.push(...this.getModuleIds());
        },
      },
    ],
  });
  return inputs;
}

/** Crash reports name the build by this id. @param {string} program */
function addDebugId(program) {
  const code = readFileSync(program, "utf8");
  const id = createHash("sha256").update(code).digest("hex").slice(0, 32);
  writeFileSync(program, `${code.trimEnd()}\n//# debugId=${id}\n`);
}

if (import.meta.main) console.log((await buildHarnessProgram()).program);

// Builds the harness for this machine: `node platform/harness-program/build.mjs`.
import { createHash } from "node:crypto";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { HARNESS_BUNDLE_EXTENSION } from "@kyr/agent-protocol/harness-launch.ts";
import { bundledCharacterMaps } from "@kyr/pdf-text/build.mjs";
import { build } from "rolldown";

const FOLDER = dirname(fileURLToPath(import.meta.url));
const ROOT = join(FOLDER, "../..");
const NAME = `veltrane-harness-${process.platform}-${process.arch}`;

/** The modules that threads run, by the name under which `thread-modules.ts` exports their address. */
const THREAD_MODULES = {
  READER_MODULE: "documents/document-reader",
  PDF_EDITOR_MODULE: "documents/pdf-editor",
  WORD_MODULE: "tools/word-thread",
};

const ADDRESSES_MODULE = /documents\/thread-modules\.ts$/;

/**
 * Builds the program. Beside it lies a folder with the parts that it loads when they are needed.
 * @param {string} [outputFolder]
 * @param {string} [main] the program's first module
 * @returns {Promise<{ program: string, inputs: string[] }>} the program, and the files it was made of
 */
export async function buildHarnessProgram(
  outputFolder = join(ROOT, "dist"),
  main = join(FOLDER, "src/main.ts"),
) {
  const program = join(outputFolder, `${NAME}.${HARNESS_BUNDLE_EXTENSION}`);
  const parts = join(outputFolder, `${NAME}-parts`);
  rmSync(parts, { recursive: true, force: true });
  const inputs = await bundle(main, outputFolder, parts);
  addDebugId(program);
  return { program, inputs };
}

/**
 * @param {string} main
 * @param {string} outputFolder
 * @param {string} parts
 */
async function bundle(main, outputFolder, parts) {
  /** @type {string[]} */
  const inputs = [fileURLToPath(import.meta.url)];
  const threads = Object.entries(THREAD_MODULES).map(([address, path]) => ({
    address,
    name: basename(path),
    source: join(FOLDER, `src/${path}.ts`),
  }));
  await build({
    input: {
      [NAME]: main,
      ...Object.fromEntries(threads.map(({ name, source }) => [name, source])),
    },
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
          filter: { id: ADDRESSES_MODULE },
          handler: () =>
            threads
              .map(
                ({ address, name }) =>
                  `export const ${address} = new URL("./${name}.mjs", import.meta.url);`,
              )
              .join("\n"),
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

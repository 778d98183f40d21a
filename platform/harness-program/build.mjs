// Builds the agent program for this machine: `node platform/harness-program/build.mjs`.
import { createHash } from "node:crypto";
import { cpSync, existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { HARNESS_BUNDLE_EXTENSION } from "@kyr/agent-protocol/harness-launch.ts";
import { build } from "rolldown";

const FOLDER = dirname(fileURLToPath(import.meta.url));
const ROOT = join(FOLDER, "../..");
const NAME = `veltrane-harness-${process.platform}-${process.arch}`;

const READER = join(FOLDER, "src/documents/pdf-reader.ts");

/** The module that says where what isn't imported lies; in the bundle that lies beside it. */
const ASSETS_MODULE = /documents\/pdf-assets\.ts$/;

/**
 * Builds the program unless nothing that it is made of has changed. Beside the program lies a folder
 * with the parts that it loads when they are needed.
 * @param {string} [outputFolder]
 * @returns {Promise<{ program: string, inputs: string[] }>} the program, and the files it was made of
 */
export async function buildHarnessProgram(outputFolder = join(ROOT, "dist")) {
  const program = join(outputFolder, `${NAME}.${HARNESS_BUNDLE_EXTENSION}`);
  const parts = join(outputFolder, `${NAME}-parts`);
  const record = join(parts, "inputs.json");
  const known = existsSync(record) ? JSON.parse(readFileSync(record, "utf8")) : undefined;
  if (known && isNewerThanAll(program, known)) return { program, inputs: known };

  rmSync(parts, { recursive: true, force: true });
  const inputs = await bundle(outputFolder);
  cpSync(join(packageFolder("pdfjs-dist"), "cmaps"), join(parts, "cmaps"), { recursive: true });
  addDebugId(program);
  writeFileSync(record, JSON.stringify(inputs));
  return { program, inputs };
}

/** @param {string} outputFolder */
async function bundle(outputFolder) {
  /** @type {string[]} */
  const inputs = [join(ROOT, "package-lock.json"), fileURLToPath(import.meta.url)];
  await build({
    input: { [NAME]: join(FOLDER, "src/main.ts"), "pdf-reader": READER },
    platform: "node",
    output: {
      dir: outputFolder,
      entryFileNames: ({ name }) =>
        name === NAME ? `${name}.${HARNESS_BUNDLE_EXTENSION}` : `${NAME}-parts/${name}.mjs`,
      chunkFileNames: `${NAME}-parts/[name]-[hash].mjs`,
      minify: true,
    },
    plugins: [
      {
        name: "harness-program",
        load: {
          filter: { id: ASSETS_MODULE },
          handler: () => `
            import { fileURLToPath } from "node:url";
            export const CHARACTER_MAPS = fileURLToPath(new URL("./cmaps/", import.meta.url));
            export const READER_MODULE = new URL("./pdf-reader.mjs", import.meta.url);`,
        },
        buildEnd() {
          // Packages only change with the lock file.
          for (const id of this.getModuleIds()) {
            if (existsSync(id) && !id.includes("node_modules")) inputs.push(id);
          }
        },
      },
    ],
  });
  return inputs;
}

/** @param {string} file @param {string[]} others */
function isNewerThanAll(file, others) {
  const made = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  return others.every((other) => existsSync(other) && statSync(other).mtimeMs < made);
}

/** Crash reports name the build by this id. @param {string} program */
function addDebugId(program) {
  const code = readFileSync(program, "utf8");
  const id = createHash("sha256").update(code).digest("hex").slice(0, 32);
  writeFileSync(program, `${code.trimEnd()}\n//# debugId=${id}\n`);
}

/** @param {string} name */
function packageFolder(name) {
  return dirname(createRequire(import.meta.url).resolve(`${name}/package.json`));
}

if (process.argv[1] && basename(process.argv[1]) === "build.mjs" && import.meta.main) {
  console.log((await buildHarnessProgram()).program);
}

// Makes the changes of `patches/pdfjs-dist.patch` to the installed pdf.js, and fails when they don't fit. Runs
// after each installation, and before each build for those where npm runs no scripts. Needs nothing but some
// Node.
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { ROOT } from "./files.mjs";

const INSTALLED = join(ROOT, "node_modules", "pdfjs-dist");

/**
 * The patch that the package has, and the files as they were published. Both lie in the package, so that they
 * go with it when npm replaces it.
 */
const APPLIED_PATCH = join(INSTALLED, "applied.patch");
const PUBLISHED = join(INSTALLED, "published");

const patch = readFileSync(join(ROOT, "patches", "pdfjs-dist.patch"), "utf8");
const applied = existsSync(APPLIED_PATCH) ? readFileSync(APPLIED_PATCH, "utf8") : "";
// Otherwise the files are left alone, as somebody may be trying a change in them.
if (applied !== patch) {
  const hunks = hunksByFile(patch);
  for (const name of new Set([...hunksByFile(applied).keys(), ...hunks.keys()])) {
    patchFile(name, hunks.get(name) ?? []);
  }
  replaceFile(APPLIED_PATCH, (path) => writeFileSync(path, patch));
}

/**
 * One place that a patch changes: its first line, counted from 0, and its lines before and after.
 * @typedef {{ start: number, before: string[], after: string[] }} Hunk
 */

/**
 * @param {string} patch
 * @returns {Map<string, Hunk[]>}
 */
function hunksByFile(patch) {
  const [, ...files] = patch.split(/^--- a\//m);
  return new Map(
    files.map((file) => {
      const [names = "", ...hunks] = file.split(/^@@ -/m);
      return [names.slice(0, names.indexOf("\n")), hunks.map(readHunk)];
    }),
  );
}

/**
 * @param {string} text
 * @returns {Hunk}
 */
function readHunk(text) {
  const lines = text.split("\n").slice(1);
  /** @param {RegExp} signs */
  const marked = (signs) => lines.filter((line) => signs.test(line)).map((line) => line.slice(1));
  return { start: Number.parseInt(text, 10) - 1, before: marked(/^[ -]/), after: marked(/^[ +]/) };
}

/**
 * @param {string} name
 * @param {Hunk[]} hunks
 */
function patchFile(name, hunks) {
  const file = join(INSTALLED, name);
  const published = join(PUBLISHED, name);
  const isKept = existsSync(published);
  const lines = readFileSync(isKept ? published : file, "utf8").split("\n");
  for (const { start, before, after } of [...hunks].reverse()) {
    const replaced = lines.splice(start, before.length, ...after);
    if (replaced.join("\n") === before.join("\n")) continue;
    throw new Error(
      `patches/pdfjs-dist.patch does not fit ${file}, line ${start + 1}. Unless pdf.js has a new version, delete its folder there and install the packages again.`,
    );
  }
  if (!isKept) {
    mkdirSync(dirname(published), { recursive: true });
    replaceFile(published, (path) => copyFileSync(file, path));
  }
  replaceFile(file, (path) => writeFileSync(path, lines.join("\n")));
}

/**
 * Writes a file in one step, so that an interruption leaves it as it was.
 * @param {string} file
 * @param {(path: string) => void} write
 */
function replaceFile(file, write) {
  const next = `${file}.${process.pid}`;
  write(next);
  renameSync(next, file);
}

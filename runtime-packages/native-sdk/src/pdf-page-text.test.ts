/*
 * Runs `nativePdfPageTexts` against a small library that is written to a temporary runtime folder,
 * where the loader looks for a staged copy. The "PDF" is plain text: its first line is the page
 * count and the rest is what the library exports. Each test starts with fresh modules and an empty
 * scratch folder, so it can check both when the library is loaded and that no files stay behind.
 */
import { existsSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { beforeEach, expect, test, vi } from "vitest";

const MAC = { platform: "darwin", arch: "arm64", nodeVersion: "26.15.1" };

/** A library that takes a "PDF" for its text export, behind a first line with the page count. */
const LIBRARY = `
const { appendFileSync, readFileSync, writeFileSync } = require("node:fs");
exports.Document = {
  open(path) {
    const [pageCount, ...lines] = readFileSync(path, "utf8").split("\\n");
    if (pageCount === "broken") throw new Error("no PDF");
    const settings = { textSettings: { emitPageBoundaryMarkers: false } };
    return {
      settings,
      pageCount: Number(pageCount),
      exportAsText(output) {
        if (!settings.textSettings.emitPageBoundaryMarkers) throw new Error("no markers");
        writeFileSync(output, lines.join("\\n"));
      },
      close: () => appendFileSync(__dirname + "/closed", "x"),
    };
  },
};`;

/**
 * The library writes its `closed` file beside its own entry, so `isClosed` speaks for this folder
 * only.
 */
function runtimeWithLibrary() {
  const runtimeDir = temporaryFolder();
  const entry = join(runtimeDir, "packages/native-sdk/native-sdk/dist/index.js");
  putFile(entry, LIBRARY);
  return { runtimeDir, isClosed: () => existsSync(join(dirname(entry), "closed")) };
}

let scratch = "";

beforeEach(() => {
  // The library stays loaded for as long as the module does.
  vi.resetModules();
  scratch = temporaryFolder();
  vi.stubEnv("VELTRANE_SCRATCH_DIR", scratch);
});

async function read(
  pdf: string,
  { host = MAC, runtimeDir = runtimeWithLibrary().runtimeDir } = {},
) {
  // Imported here and not at the top, so that it comes after the module reset. Two reads within
  // one test still share the module and its loaded library.
  const { nativePdfPageTexts } = await import("./pdf-page-text.ts");
  return nativePdfPageTexts(Buffer.from(pdf), { runtimeDir, host });
}

const start = (page: number | string) => `<!-- veltrane-page-start: ${page} -->`;
const INCOMPLETE = "Native text export did not return every page boundary.";
const DISORDERED = "Native text export returned unexpected page ordering.";

// Text before the first marker is dropped, "02" counts as page 2, and a marker may end in `\r\n`.
// A marker in the middle of a line is ordinary text.
test.each([
  [
    "3",
    `banner\n${start(1)}\none\n more\n${start("02")}\r\n${start(3)}\nthree`,
    ["one\n more\n", "", "three"],
  ],
  ["1", `${start(1)}\nsee ${start(2)}\n`, [`see ${start(2)}\n`]],
  ["0", "nothing", []],
])("takes the text of %s pages apart", async (pageCount, text, pages) => {
  expect(await read(`${pageCount}\n${text}`)).toEqual(pages);
  expect(readdirSync(scratch)).toEqual([]);
});

// In the first case the last marker has no line end after it, so it does not count and one of two
// pages is lacking.
test.each([
  ["2", `${start(1)}\none\n${start(2)}`, INCOMPLETE],
  ["2", `${start(1)}\none\n${start(3)}\nthree`, DISORDERED],
  ["1", `${start(0)}\nzero`, DISORDERED],
  ["broken", "", "no PDF"],
])("leaves nothing behind when it fails: %s pages, %j", async (pageCount, text, message) => {
  const { runtimeDir, isClosed } = runtimeWithLibrary();
  await expect(read(`${pageCount}\n${text}`, { runtimeDir })).rejects.toThrow(message);
  // When opening fails there is no document to close.
  expect(isClosed()).toBe(pageCount !== "broken");
  expect(readdirSync(scratch)).toEqual([]);
});

test.each([
  [{ ...MAC, platform: "linux" }, "This native PDF SDK build supports macOS Apple Silicon only."],
  [{ ...MAC, arch: "x64" }, "This native PDF SDK build supports macOS Apple Silicon only."],
  [{ ...MAC, nodeVersion: "22.9.0" }, "The native PDF SDK requires Node.js 24 or newer."],
])("refuses the installed package on %j", async (host, message) => {
  // The folder is empty, so no staged copy lifts the limits on the system.
  await expect(read("0\n", { host, runtimeDir: temporaryFolder() })).rejects.toThrow(message);
  expect(readdirSync(scratch)).toEqual([]);
});

test("loads a staged copy on every system", async () => {
  expect(await read("0\n", { host: { ...MAC, platform: "linux", arch: "x64" } })).toEqual([]);
});

test("loads the library once, and says when there is none", async () => {
  const empty = temporaryFolder();
  // A failed load is not kept, so the next read can still load the library. The last read then
  // succeeds with the empty folder, because the loaded library is used again.
  await expect(read("0\n", { runtimeDir: empty })).rejects.toThrow("@veltrane/veltrane-sdk");
  await read("0\n");
  expect(await read("0\n", { runtimeDir: empty })).toEqual([]);
});

/*
 * Runs the reader against real child processes to check what it returns, how it reports failures
 * and what it leaves on disk. Most tests write a small script that plays the worker, so each can
 * print, hang or crash as needed; one runs the real worker on Word documents. The fake scripts
 * answer through the same marker on standard output that the reader searches for.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { sdkHome } from "@kyr/authoring/testing/engines.ts";
import {
  docxOf,
  note,
  noteReference,
  paragraph,
  table,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, expect, test, vi } from "vitest";
import { createCurrentCitationTextReader } from "./current-citation-text.ts";

// Stubbed variables change the environment that workers inherit from, so they must not reach the
// next test.
afterEach(() => void vi.unstubAllEnvs());

const WORKER = join(import.meta.dirname, "current-citation-text-worker.ts");
/**
 * The backslash is doubled so that the generated script holds an escape, which becomes the line
 * break only when that script runs.
 */
const MARKER = "\\nKYR_CURRENT_CITATION_TEXT:";
const BYTES = Buffer.from("\ufeffNotes");

function readerOf(workerPath: string, options = {}) {
  const scratchFolder = temporaryFolder();
  return createCurrentCitationTextReader({
    runtimeDir: null,
    workerPath,
    execPath: process.execPath,
    scratchFolder,
    ...options,
  });
}

/** Reads a PDF with a worker that runs this script once it has its request. */
function readWith(script: string, options = {}) {
  const path = join(temporaryFolder(), "worker.mjs");
  // Standard input is drained first, because a worker that ends early could break the pipe and
  // fail the run for that reason instead.
  writeFileSync(path, `await Array.fromAsync(process.stdin);\n${script}`);
  return readerOf(path, options)(BYTES, "a.pdf");
}

test("text files are decoded without a worker, and other files have no text", async () => {
  // No script exists at this path, so a text file sent to a worker would fail. The expected
  // "Notes" also shows that decoding drops the byte order mark.
  const read = readerOf("/no/worker");
  expect(await Promise.all(["a.md", "a.txt", "a.bin"].map((name) => read(BYTES, name)))).toEqual([
    ["Notes"],
    ["Notes"],
    undefined,
  ]);
});

test("the worker reads a Word document with the staged engine, or says why it can't", async () => {
  const runtimeDir = temporaryFolder();
  sdkHome(join(runtimeDir, "packages/authoring/inkwright"));
  const read = readerOf(WORKER, { runtimeDir });
  const twoLines = paragraph("b") + paragraph("c");
  // The empty paragraph yields no line, and the cell's two paragraphs are joined by a space,
  // giving "b c".
  const lease = docxOf([paragraph("Rent"), paragraph(), table([["a", twoLines]])]);
  expect(await read(lease, "in/lease.docx")).toEqual(["Rent\na\nb c"]);
  const noted = docxOf(paragraph(["Pets", noteReference(2), " are welcome."]), {
    footnotes: note(2, "Small ones."),
  });
  expect(await read(noted, "pets.docx")).toEqual(["Pets[^1] are welcome.\nSmall ones."]);
  await expect(read(BYTES, "a.docx")).rejects.toThrow(
    /^current citation text worker exited 1: "a.docx" can't be opened: [^\n]+$/,
  );
});

test("the last marker counts, and a worker gets no secrets", async () => {
  vi.stubEnv("ZADUVODO_API_KEY", "secret");
  // An empty variable is still passed on, since only undefined ones are left out.
  vi.stubEnv("LANG", "");
  const answer = 'JSON.stringify([process.env.ZADUVODO_API_KEY ?? "none", process.env.LANG])';
  expect(await readWith(`console.log('banner${MARKER}["old"]${MARKER}' + ${answer})`)).toEqual([
    "none",
    "",
  ]);
});

// The fourth argument of each failure is its reason: 40 << 20 is 41943040 bytes, above the limit
// of 33554432. Error output is kept in whole chunks until 8192 bytes are reached, so its length
// may exceed that.
test.each([
  ["console.log('banner')", /returned invalid output: Error: result marker is missing$/],
  [`console.log('${MARKER}[1]')`, /returned invalid output: ZodError/],
  ["process.stdout.write(Buffer.alloc(40 << 20))", /exceeded 33554432 output bytes$/],
  ["process.kill(process.pid, 'SIGKILL')", /exited null$/],
  ["process.stderr.write('x'.repeat(4e6)); process.exitCode = 3", /exited 3: x{8192,400000}$/],
])("a worker that runs %s fails", async (script, message) => {
  await expect(readWith(script)).rejects.toThrow(message);
});

test("a worker that does not end, or can't be started, fails", async () => {
  // The answer is printed, but the run counts as finished only when the process closes, so the
  // timer still ends it.
  const lingering = `console.log('${MARKER}[]'); setInterval(() => {}, 1000)`;
  await expect(readWith(lingering, { timeoutMs: 300 })).rejects.toThrow("worker exceeded 300ms");
  await expect(readWith("", { execPath: "/no/such/program" })).rejects.toThrow("ENOENT");
});

test("no copy of a document outlives its worker, however that or the app has ended", async () => {
  const scratchFolder = temporaryFolder();
  // The call returns after the process has exited, so its id can name a folder left by an ended
  // process.
  const { pid: endedProcess } = spawnSync(process.execPath, ["--version"]);
  mkdirSync(join(scratchFolder, `${endedProcess}-abc`, "pdf-text-1"), { recursive: true });
  const script = `
    const { writeFileSync } = await import("node:fs");
    writeFileSync(process.env.VELTRANE_SCRATCH_DIR + "/input.pdf", "secret");
    console.error("written");
    setInterval(() => {}, 1000);`;
  // Three seconds let the script start and write its copy before it is killed; the reader must
  // then remove the folder.
  await expect(readWith(script, { scratchFolder, timeoutMs: 3_000 })).rejects.toThrow("exceeded");
  expect(readdirSync(scratchFolder)).toEqual([]);
});

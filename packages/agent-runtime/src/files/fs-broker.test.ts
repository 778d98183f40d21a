/*
 * Runs the broker against a real temporary folder of files and links, and checks which path,
 * answer or error comes back. The function disk builds that folder anew for each call, outcome
 * brings a result or a failure into a form without temporary paths, and two tables compare it for
 * plain folders and for a folder of links. The other tests call the broker directly, to read
 * behind a link, to watch, and to meet a named pipe. The steps of the watching test build on each
 * other, so their order matters.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { serializeIpcError } from "@kyr/desktop-protocol/ipc-errors.ts";
import { isFilesModeWorkdir } from "@kyr/harness/added-files.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { WATCH_DEBOUNCE_MS } from "./change-burst.ts";
import { FsBroker } from "./fs-broker.ts";

const TYPED = "Übersicht.md";
/**
 * In NFD the Ü is two code points, a U and a combining diaeresis, so the name looks the same but
 * can differ as a string from what a person types. The disk holds this spelling, and the tables
 * expect it back for the typed one.
 */
const FROM_MAC = TYPED.normalize("NFD");

/**
 * A disk with a workspace (also reached by a link), a job's folder of links with its scratch
 * folder, and unrelated files.
 */
function disk() {
  const top = temporaryFolder();
  const at = (path: string) => join(top, path);
  for (const folder of ["work/sub", "outside/deep", "added/job", "scratch/job"]) {
    mkdirSync(at(folder), { recursive: true });
  }
  // Each file holds its own path, so the bytes that are read tell which file a link led to.
  for (const file of ["work/report.pdf", "work/sub/notes.md", "outside/secret.txt"]) {
    writeFileSync(at(file), file);
  }
  writeFileSync(at(`work/${FROM_MAC}`), "");
  const links = {
    "work-link": "work",
    "work/out": "outside",
    "work/secret": "outside/secret.txt",
    "work/dangling": "outside/gone.txt",
    "work/loop": "work/loop",
    "work/inner": "work/sub",
    "added/job/report.pdf": "work/report.pdf",
    [`added/job/${FROM_MAC}`]: `work/${FROM_MAC}`,
    "added/job/gone.pdf": "outside/gone.pdf",
    "added/job/folder": "work/sub",
  };
  // A target needn't exist when its link is made, so "dangling" and "gone.pdf" lead nowhere and
  // "loop" leads to itself. The folders that hold the links must exist by now.
  for (const [link, target] of Object.entries(links)) symlinkSync(at(target), at(link));
  writeFileSync(at("added/job/stray.txt"), "");
  const broker = new FsBroker({
    isLinkedRoot: (root) => isFilesModeWorkdir(root, at("added")),
    // With a scratch folder for this one job, /scratch/job/new.md is resolved as in a plain
    // folder, while /scratch/other/new.md is still judged by the rules for links and refused.
    scratchFor: (root) => (root === at("added/job") ? at("scratch/job") : undefined),
  });
  return { at, broker };
}

/**
 * These methods all take a root and a subpath, which lets outcome call them by name.
 */
type Operation = "resolve" | "resolveForWrite" | "exists";

/**
 * What the page receives for a call: its result, or "code: message", with paths relative to the
 * disk.
 */
async function outcome(operation: Operation, root: string, subpath: string) {
  const { at, broker } = disk();
  // "/work/a" stands for an absolute path of the disk.
  const named = subpath.startsWith("/") ? at(subpath) : subpath;
  try {
    const answer = await broker[operation](at(root), named);
    return typeof answer === "string" ? relative(at(""), answer) : answer;
  } catch (error) {
    const { code, message } = serializeIpcError(error);
    // The top folder is removed without a slash, so paths in messages keep their leading one, as
    // in "/added/job/notes.md". Node's text after an error code names the call and the path, so
    // "ENOENT: no such file or directory, …" is cut to "ENOENT".
    return `${code}: ${message.replaceAll(at(""), "").replace(/(ENOENT|ELOOP|ENOTDIR): .*/, "$1")}`;
  }
}

/**
 * A colon follows when the path as written already lies outside, and "via symlink" when only its
 * resolved links lead out.
 */
const ESCAPES = "outside-workspace: path escapes agent root";

describe("in a folder", () => {
  // A path keeps its links in the result, hence work/inner/notes.md and not work/sub/notes.md. An
  // absolute path may start with the root as given or with its real path: /work/report.pdf passes
  // for the root work-link, but /work-link/report.pdf fails for the root work, because it is
  // compared before its links are resolved.
  test.each<[Operation, root: string, subpath: string, expected: unknown]>([
    ["resolve", "work", "sub/../report.pdf", "work/report.pdf"],
    ["resolve", "work", ".", "work"],
    ["resolve", "work", "inner/notes.md", "work/inner/notes.md"],
    ["resolve", "work-link", "/work/report.pdf", "work/report.pdf"],
    ["resolve", "work-link", "report.pdf", "work-link/report.pdf"],
    ["resolve", "work", TYPED, `work/${FROM_MAC}`],
    ["resolve", "work", "missing.pdf", "not-found: ENOENT"],
    ["resolve", "work", "REPORT.PDF", "not-found: ENOENT"],
    ["resolve", "work", "dangling", "not-found: ENOENT"],
    ["resolve", "work", "loop", "unknown: ELOOP"],
    ["resolve", "work", "../outside/secret.txt", `${ESCAPES}: ../outside/secret.txt`],
    ["resolve", "work", "/work-link/report.pdf", `${ESCAPES}: /work-link/report.pdf`],
    ["resolve", "work", "secret", `${ESCAPES} via symlink: secret`],
    ["resolve", "work", "out/secret.txt", `${ESCAPES} via symlink: out/secret.txt`],
    ["resolve", "missing", "report.pdf", "not-found: ENOENT"],

    ["resolveForWrite", "work", "a/b/new.md", "work/a/b/new.md"],
    ["resolveForWrite", "work", "report.pdf", "work/report.pdf"],
    ["resolveForWrite", "work", TYPED, `work/${FROM_MAC}`],
    ["resolveForWrite", "work", "../work2/new.md", `${ESCAPES}: ../work2/new.md`],
    ["resolveForWrite", "work", "out/deep/er/new.md", `${ESCAPES} via symlink: out/deep/er/new.md`],
    [
      "resolveForWrite",
      "work",
      "dangling",
      `${ESCAPES} via symlink: dangling (dangling — its target cannot be resolved)`,
    ],
    ["resolveForWrite", "work", "report.pdf/new.md", "wrong-kind: ENOTDIR"],

    ["exists", "work", "report.pdf", { exists: true, kind: "file" }],
    ["exists", "work", "inner", { exists: true, kind: "dir" }],
    ["exists", "work", "missing/too", { exists: false }],
    ["exists", "work", "secret", `${ESCAPES} via symlink: secret`],
  ])("%s %s %s", async (operation, root, subpath, expected) => {
    expect(await outcome(operation, root, subpath)).toEqual(expected);
  });
});

const NO_DOCUMENT =
  "outside-workspace: a files-mode working directory holds only its documents, not";
const STRAY =
  "unknown: /added/job/stray.txt was not added as a document; a files-mode working directory holds nothing else";

describe("in a folder of links", () => {
  // Here the result is where the document lies, not its link. A document that is gone can't be
  // resolved for reading, yet its target is still returned for writing, so that it can be made
  // again.
  test.each<[Operation, subpath: string, expected: unknown]>([
    ["resolve", "report.pdf", "work/report.pdf"],
    ["resolve", "/added/job/report.pdf", "work/report.pdf"],
    ["resolve", "/work/report.pdf", "work/report.pdf"],
    ["resolve", "/work-link/report.pdf", "work/report.pdf"],
    ["resolve", TYPED, `work/${FROM_MAC}`],
    ["resolve", "notes.md", "not-found: no such document: /added/job/notes.md"],
    ["resolve", "sub/report.pdf", `${NO_DOCUMENT} "sub/report.pdf"`],
    ["resolve", ".", `${NO_DOCUMENT} "."`],
    ["resolve", "/outside/secret.txt", `${NO_DOCUMENT} "/outside/secret.txt"`],
    ["resolve", "stray.txt", STRAY],
    ["resolve", "gone.pdf", "unknown: the document gone.pdf links to is gone: /outside/gone.pdf"],
    [
      "resolve",
      "/outside/gone.pdf",
      "unknown: the document gone.pdf links to is gone: /outside/gone.pdf",
    ],
    ["resolve", "folder", "unknown: /added/job/folder links to /work/sub, which is not a file"],

    ["resolveForWrite", "report.pdf", "work/report.pdf"],
    ["resolveForWrite", "gone.pdf", "outside/gone.pdf"],
    [
      "resolveForWrite",
      "new.md",
      "unknown: /added/job/new.md cannot be created: a files-mode working directory is read-only, and a new file goes in scratch",
    ],
    ["resolveForWrite", "/scratch/job/new.md", "scratch/job/new.md"],
    ["resolveForWrite", "/scratch/other/new.md", `${NO_DOCUMENT} "/scratch/other/new.md"`],

    ["exists", "report.pdf", { exists: true, kind: "file" }],
    ["exists", "notes.md", { exists: false }],
    ["exists", "/scratch/job", { exists: true, kind: "dir" }],
  ])("%s %s", async (operation, subpath, expected) => {
    expect(await outcome(operation, "added/job", subpath)).toEqual(expected);
  });
});

test("reads the document behind a link, and sees at once when it is gone", async () => {
  const { at, broker } = disk();
  const read = () => broker.readFileBytes(at("added/job"), "report.pdf");
  expect(Buffer.from(await read()).toString()).toBe("work/report.pdf");
  // Only the target goes. The link stays in the folder, so the second read has to notice the loss
  // by following it.
  rmSync(at("work/report.pdf"));
  await expect(read()).rejects.toThrow("the document report.pdf links to is gone");
  expect(readdirSync(at("added/job"))).toContain("report.pdf");
});

test("a job on picked documents hears of changes where they lie, also of one added later", async () => {
  const { at, broker } = disk();
  rmSync(at("added/job/stray.txt"));
  const heard = vi.fn();
  const stop = await broker.watch(at("added/job"), heard);
  onTestFinished(stop);
  const changed = { type: "changed", root: at("added/job") };
  // Twice the debounce, 300 ms, lets the tail of one burst be reported before the next step
  // begins.
  const pause = () => new Promise((resolve) => setTimeout(resolve, 2 * WATCH_DEBOUNCE_MS));
  async function hears(change: () => void) {
    // Without this, a report of an earlier step would satisfy the wait below.
    heard.mockClear();
    change();
    // The first watch starts a helper process.
    await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(changed), { timeout: 5_000 });
    await pause();
  }
  // What has changed before a watch begins is reported when it does.
  await hears(() => {});
  await hears(() => writeFileSync(at("work/report.pdf"), "new"));
  // The rename puts another file in the document's place. It is still heard because the document's
  // folder is watched for the name, not the file itself.
  await hears(() => {
    writeFileSync(at("work/report.tmp"), "newer");
    renameSync(at("work/report.tmp"), at("work/report.pdf"));
  });
  // The new link is an event in the job's folder, which makes the broker renew its document
  // watches. The next step relies on that.
  await hears(() => symlinkSync(at("outside/secret.txt"), at("added/job/secret.txt")));
  await hears(() => writeFileSync(at("outside/secret.txt"), "new"));
  heard.mockClear();
  // This file lies beside secret.txt, in a folder that is now watched, but no link leads to it, so
  // its name is filtered out.
  writeFileSync(at("outside/other.txt"), "");
  await pause();
  expect(heard).not.toHaveBeenCalled();
  // The folder goes when its job is deleted, perhaps by another app.
  await hears(() => rmSync(at("added/job"), { recursive: true }));
});

test("a named pipe is refused, also while nobody writes to it", async () => {
  const { at, broker } = disk();
  // Opening a pipe to read normally waits for a writer, so a plain read would hang here instead of
  // failing.
  execFileSync("mkfifo", [at("work/notes.md")]);
  await expect(broker.readFileBytes(at("work"), "notes.md")).rejects.toThrow(
    "notes.md is no regular file, so it can't be read.",
  );
});

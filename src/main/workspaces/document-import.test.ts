/*
 * Runs the document import on real files, links and modes in a temporary folder. Each test starts
 * with a new disk and context, puts its sources there with file(), and makes a workspace whose
 * root it hands to the later imports and the removal. The results are read back from the disk as
 * well as from the returned names, since the links and the folder's mode are what the next import
 * starts from.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
} from "node:fs";
import promises from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { filesModeWorkdirMatcher } from "@kyr/harness/added-files.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  checkDocuments,
  createFilesModeWorkspace,
  type DocumentImportContext,
  importDroppedDocuments,
  removeFilesModeWorkspace,
} from "./document-import.ts";

let disk: string;
let context: DocumentImportContext;

beforeEach(() => {
  disk = temporaryFolder();
  // Only the path is built here, and the folder is left unmade, so a refused import can be
  // recognized by its absence.
  const addedFilesParent = join(disk, "harness", "state", "added-files");
  context = {
    addedFilesParent,
    isLinkedRoot: filesModeWorkdirMatcher(addedFilesParent),
    harnessHome: join(disk, "harness"),
    deniedReads: () => [join(disk, ".ssh")],
  };
});

/** Writes a file, and returns its path. */
function file(path: string): string {
  const full = join(disk, path);
  putFile(full, path);
  return full;
}

/**
 * The mask drops the file type bits that stat puts into the mode, leaving the permissions alone.
 */
const modeOf = (path: string) => statSync(path).mode & 0o777;

test("a workspace links each document once, grows, and goes without them", async () => {
  const lease = file("contracts/lease.pdf");
  const hidden = file("contracts/.profile.pdf");
  const alias = join(disk, "alias.pdf");
  symlinkSync(lease, alias);
  // The alias and the lease have the same real path, so three sources give two names. The leading
  // dot of the third is stripped.
  const { workspaceRoot, fileNames } = await createFilesModeWorkspace(context, [
    alias,
    lease,
    hidden,
  ]);
  expect(fileNames).toEqual(["lease.pdf", "profile.pdf"]);
  expect(readdirSync(workspaceRoot).sort()).toEqual(fileNames);
  expect(readlinkSync(join(workspaceRoot, "lease.pdf"))).toBe(lease);
  expect(modeOf(workspaceRoot)).toBe(0o555);

  // The superuser can save files of their own there.
  chmodSync(workspaceRoot, 0o755);
  // This is a plain file, so reading it as a link fails with EINVAL and it only reserves its name.
  putFile(join(workspaceRoot, "summary.md"), "");
  const notes = file("notes.md");
  // All three start at once, but the queue of this folder runs them in turn. So b/x.md gets the
  // plain name first, and c/x.md has to add its folder.
  const imports = [[notes, lease], [file("b/x.md")], [file("c/x.md")]].map((paths) =>
    importDroppedDocuments(context, paths, workspaceRoot),
  );
  const names = (await Promise.all(imports)).map((added) => added.fileNames);
  expect(names).toEqual([["notes.md", "lease.pdf"], ["x.md"], ["x (c).md"]]);
  expect(readdirSync(workspaceRoot)).toHaveLength(6);
  expect(modeOf(workspaceRoot)).toBe(0o555);

  await removeFilesModeWorkspace(workspaceRoot);
  // The second removal finds no folder to make writable and returns quietly.
  await removeFilesModeWorkspace(workspaceRoot);
  expect([workspaceRoot, lease, notes].map(existsSync)).toEqual([false, true, true]);
});

test("a name that is taken grows by the document's folders", async () => {
  // Names are compared without regard to case. The third file finds both lease.pdf and "lease
  // (2024).pdf" taken, so it needs two folders, while "Lease" without an extension is still free.
  const paths = ["a/lease.pdf", "b/2024/LEASE.pdf", "c/2024/lease.pdf", "d/Lease"].map(file);
  const { workspaceRoot, fileNames } = await createFilesModeWorkspace(context, paths);
  expect(fileNames).toEqual(["lease.pdf", "LEASE (2024).pdf", "lease (c - 2024).pdf", "Lease"]);

  // The link now leads nowhere but still holds its name, so g/lease becomes "lease (g)".
  rmSync(paths[3]!);
  const composed = file("e/\u00e9.md");
  const decomposed = file("f/e\u0301.md");
  const added = await importDroppedDocuments(
    context,
    [file("g/lease"), composed, decomposed],
    workspaceRoot,
  );
  expect(added.fileNames).toEqual(["lease (g)", "\u00e9.md", "e\u0301 (f).md"]);
});

test("a task takes more documents, and can go, while one of them is on a drive that doesn't answer", async () => {
  const { workspaceRoot } = await createFilesModeWorkspace(context, [file("server/lease.pdf")]);
  const { realpath } = promises;
  // A promise that never settles stands for the silent drive: the import would hang here if it
  // resolved the documents already linked.
  const asking = vi.spyOn(promises, "realpath").mockImplementation((path) => {
    const isOnServer = String(path).endsWith("lease.pdf");
    return isOnServer ? new Promise<never>(() => {}) : realpath(path);
  });
  // Named imports of a built-in module see the replaced function only after this call, and the
  // original only after another one.
  syncBuiltinESMExports();
  onTestFinished(() => {
    asking.mockRestore();
    syncBuiltinESMExports();
  });
  const { fileNames } = await importDroppedDocuments(context, [file("a.md")], workspaceRoot);
  expect(fileNames).toEqual(["a.md"]);
  await removeFilesModeWorkspace(workspaceRoot);
  expect(existsSync(workspaceRoot)).toBe(false);
});

test("a document whose every name is taken fails the import and leaves the folder closed", async () => {
  // Stripping the leading dots from this name leaves nothing, so linking fails after a.md has
  // already got its link.
  const dots = file("x/...");
  await expect(createFilesModeWorkspace(context, [file("a.md"), dots])).rejects.toThrow(
    "... has no name to add it under",
  );
  expect(readdirSync(context.addedFilesParent)).toEqual([]);

  const { workspaceRoot } = await createFilesModeWorkspace(context, [file("a.md")]);
  await expect(
    importDroppedDocuments(context, [file("b.md"), dots], workspaceRoot),
  ).rejects.toThrow();
  // The link made before the failure stays, because only a new workspace is removed when linking
  // fails.
  expect(readdirSync(workspaceRoot)).toEqual(["a.md", "b.md"]);
  expect(modeOf(workspaceRoot)).toBe(0o555);
});

test.each([
  [[], "nothing was dropped"],
  [["notes.md"], "dropped path is not absolute: notes.md"],
  [["<disk>/gone.md"], "ENOENT"],
  [["<disk>/folder"], "folder is a folder — choose it as the workspace instead of dropping it"],
  [["/dev/null"], "/dev/null is neither a file nor a folder"],
  [
    ["<disk>/good.md", "<disk>/harness/auth.json"],
    "auth.json is part of the app's own data and cannot be added as a document",
  ],
  [
    ["<disk>/link.md"],
    "link.md is in a location Tessary keeps from its tools and cannot be added as a document",
  ],
])("refuses %j", async (names, message) => {
  mkdirSync(join(disk, "folder"));
  file("good.md");
  file("harness/auth.json");
  // The link lies outside the denied folder, but its real path is inside, and that is what gets
  // checked. The message still names the link.
  symlinkSync(file(".ssh/id"), join(disk, "link.md"));
  // The table is built before any disk exists, so its paths carry a placeholder until now.
  const paths = names.map((name) => name.replace("<disk>", disk));
  await expect(createFilesModeWorkspace(context, paths)).rejects.toThrow(message);
  // Every source is checked before a folder is made, so even the case that begins with good.md
  // leaves nothing behind.
  expect(existsSync(context.addedFilesParent)).toBe(false);
});

test("only a task on picked documents takes more of them, and no folders", async () => {
  // The relative path would fail with a different message, which shows that the workspace is
  // tested before the sources.
  await expect(importDroppedDocuments(context, ["not checked"], disk)).rejects.toThrow(
    `This task works in the folder ${disk}, so a document cannot be added to it on its own. Put the document in that folder instead.`,
  );
  await expect(checkDocuments(context, [disk], { forExistingJob: true })).rejects.toThrow(
    "is a folder, and this task works on documents. Start a new task to work in a folder.",
  );
});

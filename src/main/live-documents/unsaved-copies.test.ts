/*
 * Plays one killed run through on real temporary folders: a first instance keeps copies of five
 * documents, its folder is renamed to that of an ended process, and a second instance recovers
 * what is left. Each document takes a different way through the code, and the results are checked
 * on disk as well as in the returned list.
 */
import { spawnSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { createUnsavedCopies } from "./unsaved-copies.ts";

test("copies that a killed run has kept are found beside their documents, once", async () => {
  const [copies, documents] = [temporaryFolder(), temporaryFolder()];
  const pathOf = (name: string) => join(documents, name);
  writeFileSync(pathOf("changed.md"), "theirs");
  // Occupies the first free name, so the copy of changed.md has to move on to number 2.
  writeFileSync(pathOf("changed (unsaved edits).md"), "from an earlier day");
  writeFileSync(pathOf("same.md"), "mine");
  mkdirSync(pathOf("gone"));

  const killed = createUnsavedCopies(copies);
  for (const name of ["changed.md", "same.md", "saved.md", "given-up.md", "gone/notes.md"]) {
    await killed.keep(pathOf(name), Buffer.from("first"));
    await killed.keep(pathOf(name), Buffer.from("mine"));
  }
  await killed.drop(pathOf("saved.md"));
  // Forgets the copies without deleting them, so dropAll below removes only given-up.md, which is
  // kept again first.
  killed.release();
  await killed.keep(pathOf("given-up.md"), Buffer.from("mine"));
  await killed.dropAll();
  // spawnSync returns after the child has exited, so this pid belongs to an ended process.
  const { pid: deadPid } = spawnSync(process.execPath, ["--version"]);
  renameSync(join(copies, String(process.pid)), join(copies, String(deadPid)));
  rmSync(pathOf("gone"), { recursive: true });

  // The parent process still runs, so recovery must leave its folder alone.
  const running = join(copies, String(process.ppid), "kept");
  mkdirSync(running, { recursive: true });

  const next = createUnsavedCopies(copies);
  const found = [
    { path: pathOf("changed.md"), copy: pathOf("changed (unsaved edits 2).md") },
    { path: pathOf("gone/notes.md"), copy: join(copies, "notes (unsaved edits).md") },
  ];
  const recovered = await next.recover();
  expect(recovered).toHaveLength(found.length);
  expect(recovered).toEqual(expect.arrayContaining(found));
  for (const { copy } of found) expect(readFileSync(copy, "utf8")).toBe("mine");
  // A new instance has no remembered list, so it would find any copy still left on disk.
  expect(await createUnsavedCopies(copies).recover()).toEqual([]);
  expect(readdirSync(copies)).not.toContain(String(deadPid));
  expect(existsSync(running)).toBe(true);
});

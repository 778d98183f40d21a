/*
 * Builds a store whose locks belong to two ended processes, to this living one and to nobody yet,
 * then calls `releaseAbandonedLocks` three times on it. What is left after the calls shows which
 * evidence frees a lock: the pid passed in, or an old heartbeat of a process that has ended.
 */
import { spawnSync } from "node:child_process";
import { globSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { LOCK_DIRNAME, OWNER_FILENAME } from "@kyr/docbundle/bundle-lock.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { releaseAbandonedLocks } from "./abandoned-locks.ts";

test("the locks of an ended process are released wherever they stand, and no others", async () => {
  const root = temporaryFolder();
  // `spawnSync` returns after the child's exit, so both pids belong to ended processes.
  const { pid: dead } = spawnSync(process.execPath, ["--version"]);
  const { pid: other } = spawnSync(process.execPath, ["--version"]);
  const lock = (folder: string, owner: string) =>
    putFile(join(root, "by-path", folder, LOCK_DIRNAME, OWNER_FILENAME), owner);
  for (const folder of ["a", ".initializers/b", "c/.derivation-locks/text"])
    lock(folder, `${dead}:token`);
  lock("d", `${process.pid}:token`);
  lock("e", `${other}:token`);
  // Somebody is just taking this one.
  lock("f", "");
  await releaseAbandonedLocks(root, dead);
  // The braces cover three depths, and `.*` adds the folders whose names begin with a dot.
  const left = () => globSync(`by-path/{,*/,*/*/}{*,.*}/${LOCK_DIRNAME}`, { cwd: root }).sort();
  await releaseAbandonedLocks(root);
  expect(left()).toEqual(["d", "e", "f"].map((folder) => `by-path/${folder}/${LOCK_DIRNAME}`));
  // Once the heartbeat is missing, nobody has to say that the holder has ended.
  for (const path of left()) utimesSync(join(root, path), 0, Date.now() / 1000 - 8);
  await releaseAbandonedLocks(root);
  expect(left()).toEqual(["d", "f"].map((folder) => `by-path/${folder}/${LOCK_DIRNAME}`));
  // A root without any store must not make the call fail.
  await releaseAbandonedLocks(temporaryFolder());
});

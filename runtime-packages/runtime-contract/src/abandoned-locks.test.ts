import { spawnSync } from "node:child_process";
import { globSync } from "node:fs";
import { join } from "node:path";
import { LOCK_DIRNAME, OWNER_FILENAME } from "@kyr/docbundle/bundle-lock.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { releaseAbandonedLocks } from "./abandoned-locks.ts";

test("the locks of ended processes are released wherever they stand, and no others", async () => {
  const root = temporaryFolder();
  const { pid: dead } = spawnSync(process.execPath, ["--version"]);
  const lock = (folder: string, owner: string) =>
    putFile(join(root, "by-path", folder, LOCK_DIRNAME, OWNER_FILENAME), owner);
  for (const folder of ["a", ".initializers/b", "c/.derivation-locks/text"])
    lock(folder, `${dead}:token`);
  lock("d", `${process.pid}:token`);
  lock("e", "no process");
  await releaseAbandonedLocks(root);
  const left = globSync(`by-path/{,*/,*/*/}{*,.*}/${LOCK_DIRNAME}`, { cwd: root });
  expect(left.sort()).toEqual([`by-path/d/${LOCK_DIRNAME}`, `by-path/e/${LOCK_DIRNAME}`]);
  await releaseAbandonedLocks(temporaryFolder());
});

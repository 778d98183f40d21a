import { mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { BREAKING_SUFFIX, LOCK_DIRNAME, OWNER_FILENAME, withBundleLock } from "./bundle-lock.ts";
import { BundleBusyError } from "./errors.ts";

/** Called before each folder is made, so that a test can act at that very moment. */
const beforeMkdir = vi.hoisted(() => vi.fn<(path: string) => void>());

vi.mock("node:fs/promises", async (original) => {
  const fs = await original<typeof import("node:fs/promises")>();
  const mkdir = (path: string) => {
    beforeMkdir(path);
    return fs.mkdir(path);
  };
  return { ...fs, mkdir };
});

test("leaves a stale lock alone that another waiter took over just before the claim", async () => {
  const folder = temporaryFolder();
  const lock = join(folder, LOCK_DIRNAME);
  const owner = join(lock, OWNER_FILENAME);
  mkdirSync(lock);
  writeFileSync(owner, "1:dead");
  utimesSync(lock, 0, 0);
  beforeMkdir.mockImplementation((path) => {
    if (!path.endsWith(BREAKING_SUFFIX)) return;
    writeFileSync(owner, "2:faster");
    utimesSync(lock, new Date(), new Date());
  });

  await expect(withBundleLock(folder, async () => {}, 100)).rejects.toThrow(BundleBusyError);
  expect(readFileSync(owner, "utf8")).toBe("2:faster");
});

/*
 * Follows one lock in a real folder from its heartbeat to its loss to another holder.
 */
import { readFileSync, renameSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { isOlderThan, takeFileLock } from "./file-lock.ts";

test("a lock with a heartbeat stays young, and its loss is reported once", async () => {
  const lockFile = join(temporaryFolder(), "lock");
  const onLost = vi.fn();
  const release = await takeFileLock(lockFile, {
    owner: () => "me",
    isAbandoned: (lock) => isOlderThan(lock, 60_000),
    heartbeat: { intervalMs: 5, onLost },
    waitMs: 0,
    pollMs: 5,
  });
  // The file now seems to date from 1970, so only a later heartbeat can make it young again.
  utimesSync(lockFile, 0, 0);
  await vi.waitFor(() => expect(statSync(lockFile).mtimeMs).toBeGreaterThan(Date.now() - 60_000));
  expect(onLost).not.toHaveBeenCalled();

  const taken = `${lockFile}.taken`;
  writeFileSync(taken, "somebody else");
  // Renaming swaps the whole file in one step, so no heartbeat finds the lock missing or half
  // written.
  renameSync(taken, lockFile);
  await vi.waitFor(() => expect(onLost).toHaveBeenCalledOnce());
  // Releasing compares the owner first, so the other holder's file must survive.
  await release?.();
  expect(readFileSync(lockFile, "utf8")).toBe("somebody else");
});

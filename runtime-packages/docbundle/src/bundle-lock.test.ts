/*
 * Tests `withBundleLock` on real temporary folders, with locks of other processes forged on disk.
 * Because the lock folder's modification time is the heartbeat, a test sets that time back instead
 * of waiting. The owner file then tells who holds the lock, and a listing of the guarded folder
 * shows whether a lock, claim or moved-aside folder was left behind. Where a takeover must not
 * happen, a timeout of 60 ms turns the waiting into a quick `busy` error.
 */
import { spawnSync } from "node:child_process";
import promises, { mkdir, readdir, readFile, stat, utimes, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { BREAKING_SUFFIX, LOCK_DIRNAME, OWNER_FILENAME, withBundleLock } from "./bundle-lock.ts";

const TOKEN = /^\d+:[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

/** A lock that another process took, `age` milliseconds after its last heartbeat. */
async function foreignLock(folder: string, age: number): Promise<string> {
  const lock = join(folder, LOCK_DIRNAME);
  await mkdir(lock);
  await writeFile(join(lock, OWNER_FILENAME), "1:somebody-else");
  // Comes last, because creating the owner file sets the folder's modification time to now.
  await setAge(lock, age);
  return lock;
}

async function setAge(path: string, age: number): Promise<void> {
  const then = new Date(Date.now() - age);
  await utimes(path, then, then);
}

const ownerIn = (folder: string) => readFile(join(folder, LOCK_DIRNAME, OWNER_FILENAME), "utf8");

test("holds the lock with a token of its own while the section runs, and leaves nothing", async () => {
  const folder = temporaryFolder();
  const owners = [];
  for (let turn = 0; turn < 2; turn++) {
    owners.push(await withBundleLock(folder, () => ownerIn(folder)));
  }
  expect(owners[0]).toMatch(TOKEN);
  expect(owners[1]).toMatch(TOKEN);
  expect(owners[1]).not.toBe(owners[0]);
  expect(await readdir(folder)).toEqual([]);
});

test("passes the section's failure on after releasing", async () => {
  const folder = temporaryFolder();
  const failing = withBundleLock(folder, async () => {
    throw new Error("no luck");
  });
  await expect(failing).rejects.toThrow("no luck");
  expect(await readdir(folder)).toEqual([]);
});

test("serialises call chains that ask for one folder at the same time", async () => {
  const folder = temporaryFolder();
  let inside = 0;
  let most = 0;
  await Promise.all(
    Array.from({ length: 8 }, () =>
      withBundleLock(folder, async () => {
        // Counts up before the pause, so a second section running during those 5 ms would raise
        // `most` to 2.
        most = Math.max(most, ++inside);
        await sleep(5);
        inside--;
      }),
    ),
  );
  expect(most).toBe(1);
});

test("refuses a folder that the call chain holds already, but not another one", async () => {
  const [outer, inner] = [temporaryFolder(), temporaryFolder()];
  await withBundleLock(outer, async () => {
    expect(await withBundleLock(inner, async () => "inside")).toBe("inside");
    // Only the spelling of the path differs: the lock compares resolved paths. The refusal comes
    // before anything on disk is touched, so the outer lock still stands afterwards.
    await expect(withBundleLock(`${outer}/./`, async () => {})).rejects.toMatchObject({
      code: "lock_reentry",
      message: expect.stringContaining(`${outer} is already held further up this call chain`),
    });
    expect(await ownerIn(outer)).toMatch(TOKEN);
  });
});

test("takes over a lock without a heartbeat for 30 seconds, and not one that still has it", async () => {
  const abandoned = temporaryFolder();
  const lock = await foreignLock(abandoned, 31_000);
  await withBundleLock(abandoned, async () => {
    expect(await ownerIn(abandoned)).toMatch(TOKEN);
    // Overwriting the owner file doesn't change the folder's time, so without the takeover's own
    // touch the lock would still look 31 seconds old.
    expect(Date.now() - (await stat(lock)).mtimeMs).toBeLessThan(5_000);
  });
  expect(await readdir(abandoned)).toEqual([]);

  const alive = temporaryFolder();
  // Past the 7.5 seconds after which the holder's process is checked, but short of 30. Process 1
  // counts as running, so the lock stays.
  await foreignLock(alive, 25_000);
  await expect(withBundleLock(alive, async () => {}, 60)).rejects.toMatchObject({
    code: "busy",
    message: `bundle lock: timed out after 60ms waiting for ${join(alive, LOCK_DIRNAME)} (held by another process)`,
  });
  expect(await ownerIn(alive)).toBe("1:somebody-else");
});

test("takes over the lock of a process that was killed as soon as its heartbeat is missing", async () => {
  const folder = temporaryFolder();
  const lock = await foreignLock(folder, 1_000);
  // `spawnSync` returns after the child has ended, so this id belongs to no running process.
  const { pid } = spawnSync(process.execPath, ["--version"]);
  await writeFile(join(lock, OWNER_FILENAME), `${pid}:killed`);
  await setAge(lock, 1_000);
  await expect(withBundleLock(folder, async () => {}, 60)).rejects.toMatchObject({ code: "busy" });
  // At 1 second the holder isn't even looked up; at 8, past the limit of 7.5, its dead process
  // decides.
  await setAge(lock, 8_000);
  await withBundleLock(folder, async () => {}, 60);
  expect(await readdir(folder)).toEqual([]);
});

test("an abandoned lock on a full disk isn't taken for a busy one", async () => {
  const folder = temporaryFolder();
  await foreignLock(folder, 31_000);
  // The lock folder exists, so making it reports `EEXIST`; the claim folder doesn't, so making it
  // reports `ENOSPC`. That error must get out instead of being retried until the timeout.
  const full = vi.spyOn(promises, "mkdir").mockImplementation(async (path) => {
    const isThere = await stat(path).catch(() => false);
    throw Object.assign(new Error(), { code: isThere ? "EEXIST" : "ENOSPC" });
  });
  // Carries the spy over to the named `mkdir` import that the lock uses. The clean-up does it
  // again, or later tests would keep the fake.
  syncBuiltinESMExports();
  onTestFinished(() => {
    full.mockRestore();
    syncBuiltinESMExports();
  });
  await expect(withBundleLock(folder, async () => {})).rejects.toMatchObject({ code: "ENOSPC" });
});

test("clears the claim of a waiter that died while it took a lock over", async () => {
  const folder = temporaryFolder();
  const lock = await foreignLock(folder, 31_000);
  await mkdir(lock + BREAKING_SUFFIX);
  await expect(withBundleLock(folder, async () => {}, 60)).rejects.toMatchObject({ code: "busy" });
  // A fresh claim keeps others off. An old one is removed in one round, and the lock is taken over
  // in a later one.
  await setAge(lock + BREAKING_SUFFIX, 31_000);
  await withBundleLock(folder, async () => {});
  expect(await readdir(folder)).toEqual([]);
});

test("leaves the lock of whoever took it over in the meantime", async () => {
  const folder = temporaryFolder();
  await withBundleLock(folder, () =>
    writeFile(join(folder, LOCK_DIRNAME, OWNER_FILENAME), "2:the-next-one"),
  );
  expect(await ownerIn(folder)).toBe("2:the-next-one");
  expect(await readdir(folder)).toEqual([LOCK_DIRNAME]);
});

test("fails at once for a folder that doesn't exist", async () => {
  const missing = join(temporaryFolder(), "missing");
  // If the missing parent folder were treated as a held lock, the retries would go on for this
  // long.
  const anHour = 3_600_000;
  await expect(withBundleLock(missing, async () => {}, anHour)).rejects.toMatchObject({
    code: "ENOENT",
  });
});

/*
 * Runs the file replacement against real temporary folders, checking content, permissions, group
 * and what is left in the folder after success and failure. Cases that depend on ordinary rights
 * or on a file size limit run in a process of their own, so that these conditions don't touch the
 * test runner.
 */
import { execFile } from "node:child_process";
import { readdirSync } from "node:fs";
import { chmod, chown, mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { runWithOrdinaryRights } from "@kyr/test-kit/ordinary-rights.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { atomicWrite, readForUpdate } from "./atomic-write.ts";

const permissions = async (path: string) => (await stat(path)).mode & 0o777;

// The second name has 83 characters of 3 bytes and a 4-byte ending, 253 bytes in all. It fits into
// 255 itself, but not with a UUID and ".tmp" added, so the temporary file must take the short
// name.
test.each(["report.pdf", `${"報".repeat(83)}.pdf`])(
  "writes bytes and text, and leaves nothing beside the file: %s",
  async (name) => {
    const folder = temporaryFolder();
    const path = join(folder, name);
    await atomicWrite(path, new Uint8Array([1, 2, 3]));
    expect([...(await readFile(path))]).toEqual([1, 2, 3]);
    await atomicWrite(path, "naïve");
    expect(await readFile(path, "utf8")).toBe("naïve");
    expect(await readdir(folder)).toEqual([name]);
  },
);

// A usual umask of 022 would narrow 0o666 to 0o644 when the temporary file is created, so this
// mode shows that the permissions are set again afterwards.
test.each([0o600, 0o640, 0o666])(
  "keeps the permissions of the file it replaces (%o)",
  async (mode) => {
    const path = join(temporaryFolder(), "private.pdf");
    await writeFile(path, "old");
    await chmod(path, mode);
    await atomicWrite(path, "new");
    expect(await permissions(path)).toBe(mode);
  },
);

test("a failed replacement leaves the old content, and what was written beside it", async () => {
  const folder = temporaryFolder();
  const path = join(folder, "taken");
  // A folder stands at the path, so the new content is written whole and only the rename fails.
  // That is why the temporary file stays.
  await mkdir(join(path, "inner"), { recursive: true });
  await expect(atomicWrite(path, "new")).rejects.toThrow();
  expect(await readdir(path)).toEqual(["inner"]);
  const left = (await readdir(folder)).filter((name) => /^taken\.[0-9a-f-]{36}\.tmp$/.test(name));
  expect(left).toHaveLength(1);
});

test("what an end of the process would leave of a save is hidden", async () => {
  const folder = temporaryFolder();
  await writeFile(join(folder, "plan.md"), "old");
  const file = await readForUpdate(join(folder, "plan.md"));
  let names: string[] = [];
  // Called once the temporary file is written and before the rename, which is the moment to list
  // the folder. It must answer synchronously, hence `readdirSync`.
  const isWanted = () => {
    names = readdirSync(folder);
    return true;
  };
  expect(await file.replace("new", { isWanted })).toBe(true);
  expect(names).toHaveLength(2);
  expect(names.filter((name) => !name.startsWith("."))).toEqual(["plan.md"]);
});

/** Only the superuser can make files of a group that the person isn't in. */
const isSuperuser = process.getuid?.() === 0;

/** A group that new files don't get by themselves, where the tests may use one. */
const otherGroup = isSuperuser ? 4242 : process.getgroups!().at(-1)!;

/**
 * Prints the result of `replace` and whether the data went into the file itself, which
 * `beforeOverwriting` reveals.
 */
const REPLACE = `
  import { readForUpdate } from "@kyr/node-kit/atomic-write.ts";
  const [path, data] = process.argv.slice(1);
  const file = await readForUpdate(path);
  let wasAnnounced = false;
  const beforeOverwriting = async () => { wasAnnounced = true; };
  console.log(await file.replace(data, { beforeOverwriting }), wasAnnounced);`;

// A closed folder admits no temporary file, so the document is written in place. In an open folder
// that happens only if the group can't be given, which the test can arrange only as superuser.
test.each([
  ["a folder that is closed to the person", 0o555, true],
  ["an open folder, also with a group that the person can't give", 0o755, isSuperuser],
])("a document is saved in %s, and stays its group's", async (_, folderMode, isOverwritten) => {
  const folder = temporaryFolder();
  const path = join(folder, "plan.md");
  await writeFile(path, "the old text");
  await chown(path, process.getuid!(), otherGroup);
  await chmod(path, 0o660);
  // Closed last, because the file has to be created in it first.
  await chmod(folder, folderMode);
  // The first text is shorter than the old one, so a missing truncation would leave its tail; the
  // second has to grow the file.
  for (const text of ["new", "and longer than it was before"]) {
    expect(await runWithOrdinaryRights(REPLACE, path, text)).toBe(`true ${isOverwritten}\n`);
    expect(await readFile(path, "utf8")).toBe(text);
  }
  expect(await stat(path)).toMatchObject({ gid: otherGroup, mode: 0o100660 });
  expect(await readdir(folder)).toEqual(["plan.md"]);
});

test.each([
  ["written into", "overwrite(file.fd, data, await file.readFile())"],
  ["to be replaced", "atomicWrite(path, data)"],
])(
  "a file that is %s keeps its old content, and nothing else stays, when that fails",
  async (_, write) => {
    const folder = temporaryFolder();
    const path = join(folder, "plan.md");
    await writeFile(path, "the old text");
    // The shell's unit is 512 or 1024 bytes, by its kind.
    const script = `ulimit -f 8; trap "" XFSZ; exec "$@"`;
    const run = `import { open } from "node:fs/promises"; import { atomicWrite, overwrite } from "@kyr/node-kit/atomic-write.ts";
    const [, path] = process.argv;
    const file = await open(path, "r+");
    const data = "x".repeat(100_000);
    await ${write}.catch(({ code }) => console.log(code));`;
    const args = ["-c", script, "sh", process.execPath, "--input-type=module", "-e", run, path];
    // Code given with `-e` resolves its imports from the working directory, so this must lie
    // inside the package.
    const { stdout } = await promisify(execFile)("sh", args, { cwd: import.meta.dirname });
    // The limit is 4096 or 8192 bytes, well below the 100,000 written. With the signal ignored,
    // the write fails with this code instead of ending the process.
    expect(stdout).toBe("EFBIG\n");
    expect(await readFile(path, "utf8")).toBe("the old text");
    expect(await readdir(folder)).toEqual(["plan.md"]);
  },
);

test("a replaced file stays its group's", async () => {
  const path = join(temporaryFolder(), "plan.md");
  await writeFile(path, "old");
  await chown(path, process.getuid!(), otherGroup);
  await atomicWrite(path, "new");
  expect((await stat(path)).gid).toBe(otherGroup);
});

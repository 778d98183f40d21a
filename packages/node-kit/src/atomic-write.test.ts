import { chmod, mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { atomicWrite } from "./atomic-write.ts";

const permissions = async (path: string) => (await stat(path)).mode & 0o777;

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
  await mkdir(join(path, "inner"), { recursive: true });
  await expect(atomicWrite(path, "new")).rejects.toThrow();
  expect(await readdir(path)).toEqual(["inner"]);
  const left = (await readdir(folder)).filter((name) => /^taken\.[0-9a-f-]{36}\.tmp$/.test(name));
  expect(left).toHaveLength(1);
});

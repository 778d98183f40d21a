import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { runWithOrdinaryRights } from "@kyr/test-kit/ordinary-rights.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { writeAtRealPath } from "./real-path-write.ts";

test("writes only over the content that was expected, and leaves nothing behind", async () => {
  const folder = temporaryFolder();
  const path = join(folder, "new/deep/a.md");
  const workingDirectory = process.cwd();
  await writeAtRealPath(path, "one", null);
  for (const digest of [null, sha256Hex("other")]) {
    await expect(writeAtRealPath(path, "two", digest)).rejects.toThrow("a.md was changed just now");
  }
  await writeAtRealPath(path, "three", sha256Hex("one"));
  expect(readFileSync(path, "utf8")).toBe("three");
  expect(readdirSync(join(folder, "new/deep"))).toEqual(["a.md"]);
  expect(process.cwd()).toBe(workingDirectory);
});

test.each([
  ["folder/a.md", sha256Hex("outside")],
  ["folder/new/b.md", null],
  ["file.md", sha256Hex("outside")],
])("follows no link that has appeared on the way to %s", async (name, digest) => {
  const [task, outside] = [temporaryFolder(), temporaryFolder()];
  writeFileSync(join(outside, "a.md"), "outside");
  symlinkSync(outside, join(task, "folder"));
  symlinkSync(join(outside, "a.md"), join(task, "file.md"));
  await expect(writeAtRealPath(join(task, name), "x", digest)).rejects.toThrow(
    "nothing was written",
  );
  expect(readdirSync(outside)).toEqual(["a.md"]);
  expect(readFileSync(join(outside, "a.md"), "utf8")).toBe("outside");
});

test("a file in a folder that is closed to the person is written into, unless it has changed", async () => {
  const folder = temporaryFolder();
  const path = join(folder, "a.md");
  writeFileSync(path, "one");
  chmodSync(folder, 0o555);
  const module = join(import.meta.dirname, "real-path-write.ts");
  const write = `const { writeAtRealPath } = await import(process.argv[1]);
    await writeAtRealPath(...process.argv.slice(2)).catch((error) => console.log(error.message));`;
  const run = (text: string, digest: string) =>
    runWithOrdinaryRights(write, module, path, text, digest);
  expect(await run("two", sha256Hex("other"))).toContain("a.md was changed just now");
  expect(readFileSync(path, "utf8")).toBe("one");
  expect(await run("two", sha256Hex("one"))).toBe("");
  expect(readFileSync(path, "utf8")).toBe("two");
});

const SWAP = `const { renameSync, rmSync } = require("node:fs");
  const move = (from, to) => { for (;;) try { return renameSync(from, to); } catch { try { rmSync(to, { recursive: true }); } catch {} } };
  console.log("ready");
  for (;;) { move("sub", "folder"); move("link", "sub"); move("sub", "link"); move("folder", "sub"); }`;

test("no write lands outside while another process swaps a folder for a link", async () => {
  const [task, outside] = [temporaryFolder(), temporaryFolder()];
  mkdirSync(join(task, "sub"));
  symlinkSync(outside, join(task, "link"));
  const swapper = spawn(process.execPath, ["-e", SWAP], { cwd: task });
  onTestFinished(async () => {
    swapper.kill();
    await once(swapper, "exit");
  });
  await once(swapper.stdout, "data");
  let [written, refused] = [0, 0];
  while (written < 200 || refused < 200) {
    try {
      await writeAtRealPath(join(task, `sub/${written}.md`), "x", null);
      written++;
    } catch {
      refused++;
    }
  }
  expect(readdirSync(outside)).toEqual([]);
});

import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { listFolder } from "./folder-listing.ts";

test("in a folder of thousands of links, those to files are listed as files", async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "file"), "");
  mkdirSync(join(folder, "folder"));
  for (let n = 0; n < 5000; n++) symlinkSync("file", join(folder, `link ${n}`));
  symlinkSync("folder", join(folder, "other folder"));
  const { entries } = await listFolder(folder);
  expect(entries).toHaveLength(5003);
  expect(entries.filter(({ isFolder }) => isFolder).map(({ name }) => name)).toEqual([
    "folder",
    "other folder",
  ]);
});

import { chmodSync, readdirSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { runWithOrdinaryRights } from "@kyr/test-kit/ordinary-rights.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";

const REMOVE = `import { removeTree } from "@kyr/node-kit/remove-tree.ts";
  for (const path of process.argv.slice(1)) await removeTree(path);`;

test("folders that are closed to writing go with all that they hold, and links alone", async () => {
  const top = temporaryFolder();
  const at = (path: string) => join(top, path);
  for (const file of ["copy/of/contract.pdf", "copy/a.md", "elsewhere/b.md"]) putFile(at(file), "");
  symlinkSync(at("elsewhere"), at("copy/of/link"));
  symlinkSync(at("elsewhere"), at("link"));
  for (const folder of ["copy/of", "copy", "elsewhere"]) chmodSync(at(folder), 0o500);
  await runWithOrdinaryRights(REMOVE, at("copy"), at("link"), at("gone"));
  expect(readdirSync(top)).toEqual(["elsewhere"]);
  expect(readdirSync(at("elsewhere"))).toEqual(["b.md"]);
  expect(statSync(at("elsewhere")).mode & 0o777).toBe(0o500);
});

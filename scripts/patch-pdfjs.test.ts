/*
 * Runs a copy of the patch script in a temporary project, where two small files play the installed
 * package, and compares them after each run. The test is one sequence: each step starts from the
 * state that the step before it left behind, so steps can't be reordered or run alone. What
 * carries over is the package's folder, with the record of the applied patch and the published
 * copies.
 */
import { spawnSync } from "node:child_process";
import { cpSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";

const PACKAGE = "node_modules/pdfjs-dist";
const PUBLISHED = { "a.mjs": "one\ntwo\n\nfour\nfive\nsix\n", "web/b.mjs": "seven\neight\n" };

const FIRST_PATCH = `Why.

--- a/a.mjs
+++ b/a.mjs
@@ -1,3 +1,4 @@
 one
-two
+2
+2.5
 
@@ -5,2 +6,1 @@
 five
-six
--- a/web/b.mjs
+++ b/web/b.mjs
@@ -1,2 +1,2 @@
-seven
+7
 eight
`;

/**
 * Leaves out `web/b.mjs`, which must then return to its published text because the patch before it
 * had changed it.
 */
const SECOND_PATCH = `--- a/a.mjs
+++ b/a.mjs
@@ -4,2 +4,2 @@
-four
+4
 five
`;

test("the installed pdf.js gets the present patch, whatever happened to it before", () => {
  const project = temporaryFolder();
  const read = (name: string) => readFileSync(join(project, PACKAGE, name), "utf8");
  const put = (name: string, text: string) => putFile(join(project, PACKAGE, name), text);
  const files = () => Object.keys(PUBLISHED).map(read);
  for (const name of ["files.mjs", "patch-pdfjs.mjs"])
    cpSync(join("scripts", name), join(project, "scripts", name));
  const apply = (patch: string) => {
    putFile(join(project, "patches/pdfjs-dist.patch"), patch);
    const run = spawnSync(process.execPath, [join(project, "scripts/patch-pdfjs.mjs")]);
    // The script prints nothing when it succeeds, so an empty string means that the patch went in
    // or was there already.
    return run.stderr.toString();
  };
  for (const [name, text] of Object.entries(PUBLISHED)) put(name, text);

  expect(apply(FIRST_PATCH)).toBe("");
  expect(files()).toEqual(["one\n2\n2.5\n\nfour\nfive\n", "7\neight\n"]);

  // Somebody tries a change, which lasts until the patch has another one.
  put("web/b.mjs", "seventh\n");
  expect(apply(FIRST_PATCH)).toBe("");
  expect(read("web/b.mjs")).toBe("seventh\n");
  expect(apply(SECOND_PATCH)).toBe("");
  expect(files()).toEqual(["one\ntwo\n\n4\nfive\nsix\n", PUBLISHED["web/b.mjs"]]);

  // An interruption leaves some files changed, and the package without its mark.
  rmSync(join(project, PACKAGE, "applied.patch"));
  expect(apply(FIRST_PATCH)).toBe("");
  expect(files()).toEqual(["one\n2\n2.5\n\nfour\nfive\n", "7\neight\n"]);

  // npm replaces the whole package.
  rmSync(join(project, PACKAGE), { recursive: true });
  for (const name of Object.keys(PUBLISHED)) put(name, "one\ntwo\n\n4th\nfive\n");
  expect(apply(SECOND_PATCH)).toMatch(/patch does not fit .*a\.mjs, line 4\./);
  expect(read("a.mjs")).toBe("one\ntwo\n\n4th\nfive\n");
  // The failed run recorded no applied patch, so the next one tries again and fails too.
  expect(apply(SECOND_PATCH)).toMatch("does not fit");
});

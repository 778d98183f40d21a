/*
 * Checks how paths below a working folder turn into real paths, using actual folders and symbolic
 * links on disk. Each test builds a workspace of its own, so nothing written for one is seen by
 * another. Reading needs the whole path to exist, while writing needs only some existing ancestor,
 * below which the missing rest is appended as it stands.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { realpathDeepest } from "@kyr/node-kit/files.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { createWorkdir } from "./workdir.ts";

/** A working folder with a document, and a link to a folder and to a document outside of it. */
function workspace() {
  const root = temporaryFolder();
  const outside = temporaryFolder();
  mkdirSync(join(root, "a"));
  writeFileSync(join(root, "a", "here.pdf"), "");
  writeFileSync(join(outside, "there.pdf"), "");
  symlinkSync(outside, join(root, "linked"));
  symlinkSync(join(outside, "there.pdf"), join(root, "there.pdf"));
  // A link to itself exists but can't be followed, so looking it up fails with ELOOP instead of
  // ENOENT.
  symlinkSync(join(root, "loop"), join(root, "loop"));
  return { root, outside, workdir: createWorkdir(root) };
}

test("finds documents by their real path", async () => {
  const { root, outside, workdir } = workspace();
  expect(await workdir.resolve("a/../a/here.pdf")).toBe(join(root, "a/here.pdf"));
  expect(await workdir.resolve("there.pdf")).toBe(join(outside, "there.pdf"));
  await expect(workdir.resolve("gone.pdf")).rejects.toThrow(
    /^document not found: gone\.pdf: ENOENT/,
  );
});

test("finds the place of a document that is still to be written", async () => {
  const { root, outside, workdir } = workspace();
  expect(await workdir.resolveForWrite("a/b/c.pdf")).toBe(join(root, "a/b/c.pdf"));
  expect(await workdir.resolveForWrite("linked/new/c.pdf")).toBe(join(outside, "new/c.pdf"));
  // The last part is never looked up, so the link's own place comes back, not its target outside.
  expect(await workdir.resolveForWrite("there.pdf")).toBe(join(root, "there.pdf"));
  expect(await workdir.resolveForWrite("a/here.pdf/c.pdf")).toBe(join(root, "a/here.pdf/c.pdf"));
  // The walk climbs to `/`, gathering `nowhere/c.pdf` on the way, and joins the two again.
  expect(await workdir.resolveForWrite("/nowhere/c.pdf")).toBe("/nowhere/c.pdf");
  // Only a missing folder sends the walk upwards; another failure ends it and reaches the caller.
  await expect(workdir.resolveForWrite("loop/c.pdf")).rejects.toThrow("ELOOP");
});

test("takes the real path of whatever part exists", () => {
  const { root, outside } = workspace();
  expect(realpathDeepest(join(root, "linked/x/y.pdf"))).toBe(join(outside, "x/y.pdf"));
  expect(realpathDeepest("/")).toBe("/");
});

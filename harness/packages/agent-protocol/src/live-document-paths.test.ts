/*
 * Checks against real files that `canonicalise` gives a document one path and that `revisionOf`
 * gives the hex digest of its bytes.
 */
import { symlinkSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { canonicalise, revisionOf } from "./live-document-paths.ts";

test("a document has one canonical path, whichever way it is reached", async () => {
  const folder = temporaryFolder();
  const file = join(folder, "Report.pdf");
  const link = join(folder, "link.pdf");
  writeFileSync(file, "x");
  symlinkSync(file, link);
  // This needs a temporary folder whose own path has no symbolic link in it, since `realpath`
  // would resolve that too.
  expect(await canonicalise(link, "linux")).toBe(file);
  expect(await canonicalise(relative(process.cwd(), link), "linux")).toBe(file);
  // The capital R makes a missing lower-casing show.
  expect(await canonicalise(link, "darwin")).toBe(file.toLowerCase());
  await expect(canonicalise(join(folder, "gone.pdf"))).rejects.toMatchObject({ code: "ENOENT" });
});

test("a revision is the SHA-256 of the bytes", () => {
  expect(revisionOf(new TextEncoder().encode("abc"))).toBe(
    "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad",
  );
});

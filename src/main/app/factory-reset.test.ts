/*
 * Runs the reset on a real temporary folder tree and compares what is left with a list. The first
 * test covers a full reset and its repetition, the second a link without a target and a failure
 * midway.
 */
import { globSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { createFactoryResetService } from "./factory-reset.ts";

const DELETED = [
  "data/developer-settings.json",
  "cloud/second.json",
  "home/config/secrets/auth.json",
  "home/state/sessions/job/session.jsonl",
  "home/state/tavri-log/job.jsonl",
  "home/state/workspaces/job/draft.md",
  "home/state/cache/extracts/a.json",
  "home/state/cache/manifest.jsonl",
];

/**
 * In sorted order, since it is compared with a sorted listing. The cache entry shows that the
 * cache folder is not deleted as a whole.
 */
const KEPT = [
  "cloud/first.json",
  "data/privacy.json",
  "documents/lease.md",
  "home/state/added-files/job/lease.md",
  "home/state/cache/inkwright/engine.mjs",
  "home/state/docbundles/a.json",
];

test("deletes exactly its targets, follows no link, and finds nothing the second time", async () => {
  const root = temporaryFolder();
  for (const file of [...DELETED, ...KEPT]) {
    putFile(join(root, file), "");
  }
  // One link takes the place of a target itself and the other lies inside one. Both lead to
  // documents/lease.md, which must survive.
  for (const link of ["scratch", "workspaces/job/linked"]) {
    symlinkSync(join(root, "documents"), join(root, "home/state", link));
  }
  let server = "first";
  const reset = createFactoryResetService({
    credentialsPath: () => join(root, `cloud/${server}.json`),
    developerSettingsFile: join(root, "data/developer-settings.json"),
    env: { VELTRANE_HARNESS_HOME: join(root, "home") },
  });
  // Changed after the service is made: the sign-in path is asked for anew each time, so
  // second.json goes and first.json stays.
  server = "second";
  const paths = reset.targets().map(({ path }) => path);

  expect(await reset.run()).toEqual({ removed: paths, absent: [] });
  // The pattern matches names with a dot, so folders left empty do not show up.
  expect(globSync("**/*.*", { cwd: root }).sort()).toEqual(KEPT);
  expect(await reset.run()).toEqual({ removed: [], absent: paths });
});

test("a dangling link is removed, and a failure stops the reset", async () => {
  const root = temporaryFolder();
  symlinkSync("nowhere", join(root, "dangling"));
  // A link to itself: looking up any path beneath it fails with ELOOP, which is not taken for a
  // missing file. The sign-in comes earlier in the order, so it is already gone by then.
  symlinkSync("loop", join(root, "loop"));
  const reset = createFactoryResetService({
    credentialsPath: () => join(root, "dangling"),
    env: { VELTRANE_HARNESS_HOME: join(root, "loop") },
  });
  await expect(reset.run()).rejects.toThrow("ELOOP");
  expect(globSync("*", { cwd: root })).toEqual(["loop"]);
});

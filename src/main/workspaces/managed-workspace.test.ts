/*
 * Checks on a real disk how managed workspaces are made, recognised and removed. The marker beside
 * a folder is the proof of ownership, so the tests remove or imitate folder and marker separately
 * to see what is still accepted.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import {
  createManagedWorkspace,
  managedWorkspaceMatcher,
  ownerMarker,
  removeManagedWorkspace,
} from "./managed-workspace.ts";

test("a workspace is empty, proven by a marker beside it, and removed with that", async () => {
  const parent = join(temporaryFolder(), "state", "workspaces");
  const isManaged = managedWorkspaceMatcher(parent);
  // The parent doesn't exist yet. The matcher remembers its real path only once there is one, so
  // the same function can say true below.
  expect(isManaged(join(parent, "job-x"))).toBe(false);

  const [plain, sample] = await Promise.all([
    createManagedWorkspace(parent),
    createManagedWorkspace(parent, true),
  ]);
  // The lookahead is needed because a sample's prefix also begins with job-.
  expect(basename(plain)).toMatch(/^job-(?!sample-)/);
  expect(basename(sample)).toMatch(/^job-sample-/);
  expect([plain, `${sample}/`].map(isManaged)).toEqual([true, true]);
  expect(readdirSync(plain)).toEqual([]);
  const marker = ownerMarker(plain, parent);
  expect(readFileSync(marker, "utf8")).toBe("managed workspace\n");
  expect(statSync(marker).mode & 0o777).toBe(0o600);

  writeFileSync(join(plain, "notes.md"), "text");
  await removeManagedWorkspace(plain, parent);
  expect([existsSync(plain), existsSync(marker), isManaged(plain)]).toEqual([false, false, false]);

  // Imitates a removal that was cut short: the folder is gone but its marker remains, which is
  // enough for a second call to finish.
  rmSync(sample, { recursive: true });
  await removeManagedWorkspace(sample, parent);
  expect(readdirSync(parent)).toEqual([]);
});

test("only what has its own regular marker in the real parent is the app's, by whatever way it is named", async () => {
  const home = temporaryFolder();
  const parent = join(home, "workspaces");
  const own = await createManagedWorkspace(parent);
  const link = join(home, "link");
  symlinkSync(parent, link);
  for (const managedParent of [parent, link]) {
    const isManaged = managedWorkspaceMatcher(managedParent);
    expect(isManaged(own)).toBe(true);
    // Named through the link, the folder matches the real parent only after its own parent is
    // resolved.
    expect(isManaged(join(link, basename(own)))).toBe(true);
  }

  const unmarked = join(parent, "job-unmarked");
  const linkedMarker = join(parent, "job-linked");
  // It shares its name with the real workspace, so the marker is found and only the comparison of
  // parents refuses it.
  const elsewhere = join(home, basename(own));
  for (const folder of [unmarked, linkedMarker, elsewhere]) mkdirSync(folder);
  // The marker is examined without following links, so a link to a valid marker proves nothing.
  symlinkSync(ownerMarker(own, parent), ownerMarker(linkedMarker, parent));
  for (const root of [unmarked, linkedMarker, elsewhere, parent, join(home, "none", "job-x")]) {
    await expect(removeManagedWorkspace(root, parent)).rejects.toThrow(
      `refusing to remove a workspace outside the app's managed workspace directory: ${root}`,
    );
  }
  expect([unmarked, linkedMarker, elsewhere, dirname(own)].every(existsSync)).toBe(true);
});

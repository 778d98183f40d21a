/*
 * Exercises the skills service on real folders: a runtime, a person's home and one workspace, made
 * from a map of paths to texts. `createPlaces` builds them and returns the service with helpers to
 * check paths and to form handles. A handle names a skill by its layer and listed name, and the
 * tests follow that name through listing, promoting and removing. The name comes from the front
 * matter where there is one, so it can differ from the folder's, and several cases turn on that
 * difference.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { signalFolderHelper } from "@kyr/test-kit/silent-folders.ts";
import { folderOf } from "@kyr/test-kit/write-files.ts";
import { expect, onTestFinished, test } from "vitest";
import { createSkillsService, readSkillMeta } from "./skills.ts";

/** Files by path, from which a test's home and workspace are made. */
function createPlaces(files: Record<string, string>) {
  const root = folderOf(files);
  const workspace = join(root, "work");
  // Only tests that supply files under `runtime` get a runtime folder; for the others the service
  // runs with null, as in an app without one.
  const service = createSkillsService({
    runtimeDir: existsSync(join(root, "runtime")) ? join(root, "runtime") : null,
    // This is the one workspace the service regards as open, so a handle with another root is
    // refused.
    workspaceRoots: async () => [workspace],
    env: { VELTRANE_AGENTS_HOME: join(root, "home") },
  });
  const exists = (path: string) => existsSync(join(root, path));
  const handle = (name: string) => ({
    layer: "workspace" as const,
    name,
    workspaceRoot: workspace,
  });
  return { root, workspace, service, exists, handle };
}

/**
 * Without a description the line stays in the front matter with an empty value, which counts as no
 * description.
 */
const skill = (name: string, description = "") =>
  `---\nname: ${name}\ndescription: ${description}\n---\nText`;
const HOME = "home/.agents/skills";
const WORK = "work/.agents/skills";

test("lists what ships with the app, the person's own skills and those of the workspaces", async () => {
  // Covers the fallbacks: a folder without usable front matter is listed under its own name and as
  // not readable, a leading dot marks a workspace skill as disabled and is dropped from the
  // fallback name, and a `SKILL.md` directly in the skills folder is no skill.
  const { service, root, workspace } = createPlaces({
    "runtime/packages.json": JSON.stringify({
      packages: [{ name: "charts", entry: "charts.js", version: "1", description: "Charts" }],
    }),
    "runtime/packages/charts/SKILL.md": skill("draw-charts", "Draws"),
    "runtime/skills/cite/SKILL.md": skill("cite", "Cites"),
    [`${HOME}/notes/SKILL.md`]: "No front matter",
    [`${HOME}/empty/other.txt`]: "",
    [`${HOME}/pipe/other.txt`]: "",
    [`${WORK}/.drafting/SKILL.md`]: skill("drafts", "Writes drafts"),
    [`${WORK}/.plain/SKILL.md`]: "",
    [`${WORK}/SKILL.md`]: skill("no-folder"),
  });
  // The link leads to a real skill folder, yet the expected list has no entry for it.
  symlinkSync(join(root, HOME, "notes"), join(root, WORK, "linked"));
  // Opened, it would wait for ever for somebody to write to it.
  execFileSync("mkfifo", [join(root, HOME, "pipe/SKILL.md")]);
  const build = { layer: "build", editable: false, readable: true };
  // Shared by three folders that fail in different ways: no front matter, no `SKILL.md`, and a
  // `SKILL.md` that is a pipe.
  const user = { description: "", layer: "user", enabled: true, editable: true, readable: false };
  const disabled = { layer: "workspace", workspaceRoot: workspace, enabled: false, editable: true };
  // The list leaves out a workspace that is slow to answer, as on a busy machine.
  await expect.poll(service.list).toEqual([
    { ...build, name: "draw-charts", description: "Draws", enabled: false },
    { ...build, name: "cite", description: "Cites", enabled: true },
    { ...user, name: "empty" },
    { ...user, name: "notes" },
    { ...user, name: "pipe" },
    { ...disabled, name: "drafts", description: "Writes drafts", readable: true },
    { ...disabled, name: "plain", description: "", readable: false },
  ]);
});

// Values are trimmed and split at the first colon, so "one: two" stays whole. Lines folded under
// `>` or `>-` are joined by single spaces, quotes are kept, and the first of two equal keys wins.
// An empty value gives no field. The block must open on the first line and be closed, otherwise
// nothing is read.
test.each([
  [
    "---\r\nname:  a b \r\ndescription: one: two \r\n---\r\n",
    { name: "a b", description: "one: two" },
  ],
  [
    "---\ndescription: >-\n  first line\n\tsecond \nname: x\n---",
    { name: "x", description: "first line second" },
  ],
  ["---\r\ndescription: >\r\n  one\r\n  two\r\n---\r\n", { description: "one two" }],
  ['---\nname: "quoted"\nname: later\n---', { name: '"quoted"' }],
  ["---\nname:\ndescription:\n---", {}],
  ["Text\n---\nname: x\n---", {}],
  ["---\nname: x\n", {}],
])("reads the front matter of %j", (text, meta) => {
  expect(readSkillMeta(text)).toEqual(meta);
});

test("copies a workspace's skill to the person's own, enabled and only once", async () => {
  const { service, root, exists, handle } = createPlaces({
    [`${WORK}/.drafting/SKILL.md`]: skill("drafts"),
    [`${WORK}/.drafting/more/a.txt`]: "a",
  });
  // Promoting returns the new list, in which the person's own layer comes before the workspace.
  // The copy leaves out the leading dot, which enables it, and the workspace keeps its original.
  const listed = await service.promote(handle("drafts"));
  expect(listed[0]).toMatchObject({ layer: "user", name: "drafts", enabled: true });
  expect(exists(`${WORK}/.drafting/more/a.txt`)).toBe(true);
  expect(readFileSync(join(root, HOME, "drafts/more/a.txt"), "utf8")).toBe("a");

  await expect(service.promote(handle("drafts"))).rejects.toThrow("is already in your own skills");
  await service.remove({ layer: "user", name: "drafts" });
  expect(exists(`${HOME}/drafts`)).toBe(false);
  // Works again because the removal has freed the name.
  await service.promote(handle("drafts"));
  await expect(service.promote({ layer: "user", name: "drafts" })).rejects.toThrow(
    "only a workspace skill is promoted",
  );
});

test("deletes the skill that is listed under the name, not the folder of that name", async () => {
  // Folder and listed names cross on purpose: folder `a` holds "b" while folder `b` holds "c". Two
  // folders claim "twin", one of them bearing that name, and two claim "same", neither bearing it.
  const { service, exists, handle } = createPlaces({
    [`${WORK}/a/SKILL.md`]: skill("b"),
    [`${WORK}/b/SKILL.md`]: skill("c"),
    [`${WORK}/d/SKILL.md`]: skill("twin"),
    [`${WORK}/twin/SKILL.md`]: skill("twin"),
    [`${WORK}/e/SKILL.md`]: skill("same"),
    [`${WORK}/f/SKILL.md`]: skill("same"),
  });
  // Removes folder `a`, which is listed as "b"; folder `b` is listed as "c" and stays.
  await service.remove(handle("b"));
  // Of two skills with one name, the one whose folder also has that name goes, so `d` stays.
  await service.remove(handle("twin"));
  // Here no folder name settles the choice, so the service refuses rather than pick one.
  await expect(service.remove(handle("same"))).rejects.toThrow('several skills are called "same"');
  expect(["a", "b", "d", "twin", "e", "f"].filter((name) => exists(`${WORK}/${name}`))).toEqual([
    "b",
    "d",
    "e",
    "f",
  ]);
});

test("deletes a skill whose name could be no folder's, and keeps from making such a folder", async () => {
  const { service, exists, handle } = createPlaces({ [`${WORK}/a/SKILL.md`]: skill("docs/../b") });
  // Promoting would need a folder of this name, and the path in it could lead elsewhere. Removing
  // finds the folder through the list, so the same name does no harm there.
  await expect(service.promote(handle("docs/../b"))).rejects.toThrow("is not a skill name");
  expect(exists(HOME)).toBe(false);
  expect(await service.remove(handle("docs/../b"))).toEqual([]);
  expect(exists(`${WORK}/a`)).toBe(false);
});

// Each row changes one field of a handle that would otherwise work, so the message belongs to that
// field. Names with separators are refused here because no listed skill bears them, unlike in the
// test above.
test.each([
  [{ name: "" }, '"" is not a skill name'],
  [{ name: "." }, '"." is not a skill name'],
  [{ name: "../x" }, '"../x" is not a skill name'],
  [{ name: "a/b" }, '"a/b" is not a skill name'],
  [{ name: "a\\b" }, "is not a skill name"],
  [{ name: "gone" }, 'no skill called "gone" in the workspace layer'],
  [{ workspaceRoot: "/elsewhere" }, "/elsewhere is not a workspace this app has open"],
  [{ workspaceRoot: undefined }, "a workspace skill needs the workspace it belongs to"],
])("refuses the handle %o and deletes nothing", async (change, message) => {
  const { service, exists, handle } = createPlaces({ [`${WORK}/notes/SKILL.md`]: skill("notes") });
  // The cast lets a row leave out `workspaceRoot`, which the handle's type does not allow.
  const wrong = { ...handle("notes"), ...change } as ReturnType<typeof handle>;
  await expect(service.remove(wrong)).rejects.toThrow(message);
  expect(exists(`${WORK}/notes/SKILL.md`)).toBe(true);
});

test("a workspace that doesn't answer keeps nobody from the other skills", async () => {
  const { service } = createPlaces({
    [`${HOME}/notes/SKILL.md`]: skill("notes"),
    [`${WORK}/plans/SKILL.md`]: skill("plans"),
  });
  const names = async () => (await service.list()).map(({ name }) => name);
  // Waits until the workspace has answered once. Without this, the shorter list at the end could
  // come from a slow start instead of the stopped helper.
  await expect.poll(names).toEqual(["notes", "plans"]);
  signalFolderHelper("SIGSTOP");
  // A stopped process stays stopped until it gets SIGCONT, so the wake-up is registered to run
  // even when the last check fails.
  onTestFinished(() => signalFolderHelper("SIGCONT"));
  expect(await names()).toEqual(["notes"]);
});

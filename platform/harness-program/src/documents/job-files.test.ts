/*
 * Checks which paths `JobFiles` lets a task read, change and walk, on real files and links in a
 * temporary folder. `home` lays out the tree, `filesOf` opens its `task` folder with defaults that
 * a test can override, and `namesIn` lists a walk. Refusals are told apart by a piece of their
 * message, and walks are compared in order, since the order of the files is part of what is
 * promised.
 */
import { linkSync, mkdirSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { folderState } from "@kyr/node-kit/folder-state.ts";
import { silenceFolders } from "@kyr/test-kit/silent-folders.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { JobFiles, type JobFilesOptions } from "./job-files.ts";

// With `spy`, the real functions still run, but their calls are recorded, so that a test below can
// count the calls of `readdir`.
vi.mock("node:fs/promises", { spy: true });

/** A home with a job's folder, another folder, and a place that holds secrets. */
function home(): string {
  const folder = temporaryFolder();
  for (const name of ["task/a.md", "task/sub/b.md", "other/c.md", "secret/key", "scratch/n.md"]) {
    putFile(join(folder, name), name);
  }
  // A relative target is resolved from the link's own folder, `task`. Creating a link doesn't need
  // its target, so `gone.md` can lead nowhere.
  symlinkSync("../other/c.md", join(folder, "task/out.md"));
  symlinkSync("../secret", join(folder, "task/innocent"));
  symlinkSync("../gone.md", join(folder, "task/gone.md"));
  return folder;
}

/**
 * By default `a.md` can be read but not changed, and `secret` is closed to reading.
 */
function filesOf(folder: string, options: Partial<JobFilesOptions> = {}): JobFiles {
  return new JobFiles({
    root: join(folder, "task"),
    hasLinksOnly: false,
    isUnconfined: false,
    deniedReads: [join(folder, "secret")],
    deniedWrites: [join(folder, "task/a.md")],
    ...options,
  });
}

async function namesIn(files: JobFiles, folder = "."): Promise<string[]> {
  // `toRead` comes first, so a start that is refused rejects here before any walk.
  return (await Array.fromAsync(files.walk(await files.toRead(folder)))).map(({ name }) => name);
}

// Each row has a name and a piece of the refusal, or undefined where writing is allowed.
// `../task-2` begins like the task's folder, so comparing the start of the path as plain text
// would not do. `out.md` and `innocent/key` look as if they were inside, but links lead them out.
test.each([
  ["sub/new/d.md", undefined],
  ["./sub/../sub/b.md", undefined],
  ["../task/sub/b.md", undefined],
  ["../other/c.md", "only changes files in its own folder"],
  ["../task-2/x.md", "only changes files in its own folder"],
  ["/etc/hosts", "only changes files in its own folder"],
  ["out.md", "only changes files in its own folder"],
  ["innocent/key", "may hold secrets"],
  ["gone.md", "which is gone"],
  ["a.md", "can't be changed by a task"],
  [".bashrc", "hidden files belong to the system"],
  ["sub/.git/hooks/pre-commit", "hidden files belong to the system"],
  [".agents/config", "hidden files belong to the system"],
])("a confined task may write %s: %s", async (name, refusal) => {
  const writing = filesOf(home()).toWrite(name);
  if (refusal) await expect(writing).rejects.toThrow(refusal);
  else expect((await writing).name).toMatch(/^sub\//);
});

test("of hidden files a confined task may write what lies in scratch, and skills if allowed", async () => {
  const folder = home();
  writeFileSync(join(folder, "task/.profile"), "");
  // The link has a plain name, so the refusal must depend on the file that it leads to.
  symlinkSync(".profile", join(folder, "task/plain.md"));
  const files = filesOf(folder, { scratch: join(folder, "scratch") });
  await expect(files.toWrite("plain.md")).rejects.toThrow("hidden files belong to the system");
  const skill = ".agents/skills/summary/SKILL.md";
  // The second argument decides about a skill: when it resolves, writing is allowed, and when it
  // rejects, its reason comes through as it is. Without it, the skill is a hidden file like
  // others.
  await files.toWrite(skill, async () => {});
  await expect(files.toWrite(skill, () => Promise.reject("no"))).rejects.toBe("no");
  await expect(files.toWrite(skill)).rejects.toThrow("hidden files belong to the system");
  await files.toWrite("../scratch/.notes");
});

test("reads across the computer, but no secrets, whatever they are called", async () => {
  const folder = home();
  const files = filesOf(folder);
  // A file outside the job's folder is named by its absolute path, but one reached through a link
  // inside keeps the link's name.
  expect((await files.toRead("../other/c.md")).name).toBe(join(folder, "other/c.md"));
  expect(await files.toRead("out.md")).toEqual({
    path: join(folder, "other/c.md"),
    name: "out.md",
  });
  // On Linux this file holds the environment of the process. It isn't in `deniedReads`, yet it is
  // refused, even under a harmless name.
  symlinkSync("/proc/self/environ", join(folder, "task/notes.txt"));
  for (const name of [
    "../secret/key",
    "innocent/key",
    "../secret",
    "/proc/self/environ",
    "notes.txt",
    "/proc",
    "/dev/null",
  ]) {
    await expect(files.toRead(name)).rejects.toThrow("may hold secrets");
  }
  await expect(files.toRead("x.md")).rejects.toThrow('no "x.md"');
  const lost = filesOf(folder, { root: join(folder, "renamed") });
  await expect(lost.toRead(".")).rejects.toThrow("The folder of this task is gone");
  // `innocent` leads to a closed place and `gone.md` nowhere, so neither turns up.
  expect(await namesIn(files)).toEqual(["a.md", "out.md", "sub/b.md"]);
  expect(await namesIn(files, "sub/b.md")).toEqual(["sub/b.md"]);
  expect(await namesIn(filesOf(folder, { root: folder }))).not.toContain("secret/key");
});

test("folders that links lead to are walked once, after the folder's own files", async () => {
  const folder = home();
  putFile(join(folder, "contracts/2024/lease.md"), "");
  symlinkSync("../../task", join(folder, "contracts/2024/back"));
  symlinkSync("../secret", join(folder, "contracts/keys"));
  symlinkSync("../contracts", join(folder, "task/Contracts"));
  symlinkSync("../contracts/2024", join(folder, "task/Latest"));
  const files = filesOf(folder);
  const own = ["a.md", "out.md", "sub/b.md"];
  // `Contracts` and `Latest` overlap: the walk through `Contracts` has already visited `2024`, so
  // `lease.md` comes once, under the first name. `back` leads to the task's folder, which was
  // visited at the start.
  expect(await namesIn(files)).toEqual([...own, "Contracts/2024/lease.md"]);
  // From here the task's folder is new, so `back` is followed, but only after the files of
  // `Contracts`. Its links to `Contracts` and `Latest` then lead to visited folders, which ends
  // the circle.
  expect(await namesIn(files, "Contracts")).toEqual([
    "Contracts/2024/lease.md",
    ...own.map((name) => `Contracts/2024/back/${name}`),
  ]);
  const around = await namesIn(filesOf(folder, { root: join(folder, "contracts") }));
  expect(around.filter((name) => name.includes("secret") || name.includes("key"))).toEqual([]);
});

test("a search names links that lead up and drives that are gone, and searches the rest", async () => {
  const folder = home();
  symlinkSync("/", join(folder, "task/Disk"));
  symlinkSync("../other", join(folder, "task/Server"));
  const files = filesOf(folder);
  const start = await files.toRead(".");
  const obstacles = async () => {
    const found = await Array.fromAsync(files.walk(start));
    expect(found.map(({ name }) => name)).toContain("a.md");
    return found.filter(({ obstacle }) => obstacle).map(({ name }) => name);
  };
  expect(await obstacles()).toEqual(["Disk"]);
  // `sub` is a real folder and the rest are links. `gone.md` and `innocent` were passed over
  // before, but while a drive is silent, nobody can tell where a link leads, so they are named as
  // well.
  const silent = ["Disk", "Server", "gone.md", "innocent", "out.md", "sub"];
  const paths = silent.map((name) => join(folder, "task", name));
  onTestFinished(await silenceFolders(paths, folderState));
  // A walk goes by `localeCompare`, which doesn't put capitals first as the list above does.
  expect(await obstacles()).toEqual(silent.toSorted((a, b) => a.localeCompare(b)));
  await expect(files.toRead("Server")).rejects.toThrow("Server doesn't answer.");
});

test("a file from a Mac is read and changed under the name that people type", async () => {
  const folder = home();
  const name = "sub/Übersicht.md";
  // In this form "Ü" is two characters, a "U" and a combining mark, so the typed name has other
  // bytes than the one on disk.
  putFile(join(folder, "task", name.normalize("NFD")), "");
  const files = filesOf(folder);
  const found = await files.toRead(name);
  expect(found).toEqual({
    path: join(folder, "task", name.normalize("NFD")),
    name: name.normalize("NFD"),
  });
  expect(await files.toRead(`${name}#page=1&lines=1-2`)).toEqual(found);
  // The existing file is found, so a change doesn't create a second one whose name looks the same.
  expect(await files.toWrite(name)).toEqual(found);
});

test("a hard link to a secret is closed too, and one to a document is not", async () => {
  const folder = home();
  // A hard link has no target to resolve: its real path lies in the task's folder. Only device and
  // inode show that it is the secret. `c.md` also has two names, but neither is in a closed place.
  linkSync(join(folder, "secret/key"), join(folder, "task/key.md"));
  linkSync(join(folder, "other/c.md"), join(folder, "task/c.md"));
  // "sec*" has to be expanded to the folders that it matches before they can be searched.
  for (const place of ["secret", "sec*"]) {
    const files = filesOf(folder, { deniedReads: [join(folder, place)] });
    await expect(files.toRead("key.md")).rejects.toThrow("may hold secrets");
    await expect(files.toWrite("key.md")).rejects.toThrow("may hold secrets");
    expect(await namesIn(files)).toEqual(["a.md", "c.md", "out.md", "sub/b.md"]);
  }
});

test("the denied places are searched for hard links once in a turn", async () => {
  const folder = home();
  const files = filesOf(folder);
  // Only a file with several names sets off the search, so `c.md` needs a second one.
  linkSync(join(folder, "other/c.md"), join(folder, "task/c.md"));
  const searches = async (work: Promise<unknown>) => {
    vi.mocked(readdir).mockClear();
    await work;
    // A walk reads other folders too, so only calls for the closed place count.
    return vi.mocked(readdir).mock.calls.filter(([path]) => path === join(folder, "secret")).length;
  };
  expect(await searches(files.toRead("c.md"))).toBe(1);
  expect(await searches(files.toRead("c.md"))).toBe(0);
  expect(await searches(namesIn(files))).toBe(0);

  // During the first search the key had a single name and was not noted, so without a new turn the
  // remembered result would miss this link.
  linkSync(join(folder, "secret/key"), join(folder, "task/key.md"));
  files.beginTurn();
  await expect(files.toRead("key.md")).rejects.toThrow("may hold secrets");
});

test("full access is full", async () => {
  const files = filesOf(home(), { isUnconfined: true });
  // `deniedReads` and `deniedWrites` are still set. A refusal would reject and fail the test.
  await files.toRead("../secret/key");
  await files.toWrite("../secret/key");
});

test("in a folder of picked documents only they change, and new files go in scratch", async () => {
  const folder = home();
  mkdirSync(join(folder, "picked"));
  symlinkSync(join(folder, "other/c.md"), join(folder, "picked/c.md"));
  const scratch = join(folder, "scratch");
  const files = filesOf(folder, { root: join(folder, "picked"), hasLinksOnly: true, scratch });

  const document = { path: realpathSync(join(folder, "other/c.md")), name: "c.md" };
  expect(await files.toWrite("c.md")).toEqual(document);
  // Given by its real path, a picked document still gets the name of its link, not an absolute
  // one.
  expect(await files.toRead(document.path)).toEqual(document);
  expect(await namesIn(files)).toEqual(["c.md"]);
  expect((await files.toWrite(join(scratch, "new.md"))).path).toBe(join(scratch, "new.md"));
  // The folder itself takes no new file, and the message tells where to put it instead.
  await expect(files.toWrite("new.md")).rejects.toThrow(`new files go in ${scratch}`);
  await expect(files.toWrite("../other/x.md")).rejects.toThrow("only the documents of this task");
});

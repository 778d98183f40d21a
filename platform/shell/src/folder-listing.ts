import type { Dirent } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, extname, join, parse, resolve } from "node:path";
import { exists } from "@kyr/node-kit/files.ts";
import { folderState } from "@kyr/node-kit/folder-state.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { ListedEntry } from "./frame-page/entry-list.ts";
import type { ListedFolder, PickerOptions } from "./frame-page/file-picker.ts";

/**
 * Lists a folder, subfolders first, without hidden files. For a file it lists the parent folder,
 * with that file selected.
 */
export async function listFolder(path: string, patienceMs?: number): Promise<ListedFolder> {
  try {
    const folder = absolute(path);
    if ((await folderState(folder, patienceMs)) === "silent") return silentFolder(folder);
    if (!(await stat(folder)).isDirectory())
      return { ...(await listFolder(dirname(folder))), selected: folder };
    const visible = (await readdir(folder, { withFileTypes: true })).filter(
      ({ name }) => !name.startsWith("."),
    );
    const pathOf = ({ name }: Dirent) => join(folder, name);
    const linkedFiles = await leadingToFiles(
      visible.filter((entry) => entry.isSymbolicLink()).map(pathOf),
    );
    const listed = visible.map((entry) => {
      const path = pathOf(entry);
      const isFolder = entry.isDirectory() || (entry.isSymbolicLink() && !linkedFiles.has(path));
      return { name: entry.name, path, isFolder };
    });
    const order = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
    const entries = listed.sort(
      (a, b) => Number(b.isFolder) - Number(a.isFolder) || order.compare(a.name, b.name),
    );
    return {
      path: folder,
      parent: parse(folder).root === folder ? undefined : dirname(folder),
      entries,
    };
  } catch (error) {
    return { path, entries: [], failure: reasonOf(error) };
  }
}

/** A name like this one that nothing in the folder has. A folder that doesn't answer isn't waited for. */
export async function freeName(folder: string, name: string, patienceMs: number): Promise<string> {
  const { entries } = await listFolder(folder, patienceMs);
  const taken = new Set(entries.map((entry) => entry.name.toLowerCase()));
  const extension = extname(name);
  let free = name;
  for (let copy = 1; taken.has(free.toLowerCase()); copy++)
    free = `${basename(name, extension)} (copy${copy > 1 ? ` ${copy}` : ""})${extension}`;
  return free;
}

/** Creates a folder and lists its parent, with the new folder selected. */
export async function createFolder(parent: string, name: string): Promise<ListedFolder> {
  try {
    if ((await folderState(parent)) === "silent") return silentFolder(parent);
    if (!isValidName(name)) {
      return { path: parent, entries: [], failure: "A folder can't have this name." };
    }
    const path = join(parent, name);
    await mkdir(path);
    return { ...(await listFolder(parent)), selected: path };
  } catch (error) {
    return { path: parent, entries: [], failure: reasonOf(error) };
  }
}

/** The path that a picker ends with, and whether saving there replaces a file. */
interface Choice {
  path: string;
  overwrites?: boolean;
}

/**
 * Checks what the person chose or typed in a picker. Returns a listing when the picker has to stay
 * open: the folder to show, or a failure.
 */
export async function checkChoice(
  { pick, name: suggestedName = "" }: Pick<PickerOptions, "pick" | "name">,
  typedPath: string,
  name: string,
): Promise<Choice | ListedFolder> {
  const refuse = (failure: string) => ({ path: typedPath, entries: [], failure });
  // An empty field must not stand for the home folder.
  if (!typedPath.trim()) return refuse("Type a path, or choose from the list.");
  try {
    const path = absolute(typedPath);
    if ((await folderState(path)) === "silent") return silentFolder(path);
    const isDirectory = (await stat(path)).isDirectory();
    if (pick === "file") return isDirectory ? listFolder(path) : { path };
    if (!isDirectory) return refuse("This is a file, not a folder.");
    if (pick === "folder") return { path };
    if (!isValidName(name)) return refuse("A file can't have this name.");
    const target = join(path, withExtension(name, extname(suggestedName)));
    const found = await folderState(target);
    if (found === "silent") return silentFolder(target);
    if (found === "folder") return refuse("A folder with this name is already there.");
    return { path: target, overwrites: await exists(target) };
  } catch (error) {
    return refuse(reasonOf(error));
  }
}

function withExtension(name: string, extension: string): string {
  return name.toLowerCase().endsWith(extension.toLowerCase()) ? name : name + extension;
}

/** The usual folders for documents that exist on this machine. One that doesn't answer is among them. */
export async function usualPlaces(): Promise<ListedEntry[]> {
  const home = homedir();
  const places = ["Desktop", "Documents", "Downloads"].map((name) => ({
    name,
    path: join(home, name),
  }));
  const all = [
    { name: "Home", path: home },
    ...places,
    { name: "Computer", path: parse(home).root },
  ];
  const listed = await Promise.all(
    all.map(async (place) => ({ ...place, isFolder: await mayBeFolder(place.path) })),
  );
  return listed.filter(({ isFolder }) => isFolder);
}

/** A typed path may start with "~", or be relative to the home folder. */
function absolute(path: string): string {
  return resolve(homedir(), path.replace(/^~(?=$|[\\/])/, "."));
}

function isValidName(name: string): boolean {
  return name.trim() !== "" && basename(name) === name && name !== "..";
}

/** How long a link or a usual place may take to answer. The whole list waits for it. */
const ENTRY_PATIENCE_MS = 300;

/** A usual place on a share that doesn't answer counts as a folder, and says so when it is opened. */
async function mayBeFolder(path: string): Promise<boolean> {
  return (await folderState(path, ENTRY_PATIENCE_MS)) !== "other";
}

/** How many links are looked at together. So the answers come steadily, however many links there are. */
const LINKS_AT_ONCE = 64;

/**
 * Those of the links that lead to files. They are waited for as long as one after the other answers. The
 * rest, which lead to shares that don't, count as folders, too.
 */
async function leadingToFiles(links: string[]): Promise<Set<string>> {
  const files = new Set<string>();
  const waiting = [...links];
  let answers = 0;
  const look = async () => {
    for (let link = waiting.pop(); link; link = waiting.pop()) {
      if ((await folderState(link)) === "other") files.add(link);
      answers++;
    }
  };
  const allLooks = Promise.all(Array.from({ length: LINKS_AT_ONCE }, look));
  let before: number;
  do before = answers;
  while ((await valueWithin(allLooks, ENTRY_PATIENCE_MS)) === TIMED_OUT && answers > before);
  waiting.length = 0;
  return files;
}

function silentFolder(path: string): ListedFolder {
  return { path, parent: dirname(path), entries: [], failure: `${path} doesn't answer.` };
}

function reasonOf(error: unknown): string {
  const reasons: Record<string, string> = {
    ENOENT: "There is nothing at this path.",
    EACCES: "This folder may not be opened.",
    EPERM: "This folder may not be opened.",
    EEXIST: "Something with this name is already there.",
    EROFS: "Nothing can be created here.",
  };
  const { code = "", message } = error as NodeJS.ErrnoException;
  return reasons[code] ?? message;
}

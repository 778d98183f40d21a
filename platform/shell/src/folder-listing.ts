import { mkdirSync, readdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join, parse, resolve } from "node:path";
import type { ListedEntry, ListedFolder } from "./frame-page/file-picker.ts";

const order = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });

/**
 * What a folder holds, folders first, without hidden files. The path of a file lists the folder
 * around it, with that file selected.
 */
export function listFolder(path: string): ListedFolder {
  try {
    const folder = resolve(path.replace(/^~(?=$|[\\/])/, homedir()));
    if (!statSync(folder).isDirectory())
      return { ...listFolder(dirname(folder)), selected: folder };
    const entries = readdirSync(folder, { withFileTypes: true })
      .filter(({ name }) => !name.startsWith("."))
      .map((entry) => entryOf(folder, entry.name, entry.isDirectory(), entry.isSymbolicLink()))
      .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || order.compare(a.name, b.name));
    return {
      path: folder,
      parent: parse(folder).root === folder ? undefined : dirname(folder),
      entries,
    };
  } catch (error) {
    return { path, entries: [], failure: reasonOf(error) };
  }
}

/** Creates a folder and lists the one around it, with the new one selected. */
export function createFolder(parent: string, name: string): ListedFolder {
  try {
    if (!name.trim() || basename(name) !== name || name === "..") {
      return { path: parent, entries: [], failure: "A folder can't have this name." };
    }
    const path = join(parent, name);
    mkdirSync(path);
    return { ...listFolder(parent), selected: path };
  } catch (error) {
    return { path: parent, entries: [], failure: reasonOf(error) };
  }
}

/** Where people keep their documents, as far as these folders are there. */
export function usualPlaces(): ListedEntry[] {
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
  return all.filter(({ path }) => isFolder(path)).map((place) => ({ ...place, isFolder: true }));
}

function entryOf(folder: string, name: string, isDirectory: boolean, isLink: boolean): ListedEntry {
  const path = join(folder, name);
  return { name, path, isFolder: isDirectory || (isLink && isFolder(path)) };
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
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

import { existsSync, mkdirSync, readdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, extname, join, parse, resolve } from "node:path";
import { isFolder } from "@kyr/node-kit/files.ts";
import type { ListedEntry } from "./frame-page/entry-list.ts";
import type { ListedFolder, PickerOptions } from "./frame-page/file-picker.ts";

const order = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });

/**
 * Lists a folder, subfolders first, without hidden files. For a file it lists the parent folder,
 * with that file selected.
 */
export function listFolder(path: string): ListedFolder {
  try {
    const folder = absolute(path);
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

/** Creates a folder and lists its parent, with the new folder selected. */
export function createFolder(parent: string, name: string): ListedFolder {
  try {
    if (!isValidName(name)) {
      return { path: parent, entries: [], failure: "A folder can't have this name." };
    }
    const path = join(parent, name);
    mkdirSync(path);
    return { ...listFolder(parent), selected: path };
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
export function checkChoice(
  { pick, name: suggestedName = "" }: Pick<PickerOptions, "pick" | "name">,
  typedPath: string,
  name: string,
): Choice | ListedFolder {
  const refuse = (failure: string) => ({ path: typedPath, entries: [], failure });
  // An empty field must not stand for the home folder.
  if (!typedPath.trim()) return refuse("Type a path, or choose from the list.");
  try {
    const path = absolute(typedPath);
    const isDirectory = statSync(path).isDirectory();
    if (pick === "file") return isDirectory ? listFolder(path) : { path };
    if (!isDirectory) return refuse("This is a file, not a folder.");
    if (pick === "folder") return { path };
    if (!isValidName(name)) return refuse("A file can't have this name.");
    const target = join(path, withExtension(name, extname(suggestedName)));
    if (isFolder(target)) return refuse("A folder with this name is already there.");
    return { path: target, overwrites: existsSync(target) };
  } catch (error) {
    return refuse(reasonOf(error));
  }
}

function withExtension(name: string, extension: string): string {
  return name.toLowerCase().endsWith(extension.toLowerCase()) ? name : name + extension;
}

/** The usual folders for documents that exist on this machine. */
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

/** A typed path may start with "~", or be relative to the home folder. */
function absolute(path: string): string {
  return resolve(homedir(), path.replace(/^~(?=$|[\\/])/, "."));
}

function isValidName(name: string): boolean {
  return name.trim() !== "" && basename(name) === name && name !== "..";
}

function entryOf(folder: string, name: string, isDirectory: boolean, isLink: boolean): ListedEntry {
  const path = join(folder, name);
  return { name, path, isFolder: isDirectory || (isLink && isFolder(path)) };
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

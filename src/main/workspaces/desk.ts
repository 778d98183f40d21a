import type { Dirent } from "node:fs";
import { lstat, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type {
  DeskFile,
  DeskFolder,
  DeskGroup,
  DeskListing,
} from "@kyr/desktop-protocol/results.ts";
import { hasCode, unlessCode } from "@kyr/node-kit/files.ts";
import { isDocumentPath } from "@kyr/runtime-contract/bundle-service.ts";

/** The most stacks and loose pages of one listing, together. */
const DESK_FILE_LIMIT = 120;

/** The most folders that one listing reads, the listed one included. */
const DESK_DIRECTORY_LIMIT = 400;

/** The most documents on top of one stack. */
const STACK_PREVIEW_LIMIT = 3;

/**
 * System errors that make one place unavailable without failing the listing. A name that is too long
 * is among them because an answer can cite any name.
 */
const UNREACHABLE = ["ENOENT", "ENOTDIR", "ELOOP", "EACCES", "EPERM", "ENAMETOOLONG"];

const { compare: compareNames } = new Intl.Collator();

/** What to list of a folder. */
export interface DeskListingOptions {
  /** A subfolder, relative to the root, with "/" between its segments. */
  directory?: string;
  /** A part of the names to show, in any letter case. */
  filter?: string;
  /** The documents that a job works on, relative to the root. */
  documents?: readonly string[];
}

/** Thrown when a path goes through a link or a file, which the desk does not follow. */
class UnavailableDeskDirectoryError extends Error {
  override readonly name = "UnavailableDeskDirectoryError";
}

/** A subfolder of the listed level, with what the walk has found in it. */
interface Stack extends DeskGroup {
  folder: DeskFolder;
}

/**
 * Lists one level of a folder as loose pages and stacks. The walk below it stops at fixed limits, and
 * the counts say when it did.
 */
export async function listDesk(
  root: string,
  { directory = "", filter = "", documents }: DeskListingOptions = {},
): Promise<DeskListing> {
  await checkedDirectory(root, directory);
  const entries = await visibleEntries(root, directory);
  const wanted = filter.trim().toLowerCase();
  const matches = ({ name }: { name: string }) => name.toLowerCase().includes(wanted);

  const stacks = sortedByName(entries.filter((entry) => entry.isDirectory())).map(
    ({ name }): Stack => {
      const folder = { path: below(directory, name), documentCount: 0, countsTruncated: false };
      return { name, files: [], folder };
    },
  );
  await fillStacks(root, stacks);

  const files = await regularFiles(root, directory, entries);
  const { looseDocuments = [], otherFiles = [] } = Object.groupBy(files, ({ name }) =>
    isDocumentPath(name) ? "looseDocuments" : "otherFiles",
  );
  const matchingStacks = stacks.filter(matches);
  const matchingFiles = [looseDocuments, otherFiles].map((kind) => kind.filter(matches));
  const shownStacks = matchingStacks.slice(0, DESK_FILE_LIMIT);
  const pages = matchingFiles
    .flatMap((kind) => firstByName(kind, DESK_FILE_LIMIT))
    .slice(0, DESK_FILE_LIMIT - shownStacks.length)
    .map(({ name }) => deskFile(root, directory, name));

  const countsTruncated = stacks.some(({ folder }) => folder.countsTruncated);
  const nestedCount = stacks.reduce((sum, { folder }) => sum + folder.documentCount, 0);
  return {
    ...(documents && { workingFiles: await listWorkingFiles(root, documents) }),
    groups: pages.length > 0 ? [{ name: "", files: pages }, ...shownStacks] : shownStacks,
    truncated:
      countsTruncated || matchingStacks.length + matchingFiles.flat().length > DESK_FILE_LIMIT,
    summary: {
      documentCount: looseDocuments.length + nestedCount,
      folderCount: stacks.length,
      countsTruncated,
    },
  };
}

/** Throws unless `directory` is the root or a visible folder below it that no link leads to. */
async function checkedDirectory(root: string, directory: string): Promise<void> {
  if (directory === "") return;
  if (!isVisiblePath(directory)) {
    throw new Error("deskListing: directory must name a visible directory within the workspace");
  }
  let path = root;
  for (const segment of directory.split("/")) {
    path = join(path, segment);
    if ((await lstat(path)).isDirectory()) continue;
    throw new UnavailableDeskDirectoryError(
      "deskListing: directory navigation cannot follow a link or a file",
    );
  }
}

/** Counts the documents of every stack breadth first, and picks the first ones as its preview. */
async function fillStacks(root: string, stacks: readonly Stack[]): Promise<void> {
  const queue = stacks.map((stack) => ({ stack, directory: stack.folder.path }));
  let foldersRead = 1;
  for (const { stack, directory } of queue) {
    const entries =
      foldersRead++ < DESK_DIRECTORY_LIMIT &&
      (await unlessCode(visibleEntries(root, directory), ...UNREACHABLE));
    if (!entries) {
      stack.folder.countsTruncated = true;
      continue;
    }
    for (const { name } of sortedByName(entries.filter((entry) => entry.isDirectory()))) {
      queue.push({ stack, directory: below(directory, name) });
    }
    const named = entries.filter(({ name }) => isDocumentPath(name));
    const documents = await regularFiles(root, directory, named);
    stack.folder.documentCount += documents.length;
    const room = STACK_PREVIEW_LIMIT - stack.files.length;
    if (room === 0) continue;
    for (const { name } of firstByName(documents, room)) {
      stack.files.push(deskFile(root, directory, name));
    }
  }
}

async function listWorkingFiles(root: string, documents: readonly string[]): Promise<DeskFile[]> {
  const files: DeskFile[] = [];
  for (const path of new Set(documents)) {
    if (!isVisiblePath(path)) {
      throw new Error("deskListing: working document must be within the workspace");
    }
    const segments = path.split("/");
    const name = segments.pop()!;
    if (!isDocumentPath(name)) continue;
    const directory = segments.join("/");
    const file = deskFile(root, directory, name);
    const isThere = (await canEnter(root, directory)) && (await leadsToFile(file.absolutePath));
    files.push(isThere ? file : { ...file, missing: true });
  }
  return files;
}

async function canEnter(root: string, directory: string): Promise<boolean> {
  try {
    await checkedDirectory(root, directory);
    return true;
  } catch (error) {
    if (error instanceof UnavailableDeskDirectoryError || hasCode(error, ...UNREACHABLE)) {
      return false;
    }
    throw error;
  }
}

/** The entries that are regular files or links to one, in their order. */
async function regularFiles(root: string, directory: string, entries: readonly Dirent[]) {
  const files: Dirent[] = [];
  for (const entry of entries) {
    const isFile = entry.isSymbolicLink()
      ? await leadsToFile(join(root, directory, entry.name))
      : entry.isFile();
    if (isFile) files.push(entry);
  }
  return files;
}

async function leadsToFile(path: string): Promise<boolean> {
  const stats = await unlessCode(stat(path), ...UNREACHABLE);
  return stats?.isFile() ?? false;
}

async function visibleEntries(root: string, directory: string): Promise<Dirent[]> {
  const entries = await readdir(join(root, directory), { withFileTypes: true });
  return entries.filter(({ name }) => !isHidden(name));
}

function sortedByName(entries: Dirent[]): Dirent[] {
  return entries.sort((a, b) => compareNames(a.name, b.name));
}

/** The first entries in the order of their names, without the cost of sorting a large folder whole. */
function firstByName(entries: readonly Dirent[], count: number): Dirent[] {
  let first: Dirent[] = [];
  let last: Dirent | undefined;
  for (const entry of entries) {
    if (last && compareNames(entry.name, last.name) >= 0) continue;
    if (first.push(entry) < 2 * count) continue;
    first = sortedByName(first).slice(0, count);
    last = first.at(-1);
  }
  return sortedByName(first).slice(0, count);
}

function isHidden(name: string): boolean {
  return name.startsWith(".") || name === "node_modules";
}

function isVisiblePath(path: string): boolean {
  return !path.includes("\\") && path.split("/").every((name) => name !== "" && !isHidden(name));
}

function below(directory: string, name: string): string {
  return directory === "" ? name : `${directory}/${name}`;
}

function deskFile(root: string, directory: string, name: string): DeskFile {
  const path = below(directory, name);
  return { name, path, absolutePath: join(root, path) };
}

import type { Dirent } from "node:fs";
import { lstat, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { isDocumentPath, isHiddenName } from "@kyr/agent-protocol/documents.ts";
import type {
  DeskFile,
  DeskFolder,
  DeskGroup,
  DeskListing,
} from "@kyr/desktop-protocol/results.ts";
import { comparableName, isUnreachable, unlessUnreachable } from "@kyr/node-kit/files.ts";
import { driveTest, type FolderState, folderState } from "@kyr/node-kit/folder-state.ts";

/** The most stacks and loose pages of one listing, together. */
const DESK_FILE_LIMIT = 120;

/** The most folders that one listing reads, the listed one included. */
const DESK_DIRECTORY_LIMIT = 400;

/** The most documents on top of one stack. */
const STACK_PREVIEW_LIMIT = 3;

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
  const matches = nameTest(filter);

  let documentCount = 0;
  const matchingDocuments = new FilesByName(DESK_FILE_LIMIT);
  const otherMatchingFiles = new FilesByName(DESK_FILE_LIMIT);
  const folders = await readFolder(root, directory, (file) => {
    const isDocument = isDocumentPath(file.name);
    if (isDocument) documentCount++;
    if (matches(file)) (isDocument ? matchingDocuments : otherMatchingFiles).add(file);
  });
  const stacks = folders.map(({ name }): Stack => {
    const folder = { path: below(directory, name), documentCount: 0, countsTruncated: false };
    return { name, files: [], folder };
  });
  await fillStacks(root, stacks);
  for (const { folder } of stacks) documentCount += folder.documentCount;

  const matchingStacks = stacks.filter(matches);
  const shownStacks = matchingStacks.slice(0, DESK_FILE_LIMIT);
  const pages = [...matchingDocuments.first(), ...otherMatchingFiles.first()]
    .slice(0, DESK_FILE_LIMIT - shownStacks.length)
    .map(({ name }) => deskFile(root, directory, name));
  const matchCount = matchingStacks.length + matchingDocuments.count + otherMatchingFiles.count;

  const countsTruncated = stacks.some(({ folder }) => folder.countsTruncated);
  return {
    ...(documents && { workingFiles: await listWorkingFiles(root, documents) }),
    groups: pages.length > 0 ? [{ name: "", files: pages }, ...shownStacks] : shownStacks,
    truncated: countsTruncated || matchCount > DESK_FILE_LIMIT,
    summary: { documentCount, folderCount: stacks.length, countsTruncated },
  };
}

/** Puts files that lie elsewhere before the loose pages of a listing, as far as their names match its filter. */
export function withFilesBefore(
  { groups, truncated, summary, ...listing }: DeskListing,
  files: readonly DeskFile[],
  filter = "",
): DeskListing {
  const added = files.filter(nameTest(filter));
  const loose = groups.flatMap((group) => (group.folder ? [] : group.files));
  const stacks = groups.filter(({ folder }) => folder);
  const pages = [...added, ...loose];
  const documentCount =
    summary.documentCount + files.filter(({ name }) => isDocumentPath(name)).length;
  return {
    ...listing,
    groups:
      pages.length > 0 ? [{ name: "", files: pages.slice(0, DESK_FILE_LIMIT) }, ...stacks] : stacks,
    truncated: truncated || pages.length > DESK_FILE_LIMIT,
    summary: { ...summary, documentCount },
  };
}

function nameTest(filter: string) {
  const wanted = comparableName(filter.trim());
  return ({ name }: { name: string }) => comparableName(name).includes(wanted);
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
  const queue: { stack: Stack; directory: string; state?: Promise<FolderState> }[] = [];
  const mayBeDrive = driveTest();
  const enqueue = (stack: Stack, directory: string, name: string) => {
    // The listed folder has been read already.
    if (queue.length + 1 >= DESK_DIRECTORY_LIMIT) stack.folder.countsTruncated = true;
    else if (!mayBeDrive(name)) queue.push({ stack, directory });
    else queue.push({ stack, directory, state: folderState(join(root, directory)) });
  };
  for (const stack of stacks) enqueue(stack, stack.folder.path, stack.name);
  for (const { stack, directory, state } of queue) {
    const documents = new FilesByName(STACK_PREVIEW_LIMIT - stack.files.length);
    const takeDocument = (file: Dirent) => isDocumentPath(file.name) && documents.add(file);
    const folders =
      (await state) !== "silent" &&
      (await unlessUnreachable(readFolder(root, directory, takeDocument)));
    if (!folders) {
      stack.folder.countsTruncated = true;
      continue;
    }
    for (const { name } of folders) enqueue(stack, below(directory, name), name);
    stack.folder.documentCount += documents.count;
    for (const { name } of documents.first()) stack.files.push(deskFile(root, directory, name));
  }
}

async function listWorkingFiles(root: string, documents: readonly string[]): Promise<DeskFile[]> {
  const paths = [...new Set(documents)];
  if (!paths.every(isVisiblePath)) {
    throw new Error("deskListing: working document must be within the workspace");
  }
  const files = paths.filter(isDocumentPath).map(async (path): Promise<DeskFile> => {
    const segments = path.split("/");
    const name = segments.pop()!;
    const directory = segments.join("/");
    const file = deskFile(root, directory, name);
    const isThere = (await leadsToFile(file.absolutePath)) && (await canEnter(root, directory));
    return isThere ? file : { ...file, missing: true };
  });
  return Promise.all(files);
}

async function canEnter(root: string, directory: string): Promise<boolean> {
  try {
    await checkedDirectory(root, directory);
    return true;
  } catch (error) {
    if (error instanceof UnavailableDeskDirectoryError || isUnreachable(error)) {
      return false;
    }
    throw error;
  }
}

/**
 * Returns the visible folders in a folder, in the order of their names, and passes on every visible
 * regular file and link to one. It goes through the entries once and copies no list of them, because
 * tens of thousands cost far more to hold than to read.
 */
async function readFolder(
  root: string,
  directory: string,
  takeFile: (file: Dirent) => void,
): Promise<Dirent[]> {
  const entries = await readdir(join(root, directory), { withFileTypes: true });
  const folders: Dirent[] = [];
  const links: Dirent[] = [];
  entries.forEach((entry) => {
    if (isHiddenName(entry.name)) return;
    if (entry.isFile()) takeFile(entry);
    else if (entry.isDirectory()) folders.push(entry);
    else if (entry.isSymbolicLink()) links.push(entry);
  });
  // All at once, because each one on a drive that is gone takes a while.
  const areFiles = await Promise.all(
    links.map(({ name }) => leadsToFile(join(root, directory, name))),
  );
  links.filter((_, index) => areFiles[index]).forEach(takeFile);
  return sortedByName(folders);
}

async function leadsToFile(path: string): Promise<boolean> {
  if ((await folderState(path)) === "silent") return false;
  const stats = await unlessUnreachable(stat(path));
  return stats?.isFile() ?? false;
}

function sortedByName(entries: Dirent[]): Dirent[] {
  return entries.sort((a, b) => compareNames(a.name, b.name));
}

/** Counts files and keeps the first by name, without the cost of sorting a large folder whole. */
class FilesByName {
  count = 0;
  readonly #limit: number;
  #kept: Dirent[] = [];
  #last: Dirent | undefined;

  constructor(limit: number) {
    this.#limit = limit;
  }

  add(file: Dirent): void {
    this.count++;
    if (this.#last && compareNames(file.name, this.#last.name) >= 0) return;
    if (this.#kept.push(file) < 2 * this.#limit) return;
    this.#kept = this.first();
    this.#last = this.#kept.at(-1);
  }

  /** The first files, in the order of their names. */
  first(): Dirent[] {
    return sortedByName(this.#kept).slice(0, this.#limit);
  }
}

function isVisiblePath(path: string): boolean {
  return (
    !path.includes("\\") && path.split("/").every((name) => name !== "" && !isHiddenName(name))
  );
}

function below(directory: string, name: string): string {
  return directory === "" ? name : `${directory}/${name}`;
}

function deskFile(root: string, directory: string, name: string): DeskFile {
  const path = below(directory, name);
  return { name, path, absolutePath: join(root, path) };
}

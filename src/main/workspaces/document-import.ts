import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  readlink,
  realpath,
  rm,
  stat,
  symlink,
} from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve, sep } from "node:path";
import { isDocumentEntry } from "@kyr/harness/added-files.ts";
import { isDeniedRead } from "@kyr/harness/sandbox/manifest.ts";
import { comparableName, isInside, unlessCode, unlessMissing } from "@kyr/node-kit/files.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";

/**
 * Workspaces of hand-picked documents. The documents stay where they are: the folder of the job
 * holds one link to each, and nobody but this module writes into it.
 */

/** Where documents may come from, and where the workspaces lie. */
export interface DocumentImportContext {
  /** The folder of all these workspaces. */
  addedFilesParent: string;
  /** Whether a folder is a workspace of linked documents. */
  isLinkedRoot(root: string): boolean;
  /** The app's own data, of which nothing can be added. */
  harnessHome: string;
  /** The paths that may not be read, as they are now. */
  deniedReads(): readonly string[];
}

export interface ImportedDocuments {
  workspaceRoot: string;
  /** The link's name for each different document of the request, in its order. */
  fileNames: string[];
}

const READ_ONLY = 0o555;
const WRITABLE = 0o755;

/**
 * Serializes changes per folder, because each change makes the folder read-only again when it ends.
 */
const changes = new KeyedQueue();

/**
 * Returns the real paths of the documents, without duplicates. Throws if any of them can't be
 * added.
 */
export async function checkDocuments(
  context: DocumentImportContext,
  sourcePaths: readonly string[],
  { forExistingJob }: { forExistingJob: boolean },
): Promise<string[]> {
  if (sourcePaths.length === 0) throw new Error("nothing was dropped");
  const home = await unlessMissing(realpath(context.harnessHome));
  const documents = new Set<string>();
  for (const path of sourcePaths) {
    await assertFile(path, forExistingJob);
    const real = await realpath(path);
    if (home !== null && isInside(real, home)) {
      throw new Error(
        `${basename(path)} is part of the app's own data and cannot be added as a document`,
      );
    }
    if (isDeniedRead(real, context.deniedReads())) {
      throw new Error(
        `${basename(path)} is in a location Tessary keeps from its tools and cannot be added as a document`,
      );
    }
    documents.add(real);
  }
  return [...documents];
}

async function assertFile(path: string, forExistingJob: boolean): Promise<void> {
  if (!isAbsolute(path)) throw new Error(`dropped path is not absolute: ${path}`);
  const found = await stat(path);
  if (found.isFile()) return;
  if (!found.isDirectory()) throw new Error(`${path} is neither a file nor a folder`);
  const name = basename(path);
  throw new Error(
    forExistingJob
      ? `${name} is a folder, and this task works on documents. Start a new task to work in a folder.`
      : `${name} is a folder — choose it as the workspace instead of dropping it`,
  );
}

/** Makes a workspace for a new job on these documents. */
export async function createFilesModeWorkspace(
  context: DocumentImportContext,
  sourcePaths: readonly string[],
): Promise<ImportedDocuments> {
  const documents = await checkDocuments(context, sourcePaths, { forExistingJob: false });
  const root = await mintAddedFilesDirectory(context.addedFilesParent);
  try {
    return await linkInto(root, documents);
  } catch (error) {
    await removeFilesModeWorkspace(root);
    throw error;
  }
}

/** Adds documents to the workspace of a job. Those that are there already keep their names. */
export async function importDroppedDocuments(
  context: DocumentImportContext,
  sourcePaths: readonly string[],
  workspaceRoot: string,
): Promise<ImportedDocuments> {
  if (!context.isLinkedRoot(workspaceRoot)) {
    throw new Error(
      `This task works in the folder ${workspaceRoot}, so a document cannot be added to it on its own. Put the document in that folder instead.`,
    );
  }
  return changes.run(resolve(workspaceRoot), async () => {
    const documents = await checkDocuments(context, sourcePaths, { forExistingJob: true });
    return linkInto(workspaceRoot, documents);
  });
}

/** Removes a workspace with its links. The documents stay. */
export function removeFilesModeWorkspace(root: string): Promise<void> {
  return changes.run(resolve(root), async () => {
    if ((await unlessMissing(chmod(root, WRITABLE))) === null) return;
    await rm(root, { recursive: true, force: true });
  });
}

async function mintAddedFilesDirectory(addedFilesParent: string): Promise<string> {
  await mkdir(addedFilesParent, { recursive: true });
  const root = await realpath(await mkdtemp(join(addedFilesParent, "job-")));
  await chmod(root, READ_ONLY);
  return root;
}

async function linkInto(root: string, documents: readonly string[]): Promise<ImportedDocuments> {
  const { taken, nameByTarget } = await existingLinks(root);
  await chmod(root, WRITABLE);
  try {
    for (const document of documents) {
      if (nameByTarget.has(document)) continue;
      const name = freeName(document, taken);
      await symlink(document, join(root, name));
      taken.add(comparableName(name));
      nameByTarget.set(document, name);
    }
  } finally {
    await chmod(root, READ_ONLY);
  }
  return {
    workspaceRoot: root,
    fileNames: documents.map((document) => nameByTarget.get(document)!),
  };
}

/**
 * The links of a workspace. They were made with the documents' real paths, so the documents need not be
 * asked: they can be gone, or lie on a drive that doesn't answer. What is no link only reserves its name.
 */
async function existingLinks(root: string) {
  const taken = new Set<string>();
  const nameByTarget = new Map<string, string>();
  for (const name of (await readdir(root)).filter(isDocumentEntry)) {
    taken.add(comparableName(name));
    const target = await unlessCode(readlink(join(root, name)), "EINVAL");
    if (target !== null) nameByTarget.set(target, name);
  }
  return { taken, nameByTarget };
}

/** The document's own name, or that and as many of its folders as it takes to tell it apart. */
function freeName(document: string, taken: ReadonlySet<string>): string {
  const ownName = basename(document);
  const fileName = ownName.replace(/^\.+/, "");
  if (fileName === "") throw new Error(`${ownName} has no name to add it under`);
  const dot = fileName.lastIndexOf(".");
  const [stem, extension] =
    dot < 0 ? [fileName, ""] : [fileName.slice(0, dot), fileName.slice(dot)];
  const folders = dirname(document).split(sep).filter(Boolean);
  const longerNames = folders.map(
    (_, index) => `${stem} (${folders.slice(-1 - index).join(" - ")})${extension}`,
  );
  const free = [fileName, ...longerNames].find((name) => !taken.has(comparableName(name)));
  if (free !== undefined) return free;
  throw new Error(
    `${fileName} cannot be added under a name of its own: every name its folders give it is taken`,
  );
}

import { lstat, readdir, readlink, realpath, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { markOutsideWorkspace } from "@kyr/desktop-protocol/ipc-errors.ts";
import { isDocumentEntry } from "@kyr/harness/added-files.ts";
import { unlessCode, unlessMissing } from "@kyr/node-kit/files.ts";
import { folderState } from "@kyr/node-kit/folder-state.ts";
import { pathOnDisk } from "@kyr/node-kit/path-on-disk.ts";

/**
 * Paths in a folder that holds nothing but links to hand-picked documents. A document can be named
 * by its link or by where it lies itself; what is read and written is always the document.
 */

export interface LinkedEntry {
  link: string;
  /** The document's real path; null when the folder has no such link. */
  target: string | null;
}

/** There is a link, but its document was moved or deleted. The entry's target is where it lay. */
class DocumentGoneError extends Error {
  readonly entry: LinkedEntry;

  constructor(entry: LinkedEntry) {
    super(`the document ${basename(entry.link)} links to is gone: ${entry.target}`);
    this.entry = entry;
  }
}

/** The document to read. */
export async function resolveLinkedDocument(root: string, subpath: string): Promise<string> {
  const { link, target } = await resolveLinkedEntry(root, subpath);
  if (target !== null) return target;
  throw Object.assign(new Error(`no such document: ${link}`), { code: "ENOENT" });
}

/** The document to replace, wherever it lies. One that is gone can be written to where it lay. */
export async function resolveLinkedWrite(root: string, subpath: string): Promise<string> {
  const { link, target } = await resolveLinkedEntry(root, subpath).catch((error) => {
    if (error instanceof DocumentGoneError) return error.entry;
    throw error;
  });
  if (target !== null) return target;
  throw new Error(
    `${link} cannot be created: a files-mode working directory is read-only, and a new file goes in scratch`,
  );
}

export async function resolveLinkedEntry(root: string, subpath: string): Promise<LinkedEntry> {
  const link = await linkNamedBy(resolve(root), subpath);
  if (link === undefined) {
    throw markOutsideWorkspace(
      new Error(`a files-mode working directory holds only its documents, not "${subpath}"`),
    );
  }
  const entry = await unlessCode(lstat(link), "ENOENT");
  if (!entry) return { link, target: null };
  if (!entry.isSymbolicLink()) {
    throw new Error(
      `${link} was not added as a document; a files-mode working directory holds nothing else`,
    );
  }
  const target = await unlessCode(realpath(link), "ENOENT");
  if (target === null) {
    throw new DocumentGoneError({ link, target: await textOf(link) });
  }
  if (!(await stat(target)).isFile()) {
    throw new Error(`${link} links to ${target}, which is not a file`);
  }
  return { link, target };
}

async function linkNamedBy(folder: string, subpath: string): Promise<string | undefined> {
  const realFolder = await realpath(folder);
  const path = resolve(folder, subpath);
  const parent = dirname(path);
  if (path !== folder && (parent === folder || parent === realFolder)) {
    return pathOnDisk(join(folder, basename(path)));
  }
  return isAbsolute(subpath) ? linkToDocument(folder, await pathOnDisk(path)) : undefined;
}

/**
 * The link to the document at this absolute path. A missing document is matched by the link's
 * stored target.
 */
async function linkToDocument(folder: string, path: string): Promise<string | undefined> {
  const real = await unlessMissing(realpath(path));
  const entries = await readdir(folder, { withFileTypes: true });
  const links = entries
    .filter((entry) => entry.isSymbolicLink() && isDocumentEntry(entry.name))
    .map(({ name }) => join(folder, name));
  // All at once, because each one on a drive that is gone takes a while.
  const targets = await Promise.all(
    links.map((link) => (real === null ? unlessMissing(textOf(link)) : realpathIfAnswering(link))),
  );
  return links[targets.indexOf(real ?? path)];
}

async function realpathIfAnswering(link: string): Promise<string | null> {
  return (await folderState(link)) === "silent" ? null : unlessMissing(realpath(link));
}

async function textOf(link: string): Promise<string> {
  return resolve(dirname(link), await readlink(link));
}

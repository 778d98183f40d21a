import { lstat, realpath } from "node:fs/promises";
import { resolve } from "node:path";
import { markOutsideWorkspace } from "@kyr/desktop-protocol/ipc-errors.ts";
import { isInside, unlessCode } from "@kyr/node-kit/files.ts";
import { pathOnDisk } from "@kyr/node-kit/path-on-disk.ts";
import { createWorkdir } from "@kyr/runtime-contract/workdir.ts";

/**
 * Resolves paths below a folder that a job may access. Each is checked twice, as written and with
 * its links resolved. It is returned with its links, in the spelling of the disk.
 */

/** The path of something that exists. */
export async function resolveUnderRoot(root: string, subpath: string): Promise<string> {
  const { path, realRoot } = await resolveAsWritten(root, subpath);
  if (!isInside(await realpath(path), realRoot)) throw escapesByLink(subpath);
  return path;
}

/** Resolves a path that may not exist yet, including its parent folders. */
export async function resolveUnderRootAllowingMissing(
  root: string,
  subpath: string,
): Promise<string> {
  const { path, realRoot } = await resolveAsWritten(root, subpath);
  const isThere = (await unlessCode(lstat(path), "ENOENT")) !== null;
  const real = isThere
    ? await unlessCode(realpath(path), "ENOENT")
    : await createWorkdir(root).resolveForWrite(path);
  if (real === null) {
    throw escapesByLink(`${subpath} (dangling — its target cannot be resolved)`);
  }
  if (!isInside(real, realRoot)) throw escapesByLink(subpath);
  return path;
}

/**
 * Resolves a subpath without resolving its links. An absolute one may also start with the root's real
 * path.
 */
async function resolveAsWritten(root: string, subpath: string) {
  const folder = resolve(root);
  const realRoot = await realpath(folder);
  const path = resolve(folder, subpath);
  if (!isInside(path, folder) && !isInside(path, realRoot)) {
    throw markOutsideWorkspace(new Error(`path escapes agent root: ${subpath}`));
  }
  return { path: await pathOnDisk(path), realRoot };
}

function escapesByLink(subpath: string): Error {
  return markOutsideWorkspace(new Error(`path escapes agent root via symlink: ${subpath}`));
}

import { lstatSync } from "node:fs";
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { realpathDeepest, realpathIfPresent } from "@kyr/node-kit/files.ts";
import { removeTree } from "@kyr/node-kit/remove-tree.ts";

/**
 * Folders for jobs that are started without one. Each is a direct child of one parent folder, with
 * a marker file beside it that proves that the app created it.
 */

const PREFIX = "job-";
/** The only record that a workspace is the sample job's. */
const SAMPLE_PREFIX = "job-sample-";

/** Makes an empty workspace and returns its real path. */
export async function createManagedWorkspace(
  parent: string,
  sampleAgreement = false,
): Promise<string> {
  await mkdir(parent, { recursive: true });
  const realParent = await realpath(parent);
  const prefix = sampleAgreement ? SAMPLE_PREFIX : PREFIX;
  const root = await realpath(await mkdtemp(join(realParent, prefix)));
  try {
    const marker = ownerMarker(root, realParent);
    await writeFile(marker, "managed workspace\n", { flag: "wx", mode: 0o600 });
  } catch (error) {
    await rm(root, { recursive: true, force: true });
    throw error;
  }
  return root;
}

/**
 * Returns a test for whether a path is a managed workspace in this parent, which may not exist yet.
 */
export function managedWorkspaceMatcher(parent: string): (root: string) => boolean {
  const writtenParent = resolve(parent);
  let realParent: string | undefined;
  return (root) => {
    const path = resolve(root);
    if (!basename(path).startsWith(PREFIX)) return false;
    realParent ??= realpathIfPresent(writtenParent);
    if (realParent === undefined) return false;
    // First, because the folder may be anywhere, also on a share that doesn't answer.
    if (!isRegularFile(ownerMarker(path, realParent))) return false;
    const folder = dirname(path);
    return (
      folder === writtenParent || folder === realParent || realpathDeepest(folder) === realParent
    );
  };
}

/**
 * Removes a managed workspace, and refuses any other folder. Also completes an interrupted removal.
 */
export async function removeManagedWorkspace(root: string, parent: string): Promise<void> {
  if (!managedWorkspaceMatcher(parent)(root)) {
    throw new Error(
      `refusing to remove a workspace outside the app's managed workspace directory: ${root}`,
    );
  }
  const marker = ownerMarker(root, await realpath(parent));
  await removeTree(root);
  // Last, so that a removal that was cut short can be done again.
  await rm(marker, { force: true });
}

/** The marker file of a workspace. `parent` is the real path of the folder that both lie in. */
export function ownerMarker(root: string, parent: string): string {
  return join(parent, `.${basename(resolve(root))}.managed`);
}

function isRegularFile(path: string): boolean {
  try {
    return lstatSync(path).isFile();
  } catch {
    return false;
  }
}

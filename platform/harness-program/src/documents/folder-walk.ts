import { readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { isHiddenName } from "@kyr/agent-protocol/documents.ts";
import { isDeniedRead } from "@kyr/harness/sandbox/manifest.ts";
import { isInside } from "@kyr/node-kit/files.ts";
import { driveTest, folderState } from "@kyr/node-kit/folder-state.ts";

/** A file or folder, where it is and what the agent and its citations call it. */
export interface FoundFile {
  /** The real path, with all links resolved. */
  path: string;
  /** Relative to the job's folder, or absolute when it lies elsewhere. */
  name: string;
}

/** What a walk through a folder finds. */
export interface WalkedFile extends FoundFile {
  /** It lies in a folder that a link leads to. */
  isLinked?: boolean;
  /** Why nobody has looked into this folder or link, worded to complete a sentence. */
  obstacle?: string;
}

/** The state of a walk through a folder. */
interface Walk {
  /** The folder itself, then those that links lead to. */
  readonly roots: FoundFile[];
  /** The real paths of the folders that were looked into. Links can lead in circles. */
  readonly visited: Set<string>;
  /** Whether a folder of this name may be a drive of its own, which may not answer. */
  readonly mayBeDrive: (name: string) => boolean;
  /** The places that may not be read. */
  readonly closedPlaces: readonly string[];
}

/**
 * Every file below a folder, in the order of their names, or the one file that was named. Hidden
 * files are left out, as are those in `closedPlaces` and those with a second name there. The folders that
 * links lead to come last, so that the folder's own files count first when there are too many. A link to a
 * folder above it is not followed: it may lead to the whole disk.
 */
export async function* walkFolder(
  start: FoundFile,
  closedPlaces: readonly string[],
  isHardLink: (path: string) => Promise<boolean>,
): AsyncGenerator<WalkedFile> {
  if ((await stat(start.path)).isFile()) {
    yield start;
    return;
  }
  const walk: Walk = {
    roots: [start],
    visited: new Set(),
    mayBeDrive: driveTest(),
    closedPlaces,
  };
  for (const root of walk.roots) {
    // The deny check visits every denied place, so skip it for folders that contain none.
    const isGuarded = closedPlaces.some((place) =>
      isInside(place.replace(/\*.*$/s, ""), root.path),
    );
    for await (const file of filesIn(root, isGuarded, walk)) {
      if (!file.obstacle && (await isHardLink(file.path))) continue;
      yield root === start ? file : { ...file, isLinked: true };
    }
  }
}

/** With `isGuarded`, places that may not be read can lie in the folder. */
async function* filesIn(
  folder: FoundFile,
  isGuarded: boolean,
  walk: Walk,
): AsyncGenerator<WalkedFile> {
  if (walk.visited.has(folder.path)) return;
  walk.visited.add(folder.path);
  const entries = await readdir(folder.path, { withFileTypes: true }).catch(() => undefined);
  if (!entries) {
    yield { ...folder, obstacle: "it can't be opened" };
    return;
  }
  const shown = entries
    .filter(({ name }) => !isHiddenName(name))
    .sort((a, b) => a.name.localeCompare(b.name));
  // All at once, because each one on a drive that is gone takes a while.
  const targets = await Promise.all(
    shown.map((entry) => {
      const path = join(folder.path, entry.name);
      if (entry.isSymbolicLink()) return linkTarget(path);
      return entry.isDirectory() && walk.mayBeDrive(entry.name) ? folderState(path) : undefined;
    }),
  );
  for (const [index, entry] of shown.entries()) {
    const name = join(folder.name, entry.name);
    const path = join(folder.path, entry.name);
    const target = targets[index];
    if (target === "silent") {
      yield { path, name, obstacle: "its drive doesn't answer" };
    } else if (typeof target === "object") {
      if (isDeniedRead(target.path, walk.closedPlaces)) continue;
      if (!target.isFolder) yield { path: target.path, name };
      else if (walk.visited.has(target.path)) continue;
      else if (isInside(path, target.path)) yield { path, name, obstacle: LEADS_UP };
      else walk.roots.push({ path: target.path, name });
    } else if (entry.isDirectory()) {
      if (isGuarded && isDeniedRead(path, walk.closedPlaces)) continue;
      yield* filesIn({ path, name }, isGuarded, walk);
    } else if (entry.isFile()) {
      // The folder of a plain file has been checked, so only the file itself may be a closed place.
      if (!isGuarded || !walk.closedPlaces.includes(path)) yield { path, name };
    }
  }
}

const LEADS_UP = "it leads to a folder above; search that by its name";

interface Target {
  path: string;
  isFolder: boolean;
}

/**
 * The file or folder that a link leads to; undefined when it leads nowhere, or to a device. On a drive
 * that doesn't answer, any further call would keep one of the few threads that read all files.
 */
export async function linkTarget(link: string): Promise<Target | "silent" | undefined> {
  if ((await folderState(link)) === "silent") return "silent";
  try {
    const path = await realpath(link);
    const stats = await stat(path);
    const isFolder = stats.isDirectory();
    return isFolder || stats.isFile() ? { path, isFolder } : undefined;
  } catch {
    return undefined;
  }
}

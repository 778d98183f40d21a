import { readdirSync, realpathSync, statSync } from "node:fs";
import { basename, join, relative, sep } from "node:path";
import { isInside, isMissing, realpathIfPresent } from "@kyr/node-kit/files.ts";
import type { Source } from "./source.ts";

type Layout = Pick<Source, "folder" | "depth" | "isSessionName">;

/** The paths of a source's session files. Links to folders are not followed, so no walk can loop. */
export function sessionFiles(
  { folder, depth, isSessionName }: Layout,
  onUnreadable: (folder: string, error: unknown) => void = () => {},
): string[] {
  const walk = (path: string, levels: number): string[] => {
    try {
      return readdirSync(path, { withFileTypes: true }).flatMap((entry) => {
        const child = join(path, entry.name);
        if (levels > 0) return entry.isDirectory() ? walk(child, levels - 1) : [];
        return isSessionName(entry.name) ? child : [];
      });
    } catch (error) {
      if (!isMissing(error)) onUnreadable(path, error);
      return [];
    }
  };
  return walk(folder, depth);
}

/** The real path of a session file. Throws for any other file, wherever its links lead. */
export function requireSessionFile({ folder, depth, isSessionName }: Layout, file: string): string {
  const root = realpathIfPresent(folder);
  const path = realpathSync.native(file);
  const isSession =
    root !== undefined &&
    isInside(path, root) &&
    relative(root, path).split(sep).length === depth + 1 &&
    isSessionName(basename(path)) &&
    statSync(path).isFile();
  if (!isSession) throw new Error(`${file} is not one of the conversations in ${folder}.`);
  return path;
}

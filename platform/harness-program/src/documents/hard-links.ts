import { type BigIntStats, lstatSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isDeniedRead } from "@kyr/harness/sandbox/manifest.ts";

/**
 * Returns a test for whether a real path is another name of a file in one of the denied places. The
 * places are searched once, and only when a file with several names turns up.
 */
export function hardLinkTest(denied: readonly string[]): (path: string) => Promise<boolean> {
  let identities: Promise<Set<string>> | undefined;
  return async (path) => {
    const identity = sharedIdentity(statsOf(path));
    if (!identity) return false;
    identities ??= sharedIdentitiesIn(denied);
    return (await identities).has(identity);
  };
}

/** Synchronous, because a folder's walk calls it for every file. */
function statsOf(path: string): BigIntStats | undefined {
  try {
    return lstatSync(path, { bigint: true });
  } catch {
    return undefined;
  }
}

/** The device and inode of a file that has more than one name. */
function sharedIdentity(stats: BigIntStats | undefined): string | undefined {
  return stats?.isFile() && stats.nlink > 1n ? `${stats.dev}:${stats.ino}` : undefined;
}

async function sharedIdentitiesIn(denied: readonly string[]): Promise<Set<string>> {
  const identities = new Set<string>();
  const visit = async (path: string): Promise<void> => {
    const stats = statsOf(path);
    const identity = sharedIdentity(stats);
    if (identity) identities.add(identity);
    if (stats?.isDirectory()) for (const entry of await entriesOf(path)) await visit(entry);
  };
  for (const place of denied) for (const path of await pathsOf(place)) await visit(path);
  return identities;
}

/** Expands a path whose last segment may contain "*". */
async function pathsOf(place: string): Promise<string[]> {
  if (!place.includes("*")) return [place];
  return (await entriesOf(dirname(place))).filter((path) => isDeniedRead(path, [place]));
}

async function entriesOf(folder: string): Promise<string[]> {
  return (await readdir(folder).catch(() => [])).map((name) => join(folder, name));
}

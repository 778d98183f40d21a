import { readdir, readFile, realpath, rm, rmdir, stat } from "node:fs/promises";
import { basename, dirname, join, parse } from "node:path";
import { createFile } from "@kyr/node-kit/atomic-write.ts";
import { hasCode, readIfPresent, unlessCode, unlessMissing } from "@kyr/node-kit/files.ts";
import { leftByEndedProcesses } from "@kyr/node-kit/processes.ts";
import { CONTENT, ORIGIN } from "./copy-files.ts";

/** A document whose last edits an earlier run of the app could not save. Both paths are absolute. */
export interface RecoveredEdits {
  path: string;
  /** The file that holds the document with these edits. */
  copy: string;
}

/**
 * Moves the copies of runs that have ended beside their documents, or where that fails into the folder
 * of the copies. Never rejects: what can't be moved is left for the next start.
 */
export async function recoverCopies(folder: string): Promise<RecoveredEdits[]> {
  const recovered: RecoveredEdits[] = [];
  try {
    for (const run of await leftByEndedProcesses(folder)) {
      // Recovered documents lie here too, and the name of one may begin with a date.
      if (/^\d+$/.test(basename(run))) recovered.push(...(await recoverRun(folder, run)));
    }
  } catch (error) {
    console.error("[kept-edits] the copies of earlier runs can't be read", error);
  }
  return recovered;
}

async function recoverRun(folder: string, run: string): Promise<RecoveredEdits[]> {
  const recovered: RecoveredEdits[] = [];
  try {
    for (const name of await readdir(run)) {
      const edits = await recoverCopy(folder, join(run, name)).catch((error) => {
        console.error("[kept-edits] a copy is left for the next start", error);
      });
      if (edits) recovered.push(edits);
    }
    await unlessCode(rmdir(run), "ENOTEMPTY");
  } catch (error) {
    console.error("[kept-edits] the copies of an earlier run can't be read", error);
  }
  return recovered;
}

/** Resolves to nothing when the document has the same content by now. */
async function recoverCopy(folder: string, place: string): Promise<RecoveredEdits | undefined> {
  const bytes = await readIfPresent(join(place, CONTENT));
  const origin = bytes && (await readFile(join(place, ORIGIN), "utf8"));
  // The folder of a task with picked documents holds only links to them.
  const path = origin && ((await unlessMissing(realpath(origin))) ?? origin);
  const isNeeded = path && !(await unlessMissing(readFile(path)))?.equals(bytes);
  const copy = isNeeded
    ? await createBeside(path, path, bytes).catch(() =>
        createBeside(join(folder, parse(path).base), path, bytes),
      )
    : undefined;
  await rm(place, { recursive: true, force: true });
  return path && copy ? { path, copy } : undefined;
}

/**
 * Creates a file with the first free name like "notes (unsaved edits 2).md", which the same people can
 * read as the document.
 */
async function createBeside(path: string, document: string, bytes: Uint8Array): Promise<string> {
  const { name, ext } = parse(path);
  const mode = (await unlessMissing(stat(document)))?.mode ?? 0o600;
  for (let count = 1; ; count++) {
    const suffix = count === 1 ? "" : ` ${count}`;
    const copy = join(dirname(path), `${name} (unsaved edits${suffix})${ext}`);
    try {
      await createFile(copy, bytes, { mode: (mode & 0o777) | 0o600 });
      return copy;
    } catch (error) {
      if (!hasCode(error, "EEXIST")) throw error;
    }
  }
}

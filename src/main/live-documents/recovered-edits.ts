import { readdir, readFile, rm, rmdir, stat } from "node:fs/promises";
import { basename, dirname, join, parse } from "node:path";
import { createFile, MAX_NAME_BYTES } from "@kyr/node-kit/atomic-write.ts";
import { hasCode, readIfPresent, unlessCode, unlessMissing } from "@kyr/node-kit/files.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import { leftByEndedProcesses } from "@kyr/node-kit/processes.ts";
import { CONTENT, ORIGIN, WORKSPACE } from "./copy-files.ts";

/** A document whose last edits an earlier run of the app could not save. Both paths are absolute. */
export interface RecoveredEdits {
  path: string;
  /** The file that holds the document with these edits. */
  copy: string;
}

/** The path at which to write a workspace's file, which may be missing. Rejects for one outside. */
export type ResolveWritePath = (root: string, path: string) => Promise<string>;

/**
 * Moves the copies of runs that have ended beside their documents, or where that fails into the folder
 * of the copies. Never rejects: what can't be moved is left for the next start.
 */
export async function recoverCopies(
  folder: string,
  resolveWritePath: ResolveWritePath,
): Promise<RecoveredEdits[]> {
  const recovered: RecoveredEdits[] = [];
  try {
    for (const run of await leftByEndedProcesses(folder)) {
      // Recovered documents lie here too, and the name of one may begin with a date.
      if (/^\d+$/.test(basename(run)))
        recovered.push(...(await recoverRun(folder, run, resolveWritePath)));
    }
  } catch (error) {
    console.error("[kept-edits] the copies of earlier runs can't be read", error);
  }
  return recovered;
}

async function recoverRun(
  folder: string,
  run: string,
  resolveWritePath: ResolveWritePath,
): Promise<RecoveredEdits[]> {
  const recovered: RecoveredEdits[] = [];
  try {
    for (const name of await readdir(run)) {
      const edits = await recoverCopy(folder, join(run, name), resolveWritePath).catch((error) => {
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
async function recoverCopy(
  folder: string,
  place: string,
  resolveWritePath: ResolveWritePath,
): Promise<RecoveredEdits | undefined> {
  const bytes = await readIfPresent(join(place, CONTENT));
  const edits = bytes && (await recoverContent(folder, place, bytes, resolveWritePath));
  await rm(place, { recursive: true, force: true });
  return edits ?? undefined;
}

async function recoverContent(
  folder: string,
  place: string,
  bytes: Buffer,
  resolveWritePath: ResolveWritePath,
): Promise<RecoveredEdits | undefined> {
  const origin = await readFile(join(place, ORIGIN), "utf8");
  // Earlier versions kept the real path alone.
  const root = (await unlessMissing(readFile(join(place, WORKSPACE), "utf8"))) ?? dirname(origin);
  const inFolder = join(folder, basename(origin));
  // An agent may have put a link in the document's place, to have the copy written elsewhere.
  const path = await assertAnswers(origin)
    .then(() => resolveWritePath(root, origin))
    .catch(() => undefined);
  if (path === undefined)
    return { path: origin, copy: await createBeside(inFolder, inFolder, bytes) };
  if ((await unlessMissing(readFile(path)))?.equals(bytes)) return undefined;
  const copy = await createBeside(path, path, bytes).catch(() =>
    createBeside(inFolder, path, bytes),
  );
  return { path, copy };
}

/**
 * Creates a file with the first free name like "notes (unsaved edits 2).md", which the same people can
 * read as the document.
 */
export async function createBeside(
  path: string,
  document: string,
  bytes: Uint8Array,
): Promise<string> {
  const { name, ext } = parse(path);
  const mode = (await unlessMissing(stat(document)))?.mode ?? 0o600;
  for (let count = 1; ; count++) {
    const ending = ` (unsaved edits${count === 1 ? "" : ` ${count}`})${ext}`;
    const copy = join(dirname(path), fileNameOf(name, ending));
    try {
      await createFile(copy, bytes, { mode: (mode & 0o777) | 0o600 });
      return copy;
    } catch (error) {
      if (!hasCode(error, "EEXIST")) throw error;
    }
  }
}

/** Shortens a name that leaves no room for its ending, by whole characters. */
function fileNameOf(name: string, ending: string): string {
  const room = MAX_NAME_BYTES - Buffer.byteLength(ending);
  let start = "";
  for (const { segment } of new Intl.Segmenter().segment(name)) {
    if (Buffer.byteLength(start + segment) > room) break;
    start += segment;
  }
  return start + ending;
}

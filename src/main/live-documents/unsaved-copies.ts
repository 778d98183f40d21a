import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rm, rmdir, writeFile } from "node:fs/promises";
import { dirname, join, parse } from "node:path";
import { atomicWrite, createFile } from "@kyr/node-kit/atomic-write.ts";
import { hasCode, readIfPresent, unlessCode, unlessMissing } from "@kyr/node-kit/files.ts";
import { leftByEndedProcesses } from "@kyr/node-kit/processes.ts";

/** A document whose last edits an earlier run of the app could not save. Both paths are absolute. */
export interface RecoveredEdits {
  path: string;
  /** The file that holds the document with these edits. */
  copy: string;
}

/** Copies of documents whose edits could not be saved, which outlive a crash or a forced end. */
export interface UnsavedCopies {
  /** Keeps the document as its editor holds it now, in place of an earlier copy. */
  keep(path: string, bytes: Uint8Array): Promise<void>;
  /** Removes the document's copy: its edits are saved. */
  drop(path: string): Promise<void>;
  /** Removes the copies of all documents: their edits are saved or given up. */
  dropAll(): Promise<void>;
  /** Leaves the copies kept so far to the next start, because their editors may be gone. */
  release(): void;
  /**
   * Moves the copies of runs that have ended beside their documents, or where that fails into the
   * folder of the copies. Later calls resolve to the same list.
   */
  recover(): Promise<readonly RecoveredEdits[]>;
}

const ORIGIN = "origin.txt";
const CONTENT = "content";

/** Every running app has a folder of its own in `folder`, named by its process id. */
export function createUnsavedCopies(folder: string): UnsavedCopies {
  const ownFolder = join(folder, String(process.pid));
  const kept = new Set<string>();
  let recovered: Promise<RecoveredEdits[]> | undefined;

  async function remove(key: string): Promise<void> {
    if (kept.delete(key)) await rm(join(ownFolder, key), { recursive: true, force: true });
  }

  return {
    async keep(path, bytes) {
      const key = keyOf(path);
      kept.add(key);
      const place = join(ownFolder, key);
      await mkdir(place, { recursive: true });
      await writeFile(join(place, ORIGIN), path);
      await atomicWrite(join(place, CONTENT), bytes);
    },
    drop: (path) => remove(keyOf(path)),
    async dropAll() {
      await Promise.all([...kept].map(remove));
    },
    release: () => kept.clear(),
    recover() {
      recovered ??= recoverFrom(folder).catch((error) => {
        console.error("[unsaved-copies] the copies of earlier runs can't be read", error);
        return [];
      });
      return recovered;
    },
  };
}

/** macOS disks ignore case, and documents are then known by their lower-cased path. */
function keyOf(path: string): string {
  const name = process.platform === "darwin" ? path.toLowerCase() : path;
  return createHash("sha256").update(name).digest("hex");
}

async function recoverFrom(folder: string): Promise<RecoveredEdits[]> {
  const recovered: RecoveredEdits[] = [];
  for (const run of await leftByEndedProcesses(folder)) {
    for (const key of await readdir(run)) {
      const edits = await recoverCopy(folder, join(run, key)).catch((error) => {
        console.error("[unsaved-copies] a copy is left for the next start", error);
      });
      if (edits) recovered.push(edits);
    }
    await unlessCode(rmdir(run), "ENOTEMPTY");
  }
  return recovered;
}

/** Resolves to nothing when the document has the same content by now. */
async function recoverCopy(folder: string, place: string): Promise<RecoveredEdits | undefined> {
  const bytes = await readIfPresent(join(place, CONTENT));
  const path = bytes && (await readFile(join(place, ORIGIN), "utf8"));
  const isNeeded = path && !(await unlessMissing(readFile(path)))?.equals(bytes);
  const copy = isNeeded
    ? await createBeside(path, bytes).catch(() =>
        createBeside(join(folder, parse(path).base), bytes),
      )
    : undefined;
  await rm(place, { recursive: true, force: true });
  return path && copy ? { path, copy } : undefined;
}

/** Creates a file with the first free name like "notes (unsaved edits 2).md". */
async function createBeside(path: string, bytes: Uint8Array): Promise<string> {
  const { name, ext } = parse(path);
  for (let count = 1; ; count++) {
    const suffix = count === 1 ? "" : ` ${count}`;
    const copy = join(dirname(path), `${name} (unsaved edits${suffix})${ext}`);
    try {
      await createFile(copy, bytes, { copyOf: path });
      return copy;
    } catch (error) {
      if (!hasCode(error, "EEXIST")) throw error;
    }
  }
}

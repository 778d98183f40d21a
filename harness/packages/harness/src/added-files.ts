import { dirname, resolve } from "node:path";
import { realpathIfPresent } from "@kyr/node-kit/files.ts";

/**
 * A job that was started from hand-picked documents works in a folder of its own, directly below
 * the harness home's folder for such jobs. It holds nothing but one link for each document.
 */

/** Whether a job's folder is one of these. */
export function isFilesModeWorkdir(workdir: string, addedFilesDir: string): boolean {
  const parent = dirname(resolve(workdir));
  if (parent === resolve(addedFilesDir)) return true;
  const real = realpathIfPresent(parent);
  return real !== undefined && real === realpathIfPresent(addedFilesDir);
}

/**
 * The same test for many folders. It accesses the disk once, then judges each folder by its name.
 */
export function filesModeWorkdirMatcher(addedFilesDir: string): (workdir: string) => boolean {
  let real: string | undefined;
  return (workdir) => {
    const parent = dirname(resolve(workdir));
    if (parent === resolve(addedFilesDir)) return true;
    real ??= realpathIfPresent(addedFilesDir);
    return parent === real;
  };
}

/** Whether an entry of such a folder can be a document: hidden ones belong to the system. */
export function isDocumentEntry(name: string): boolean {
  return !name.startsWith(".");
}

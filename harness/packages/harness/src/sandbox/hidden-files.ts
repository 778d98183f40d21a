import { sep } from "node:path";
import { isDocumentEntry } from "../added-files.ts";

/**
 * Whether a path, relative to a job's folder, is hidden. Shells, editors and version control execute
 * some hidden files, so writing one amounts to running code.
 */
export function isHidden(path: string): boolean {
  return !path.split(sep).every(isDocumentEntry);
}

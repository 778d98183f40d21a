import { readFile, stat } from "node:fs/promises";

/** What a file operation answers, or null when it finds nothing at its path. */
export async function unlessMissing<T>(operation: Promise<T>): Promise<T | null> {
  try {
    return await operation;
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** The file's bytes, or null when there is no such file. */
export function readIfPresent(path: string): Promise<Buffer | null> {
  return unlessMissing(readFile(path));
}

/** Whether something (a link's target, for a link) stands at the path. */
export async function exists(path: string): Promise<boolean> {
  return (await unlessMissing(stat(path))) !== null;
}

/** Whether a file operation failed because there is nothing at its path. */
export function isMissing(error: unknown): boolean {
  return hasCode(error, "ENOENT") || hasCode(error, "ENOTDIR");
}

/** Whether a failure is the system error of this code, such as "EEXIST". */
export function hasCode(error: unknown, code: string): boolean {
  return error instanceof Error && "code" in error && error.code === code;
}

import { realpathSync, statSync } from "node:fs";
import { access, constants, open, readFile, stat } from "node:fs/promises";
import { basename, dirname, join, sep } from "node:path";

/** How a file operation fails when there is nothing at its path. */
const MISSING = ["ENOENT", "ENOTDIR"];

/** How a network drive that is gone answers, if it does. */
const DRIVE_IS_GONE = ["ENOTCONN", "ESTALE", "EHOSTDOWN", "ETIMEDOUT"];

/**
 * How a file operation fails at a place that can't be looked at, while others can. A name that is too long
 * is among them because an answer can cite any name.
 */
const UNREACHABLE = [...MISSING, "ELOOP", "EACCES", "EPERM", "ENAMETOOLONG", ...DRIVE_IS_GONE];

/** The result of a file operation, or null when it finds nothing at its path. */
export function unlessMissing<T>(operation: Promise<T>): Promise<T | null> {
  return unlessCode(operation, ...MISSING);
}

/** The result of a file operation, or null when its place can't be looked at. */
export function unlessUnreachable<T>(operation: Promise<T>): Promise<T | null> {
  return unlessCode(operation, ...UNREACHABLE);
}

/** The result of a file operation, or null when it fails with one of these system errors. */
export async function unlessCode<T>(operation: Promise<T>, ...codes: string[]): Promise<T | null> {
  try {
    return await operation;
  } catch (error) {
    if (hasCode(error, ...codes)) return null;
    throw error;
  }
}

/** The path with every link resolved and as the disk spells it; undefined when nothing is there. */
export function realpathIfPresent(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch (error) {
    if (hasCode(error, "ENOENT")) return undefined;
    throw error;
  }
}

/** The real path of whatever part of the path exists, with the rest of it below. */
export function realpathDeepest(target: string): string {
  try {
    return realpathSync.native(target);
  } catch {
    const parent = dirname(target);
    return parent === target ? target : join(realpathDeepest(parent), basename(target));
  }
}

/** Whether an absolute path is the folder itself or lies below it, comparing the texts only. */
export function isInside(path: string, folder: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

/**
 * The bytes of a file that came from elsewhere. Reading a pipe or a device may never end, so only
 * regular files are read.
 */
export async function readRegularFile(path: string): Promise<Buffer> {
  // Without this flag, opening a pipe waits for its writer.
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    const stats = await file.stat();
    // Reading a folder fails with a system error that says so.
    if (stats.isFile() || stats.isDirectory()) return await file.readFile();
    throw new Error(`${basename(path)} is no regular file, so it can't be read.`);
  } finally {
    await file.close();
  }
}

/** The bytes of a regular file, or null when there is no such file. */
export function readIfPresent(path: string): Promise<Buffer | null> {
  return unlessMissing(readRegularFile(path));
}

/**
 * The text of a file that came from elsewhere; undefined when it can't be read. Only regular files
 * are opened: reading a pipe or a device may never end.
 */
export async function readTextIfFile(path: string): Promise<string | undefined> {
  try {
    return (await stat(path)).isFile() ? await readFile(path, "utf8") : undefined;
  } catch {
    return undefined;
  }
}

/** Whether anything exists at the path, following links. */
export async function exists(path: string): Promise<boolean> {
  return (await unlessMissing(stat(path))) !== null;
}

/** Whether the path leads to a folder, following links. False when it can't be examined. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/**
 * Whether an existing file is protected against writing. Ask before replacing one: its permissions
 * don't prevent renaming another file over it.
 */
export async function isReadOnly(path: string): Promise<boolean> {
  const stats = await unlessMissing(stat(path));
  if (!stats) return false;
  // The superuser passes every access check, so the permission bits are read too.
  if ((stats.mode & 0o222) === 0) return true;
  return (await unlessCode(access(path, constants.W_OK), "EACCES", "EROFS")) === null;
}

/** Whether a file operation failed because there is nothing at its path. */
export function isMissing(error: unknown): boolean {
  return hasCode(error, ...MISSING);
}

/** Whether a file operation failed because its place can't be looked at. */
export function isUnreachable(error: unknown): boolean {
  return hasCode(error, ...UNREACHABLE);
}

/** Whether a failure is one of these system errors, such as "EEXIST". */
export function hasCode(error: unknown, ...codes: string[]): boolean {
  return error instanceof Error && "code" in error && codes.some((code) => code === error.code);
}

/** Whether a file operation failed because the disk, or the person's part of it, is full. */
export function isDiskFull(error: unknown): boolean {
  return hasCode(error, "ENOSPC", "EDQUOT");
}

/** Normalises a name, so that names which some file systems treat as equal compare equal. */
export function comparableName(name: string): string {
  return name.normalize().toLowerCase();
}

import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { temporaryFolder } from "./temporary-folder.ts";

type Content = string | Uint8Array;

/** Writes a file, and creates the folders above it. */
export function putFile(path: string, content: Content): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

/** Writes files by their paths below a folder. */
export function putFiles(folder: string, files: Record<string, Content>): void {
  for (const [name, content] of Object.entries(files)) putFile(join(folder, name), content);
}

/** A new temporary folder that holds these files. */
export function folderOf(files: Record<string, Content>): string {
  const folder = temporaryFolder();
  putFiles(folder, files);
  return folder;
}

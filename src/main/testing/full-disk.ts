// Loaded into the app's process. It makes the disk of one folder full: what the app writes there goes to
// a device that is always full, so the error is the system's own.
import { promises } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { readIfPresent } from "@kyr/node-kit/files.ts";

/** Names a file with the path of the folder, which is there as long as the disk is full. */
const { TEST_FULL_DISK = "" } = process.env;

const { open, writeFile } = promises;

const pathsOfOpenFiles = new WeakMap<object, string>();

promises.open = async (path, ...options) => {
  const file = await open(path, ...options);
  pathsOfOpenFiles.set(file, String(path));
  return file;
};

promises.writeFile = async (target, ...content) => {
  const folder = (await readIfPresent(TEST_FULL_DISK))?.toString();
  const path = pathsOfOpenFiles.get(Object(target)) ?? String(target);
  const isFull = folder !== undefined && path.startsWith(folder);
  await writeFile(isFull ? "/dev/full" : target, ...content);
};
syncBuiltinESMExports();

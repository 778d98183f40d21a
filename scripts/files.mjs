import { readdirSync } from "node:fs";
import { join, posix } from "node:path";
import { fileURLToPath } from "node:url";

export const ROOT = fileURLToPath(new URL("..", import.meta.url));

/** What the project builds. */
const BUILT = ["out", "dist"];

/**
 * The project's own files whose names end in one of these ways, relative to the root.
 * @param {string[]} endings
 */
export function projectFiles(...endings) {
  return filesBelow("").filter((file) => endings.some((ending) => file.endsWith(ending)));
}

/**
 * @param {string} folder
 * @returns {string[]}
 */
function filesBelow(folder) {
  return readdirSync(join(ROOT, folder), { withFileTypes: true }).flatMap((entry) => {
    const path = posix.join(folder, entry.name);
    if (!entry.isDirectory()) return path;
    const isForeign = [".git", "node_modules"].includes(entry.name);
    return isForeign || BUILT.includes(path) ? [] : filesBelow(path);
  });
}

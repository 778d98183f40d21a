import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

export const ROOT = fileURLToPath(new URL("..", import.meta.url));

/**
 * The project's own files whose names match, relative to the root: those that git tracks and new ones
 * that it does not ignore.
 * @param {string[]} patterns
 */
export function projectFiles(...patterns) {
  const listed = execFileSync("git", ["ls-files", "-co", "--exclude-standard", ...patterns], {
    cwd: ROOT,
    encoding: "utf8",
    maxBuffer: 1 << 26,
  });
  return listed.split("\n").filter((file) => file && existsSync(join(ROOT, file)));
}

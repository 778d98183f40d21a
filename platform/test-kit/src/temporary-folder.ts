import { spawnSync } from "node:child_process";
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Names the folder of the whole test run, where there is one. */
export const FOLDERS_VARIABLE = "TESSARY_TEST_FOLDERS";

let root = process.env[FOLDERS_VARIABLE];

/** A new empty folder, by its real path. It is removed when the test run or the process ends. */
export function temporaryFolder(): string {
  root ??= createOwnRoot();
  return mkdtempSync(join(root, "folder-"));
}

export function createFoldersRoot(): string {
  return realpathSync(mkdtempSync(join(tmpdir(), "tessary-test-")));
}

export function removeFolders(path: string): void {
  // Some tests leave read-only folders, which only the superuser could empty.
  spawnSync("chmod", ["-R", "u+rwX", path]);
  rmSync(path, { recursive: true, force: true, maxRetries: 3 });
}

function createOwnRoot(): string {
  const created = createFoldersRoot();
  process.on("exit", () => removeFolders(created));
  return created;
}

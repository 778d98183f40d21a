import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

let root: string | undefined;

/** A new empty folder, by its real path. It is removed when the process ends. */
export function temporaryFolder(): string {
  root ??= createRoot();
  return mkdtempSync(join(root, "folder-"));
}

function createRoot(): string {
  const created = realpathSync(mkdtempSync(join(tmpdir(), "tessary-test-")));
  process.on("exit", () => rmSync(created, { recursive: true, force: true, maxRetries: 3 }));
  return created;
}

/*
 * Times listDesk on generated folders of empty PDFs, first against a bare recursive read of the
 * same tree, then on one large folder against a smaller one.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { listDesk } from "./desk.ts";

/** A folder of PDFs, spread evenly over some subfolders or lying loose. */
function deskOf(fileCount: number, folderCount: number): string {
  const root = temporaryFolder();
  for (let n = 0; n < fileCount; n++) {
    const folder = folderCount > 0 ? join(root, `Client ${n % folderCount}`) : root;
    // The first files have n below folderCount, so n % folderCount is n and each makes its own
    // folder: with 100 folders, file 99 makes "Client 99" and file 100 reuses "Client 0".
    if (n < folderCount) mkdirSync(folder);
    writeFileSync(join(folder, `Contract ${n}.pdf`), "");
  }
  return root;
}

async function readFolders(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) await readFolders(join(folder, entry.name));
  }
}

const stacked = deskOf(10_000, 100);
const loose = deskOf(10_000, 0);
const huge = deskOf(50_000, 0);

for (const [name, root] of Object.entries({ "in 100 folders": stacked, "in one folder": loose })) {
  await compare({
    name: `the desk of 10,000 files ${name} against a plain read of the folders`,
    limit: 2,
    subject: () => listDesk(root),
    baseline: () => readFolders(root),
    rounds: 15,
  });
}

// Both folders are flat, so no stacks are walked and the listings differ only in having five times
// the files.
await compare({
  name: "the desk of 50,000 files against that of 10,000",
  limit: 7,
  subject: () => listDesk(huge),
  baseline: () => listDesk(loose),
  baselineRuns: 5,
  rounds: 31,
});

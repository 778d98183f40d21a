import { execFile } from "node:child_process";
import { mkdirSync, watch } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { reportRatio } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import type { WatchDirectory } from "./directory-watches.ts";
import { SharedWatches } from "./fs-watch.ts";

const run = promisify(execFile);
const FOLDERS = 10_000;
const ROUNDS = 3;

/** The processor time that a piece of work took on the main thread, in all and at most without a pause. */
interface Load {
  busyMs: number;
  standstillMs: number;
}

async function loadOf(work: () => Promise<void>): Promise<Load> {
  const start = processorMs();
  let last = start;
  let standstillMs = 0;
  const endPause = () => {
    const now = processorMs();
    standstillMs = Math.max(standstillMs, now - last);
    last = now;
  };
  const pauses = setInterval(endPause, 1);
  await work();
  // A standstill is recorded when it is over.
  await sleep(20);
  clearInterval(pauses);
  return { busyMs: last - start, standstillMs };
}

function processorMs(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}

/** Opens the watch of a tree, and has another program delete the tree. */
async function openAndDelete(folders: number): Promise<{ opening: Load; deletion: Load }> {
  const root = temporaryFolder();
  for (let n = 0; n < folders; n++) {
    mkdirSync(join(root, "tree", `Client ${n % 100}`, `Matter ${n}`), { recursive: true });
  }
  let open = 0;
  const watchImpl: WatchDirectory = (directory, options, listener) => {
    const watcher = watch(directory, options, listener);
    watcher.on("close", () => open--);
    open++;
    return watcher;
  };
  let stop = () => {};
  const opening = await loadOf(async () => {
    await sleep(1);
    const watches = new SharedWatches({ watchImpl, nativeRecursiveWatch: false });
    stop = await watches.watch(root, () => {});
    while (open < folders) await sleep(5);
  });
  const deletion = await loadOf(async () => {
    await run("rm", ["-r", join(root, "tree")]);
    // The root stays watched, and so does the folder that holds it.
    while (open > 2) await sleep(5);
  });
  stop();
  return { opening, deletion };
}

/** The lightest of some rounds: the others were held up by what else the machine does. */
async function lightest(folders: number): Promise<{ opening: Load; deletion: Load }> {
  const least = { busyMs: Number.POSITIVE_INFINITY, standstillMs: Number.POSITIVE_INFINITY };
  const loads = { opening: { ...least }, deletion: { ...least } };
  for (let round = 0; round < ROUNDS; round++) {
    const found = await openAndDelete(folders);
    for (const phase of ["opening", "deletion"] as const) {
      for (const figure of ["busyMs", "standstillMs"] as const) {
        loads[phase][figure] = Math.min(loads[phase][figure], found[phase][figure]);
      }
    }
  }
  return loads;
}

const some = await lightest(FOLDERS);
const twice = await lightest(2 * FOLDERS);
for (const phase of ["opening", "deletion"] as const) {
  const { busyMs, standstillMs } = twice[phase];
  const folders = `the ${phase} of a watched tree of ${2 * FOLDERS} folders`;
  reportRatio(`${folders} against half as many`, busyMs / some[phase].busyMs, 2.5);
  reportRatio(
    `the longest standstill in ${folders} against all its work`,
    standstillMs / busyMs,
    0.1,
  );
  console.log(`    ${busyMs.toFixed()} ms of work, at most ${standstillMs.toFixed()} ms at a time`);
}

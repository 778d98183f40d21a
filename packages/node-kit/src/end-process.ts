import { setTimeout as delay } from "node:timers/promises";

/** How long the calls to the disk that still run may take. */
const PATIENCE_MS = 1000;

/**
 * Ends this process. An ordinary exit waits for all running calls to the disk, and one on a network
 * folder that is gone may never return.
 */
export async function endProcess(code = 0): Promise<void> {
  const end = performance.now() + PATIENCE_MS;
  while (isUsingDisk() && performance.now() < end) await delay(20);
  // Added last, so that all other listeners have run.
  if (isUsingDisk()) process.on("exit", () => process.kill(process.pid, "SIGKILL"));
  process.exit(code);
}

function isUsingDisk(): boolean {
  return process.getActiveResourcesInfo().some((name) => name.startsWith("FSReq"));
}

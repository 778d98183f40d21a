import type { ShellPage } from "@kyr/shell/page.ts";

/** A page that crashes again this soon would go on doing so. */
const LASTING_CRASH_MS = 60_000;

/** The line that is logged when a crashed page works again. */
export const PAGE_RECOVERED = "[main] a page whose process had failed is loaded again";

/** Returns a function to call at each crash, which tells whether the last one was within a minute. */
export function lastingCrashTest(): () => boolean {
  let last = Number.NEGATIVE_INFINITY;
  return () => {
    const now = performance.now();
    const isLasting = now - last < LASTING_CRASH_MS;
    last = now;
    return isLasting;
  };
}

/** Calls `load` when the page's process has failed, or `giveUp` when it fails again within a minute. */
export function recoverFromCrashes(
  page: Pick<ShellPage, "on">,
  { load, giveUp }: { load(): Promise<void>; giveUp(): void },
): void {
  const isLasting = lastingCrashTest();
  page.on("crashed", async () => {
    if (isLasting()) return giveUp();
    await load();
    console.error(PAGE_RECOVERED);
  });
}

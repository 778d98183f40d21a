import type { ShellPage } from "@kyr/shell/page.ts";

/** A page that crashes again this soon would go on doing so. */
const LASTING_CRASH_MS = 60_000;

/** The line that is logged when a crashed page works again. */
export const PAGE_RECOVERED = "[main] a page whose process had failed is loaded again";

/** Calls `load` when the page's process has failed, or `giveUp` when it fails again within a minute. */
export function recoverFromCrashes(
  page: Pick<ShellPage, "on">,
  { load, giveUp }: { load(): Promise<void>; giveUp(): void },
): void {
  let last = Number.NEGATIVE_INFINITY;
  page.on("crashed", async () => {
    const now = performance.now();
    const isLasting = now - last < LASTING_CRASH_MS;
    last = now;
    if (isLasting) return giveUp();
    await load();
    console.error(PAGE_RECOVERED);
  });
}

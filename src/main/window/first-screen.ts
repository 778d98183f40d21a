import type { ShellPage } from "@kyr/shell/page.ts";

/** Limits the wait, because a minimised window never draws. */
const LONGEST_WAIT_MS = 5000;

const PAINTED_AND_IDLE = `new Promise((resolve) => {
  const done = () => resolve();
  setTimeout(done, ${LONGEST_WAIT_MS});
  new PerformanceObserver((entries) => {
    if (entries.getEntriesByName("first-contentful-paint").length > 0) requestIdleCallback(done);
  }).observe({ type: "paint", buffered: true });
})`;

/**
 * Resolves when a loading page has drawn its first screen, or has gone. Hidden views wait for this:
 * each starts a process and reads the app's code, which would hold that screen up.
 */
export async function firstScreenDrawn(page: ShellPage): Promise<void> {
  await page.runScript(PAINTED_AND_IDLE).catch(() => {
    // The page was reloaded or closed, or its load failed, which is reported where it was started.
  });
}

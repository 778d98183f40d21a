import { beforeEach } from "vitest";
import { commands, page } from "vitest/browser";

declare module "vitest/browser" {
  interface BrowserCommands {
    /** Moves the mouse pointer out of the page, so that nothing is under it. */
    movePointerAway: () => Promise<void>;
  }
}

/** The size that the test runner gives every page at first. */
const [WIDTH, HEIGHT] = [414, 896];

// All tests of a run share one browser. What one of them leaves behind would change the next.
beforeEach(async () => {
  await commands.movePointerAway();
  localStorage.clear();
  sessionStorage.clear();
  window.scrollTo(0, 0);
  if (innerWidth !== WIDTH || innerHeight !== HEIGHT) await page.viewport(WIDTH, HEIGHT);
});

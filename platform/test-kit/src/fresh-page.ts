import { beforeEach } from "vitest";
import { commands } from "vitest/browser";

declare module "vitest/browser" {
  interface BrowserCommands {
    /** Moves the mouse pointer out of the page, so that nothing is under it. */
    movePointerAway: () => Promise<void>;
  }
}

// All tests of a run share one browser. What one of them leaves behind would change the next.
beforeEach(async () => {
  await commands.movePointerAway();
  localStorage.clear();
  sessionStorage.clear();
  window.scrollTo(0, 0);
});

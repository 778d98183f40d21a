/*
 * Checks that WindowBounds, told that there is no window manager, fills the screen and later puts
 * back the bounds it remembered. A fake session keeps one bounds object in a closure, answers
 * queries from it and merges each change into it. The test polls that object, because toggles and
 * moves return before their queued work is done.
 */
import { expect, test } from "vitest";
import type { DevToolsSession } from "./devtools.ts";
import { WindowBounds } from "./window-bounds.ts";

const SCREEN = { left: 0, top: 0, width: 1600, height: 900 };
const PLACED = { left: 100, top: 50, width: 800, height: 600, windowState: "normal" };

/** A fake window that takes any bounds it is given. */
function placedWindow() {
  let bounds: object = PLACED;
  const answers: Record<string, (params: { bounds: object }) => object> = {
    "Browser.getWindowForTarget": () => ({ windowId: 1, bounds }),
    "Runtime.evaluate": () => ({ result: { value: SCREEN } }),
    "Browser.setWindowBounds": (params) => {
      bounds = { ...bounds, ...params.bounds };
      return {};
    },
  };
  const session = {
    send: async (method: string, params: { bounds: object }) => answers[method]!(params),
  };
  return { session: session as unknown as DevToolsSession, bounds: () => bounds };
}

test("a window without a manager is as it was when it fills the screen and leaves it at once", async () => {
  const { session, bounds } = placedWindow();
  const window = new WindowBounds((use) => use(session));
  window.hasManager = false;
  window.toggle("maximized");
  await expect.poll(bounds).toMatchObject(SCREEN);
  window.toggle("maximized");
  await expect.poll(bounds).toEqual(PLACED);

  // None of these calls is awaited. The second toggle restores only because the queue has run the
  // first, so the move starts from left 100 and ends at 110.
  window.toggle("fullscreen");
  window.toggle("fullscreen");
  window.move(10, 0);
  await expect.poll(bounds).toEqual({ ...PLACED, left: PLACED.left + 10 });
});

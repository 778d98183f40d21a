/*
 * Tests the life of the overlay's view against a recorded page: when it is created, shown, hidden,
 * loaded again, ended and closed. Each test builds its own overlay with `recordedOverlay`,
 * attaches it to a dummy window and then reads the calls that the mocks have kept. The order of
 * awaits matters, because the view is created in a promise callback after `attach`.
 */
import type { EmbeddedView, ShellWindow } from "@kyr/shell/window.ts";
import { afterEach, expect, test, vi } from "vitest";
import { createChatOverlayView } from "./chat-overlay-view.ts";

const WINDOW = {} as ShellWindow;
/**
 * Already resolved, yet `attach` still reacts in a later microtask. A test that awaits this after
 * `attach` goes on once that callback has run, and one that doesn't await it still has no view.
 */
const DRAWN = Promise.resolve();
const BOX = { x: 1, y: 2, width: 3, height: 4 };

afterEach(() => vi.useRealTimers());

function recordedOverlay() {
  // The `on` mock keeps the crash listener, so a test can take it from the last call and set off a
  // crash by hand.
  const page = {
    loadUrl: vi.fn(async () => {}),
    close: vi.fn(),
    isDestroyed: () => false,
    hasCrashed: vi.fn(() => false),
    on: vi.fn((_: "crashed", _listener: () => void) => () => {}),
    runScript: vi.fn(async (): Promise<unknown> => 0),
    crash: vi.fn(),
  };
  const view = { page, setBounds: vi.fn(), setVisible: vi.fn(), setBackgroundColor: vi.fn() };
  const createView = vi.fn(() => view as unknown as EmbeddedView);
  const overlay = createChatOverlayView({
    createView,
    rendererUrl: () => "kyr-app://app/index.html",
  });
  return { overlay, createView, view, page };
}

test("has a view only once the window has drawn its own page, and none in a closed window", async () => {
  const [open, closed] = [recordedOverlay(), recordedOverlay()];
  const drawn = Promise.withResolvers<void>();
  for (const { overlay } of [open, closed]) overlay.attach(WINDOW, drawn.promise);
  // Hiding a chat that has no view yet must not create one.
  open.overlay.place(null);
  await DRAWN;
  expect(open.createView).not.toHaveBeenCalled();
  closed.overlay.destroy();
  drawn.resolve();
  // The callbacks from `attach` were registered on this promise first, so they have run when the
  // await returns.
  await drawn.promise;
  expect(open.page.loadUrl).toHaveBeenCalledWith("kyr-app://app/index.html?overlay=chat");
  expect(closed.createView).not.toHaveBeenCalled();
});

test("a chat that floats before the window has drawn its page has one view", async () => {
  const { overlay, createView, view } = recordedOverlay();
  overlay.attach(WINDOW, DRAWN);
  // Placing comes before the promise callback and creates the view itself. The callback must then
  // find that view and keep it.
  overlay.place(BOX);
  await DRAWN;
  expect(createView).toHaveBeenCalledOnce();
  expect(view.setVisible).toHaveBeenLastCalledWith(true);
});

test("stays hidden until it is placed, and whenever it is placed at null", async () => {
  const { overlay, view } = recordedOverlay();
  overlay.attach(WINDOW, DRAWN);
  await DRAWN;
  // The extra `kind` must not reach `setBounds`, which gets the four numbers alone.
  const card = { ...BOX, kind: "card" };
  overlay.place(card);
  overlay.place(null);
  expect(view.setBounds.mock.calls).toEqual([[BOX]]);
  // The first `false` comes from the creation, the other two values from the two placements.
  expect(view.setVisible.mock.calls.flat()).toEqual([false, true, false]);
});

test("a page that keeps crashing is hidden, and loaded again when the chat is placed next", async () => {
  const { overlay, view, page } = recordedOverlay();
  overlay.attach(WINDOW, DRAWN);
  await DRAWN;
  const crash = page.on.mock.lastCall![1];
  // The first crash loads the page a second time. The next one follows within a minute, so it only
  // hides the view, and the third load waits for a placement that finds the page crashed.
  crash();
  expect(page.loadUrl).toHaveBeenCalledTimes(2);
  overlay.place(BOX);
  crash();
  page.hasCrashed.mockReturnValue(true);
  expect(view.setVisible).toHaveBeenLastCalledWith(false);
  expect(page.loadUrl).toHaveBeenCalledTimes(2);
  overlay.place(BOX);
  expect(page.loadUrl).toHaveBeenCalledTimes(3);
  expect(view.setVisible).toHaveBeenLastCalledWith(true);
});

test("a page that no longer answers is ended when the chat is put away, and no other", async () => {
  vi.useFakeTimers();
  const { overlay, page } = recordedOverlay();
  overlay.attach(WINDOW, DRAWN);
  // A promise that never settles stands for a page that hangs.
  page.runScript.mockReturnValue(Promise.withResolvers<void>().promise);
  // There is no view yet, so this does nothing. The next line creates and shows one, and showing
  // alone starts no check.
  overlay.place(null);
  overlay.place(BOX);
  // Twice the 30 s for which a page may be busy, so a check that had begun would have ended the
  // page by now.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(page.crash).not.toHaveBeenCalled();
  overlay.place(null);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(page.crash).toHaveBeenCalledOnce();
  // The page answers again, so putting the chat away once more must leave the count at one.
  page.runScript.mockResolvedValue(0);
  overlay.place(BOX);
  overlay.place(null);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(page.crash).toHaveBeenCalledOnce();
});

test("belongs to one window at a time", async () => {
  const { overlay, page } = recordedOverlay();
  overlay.attach(WINDOW, DRAWN);
  await DRAWN;
  expect(() => overlay.attach(WINDOW, DRAWN)).toThrow("the chat overlay view is already attached");
  overlay.destroy();
  // The second call finds no view and closes nothing.
  overlay.destroy();
  expect(page.close).toHaveBeenCalledOnce();
  expect(() => overlay.place(BOX)).toThrow("the chat overlay view is not attached to a window");
  overlay.attach(WINDOW, DRAWN);
  expect(() => overlay.place(BOX)).not.toThrow();
});

import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import type { BrowserPage } from "./browser-page.ts";
import type { DevToolsSession } from "./devtools.ts";
import { KeyboardHandOver } from "./keyboard-hand-over.ts";

test("a hand-over that fails as the window's document has gone doesn't hold up the next", async () => {
  const page = { focusPath: [], evaluateInFrame: async () => null } as unknown as BrowserPage;
  const handOver = new KeyboardHandOver({
    page,
    focusedPage: page,
    frameSession: () => Promise.reject(new Error("gone")),
    moveKeyboard: async () => {},
  });
  const pass = () => handOver.pass(page, { chosenAt: 1, focusElement: async () => {} });
  await expect(pass()).rejects.toThrow("gone");
  const outcome = await valueWithin(Promise.allSettled([pass()]), 2000);
  expect(outcome).not.toBe(TIMED_OUT);
});

test("the window's document doesn't go on holding keys for a page that hangs", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const page = { focusPath: [], evaluateInFrame: () => new Promise(() => {}) };
  const send = vi.fn(async (_method: string, _params?: object) => ({
    frameTree: { frame: { id: "window" } },
    executionContextId: 1,
    result: {},
  }));
  const handOver = new KeyboardHandOver({
    page: page as unknown as BrowserPage,
    focusedPage: page as unknown as BrowserPage,
    frameSession: async () => ({ send }) as unknown as DevToolsSession,
    moveKeyboard: async () => {},
  });
  void handOver.returnStrayKeys();
  await vi.advanceTimersByTimeAsync(6000);
  const ended = expect.objectContaining({ expression: "kyrEndHold()" });
  expect(send).toHaveBeenCalledWith("Runtime.evaluate", ended);
});

/*
 * Runs keyboard hand-overs against fake pages and sessions, without a browser. The fakes answer by
 * the text of the expression they are asked to evaluate, and some keep a little state, such as the
 * keys a page holds or whether it is holding at all. Held keys are handed out with `splice(0)`, so
 * that each comes out once, as the loop that presses keys ends only when a page has no more. The
 * outcome is read from the key events sent to the session, the text passed to `write`, or the
 * holding state that is left.
 */
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import type { BrowserPage } from "./browser-page.ts";
import type { DevToolsSession } from "./devtools.ts";
import { KeyboardHandOver } from "./keyboard-hand-over.ts";

const noteKeyboard = () => {};

test("a hand-over that fails as the window's document has gone doesn't hold up the next", async () => {
  const page = {
    evaluateInFrame: async () => null,
    evaluateInOwnFrames: async () => [],
  } as unknown as BrowserPage;
  const handOver = new KeyboardHandOver({
    page,
    focusedPage: page,
    // Fails the hand-over before its own steps begin, so the turn has to be released although no
    // page was asked anything.
    frameSession: () => Promise.reject(new Error("gone")),
    noteKeyboard,
    moveKeyboard: async () => {},
  });
  const pass = () =>
    handOver.pass(page, { chosenAt: 1, focusElement: async () => {}, write: async () => {} });
  await expect(pass()).rejects.toThrow("gone");
  // The limit must stay below the 5000 ms that a hand-over waits for the one before it. Otherwise
  // a turn that was never released would go unnoticed, as the second call would just start late.
  const outcome = await valueWithin(Promise.allSettled([pass()]), 2000);
  expect(outcome).not.toBe(TIMED_OUT);
});

test("the window's document doesn't go on holding keys for a page that hangs", async () => {
  vi.useFakeTimers();
  // Later tests wait on real timers and would hang if the fake ones stayed.
  onTestFinished(() => void vi.useRealTimers());
  const hangs = () => new Promise(() => {});
  const page = { evaluateInFrame: hangs, evaluateInOwnFrames: hangs };
  // One answer serves each method: the frame tree gives the document's frame id, the context id is
  // for the isolated world, and the empty result stands for a script that returns nothing.
  const send = vi.fn(async (_method: string, _params?: object) => ({
    frameTree: { frame: { id: "window" } },
    executionContextId: 1,
    result: {},
  }));
  const handOver = new KeyboardHandOver({
    page: page as unknown as BrowserPage,
    focusedPage: page as unknown as BrowserPage,
    frameSession: async () => ({ send }) as unknown as DevToolsSession,
    noteKeyboard,
    moveKeyboard: async () => {},
  });
  // Not awaited, because it never ends: after the hold in the window's document is over, the
  // hand-over still asks the page for its keys.
  void handOver.returnStrayKeys();
  // Two questions to the page run out one after the other, the awaited choice and then the focus,
  // at 5000 ms each. The hold ends at about 10,000 ms.
  await vi.advanceTimersByTimeAsync(11_000);
  const ended = expect.objectContaining({ expression: "kyrEndHold()" });
  expect(send).toHaveBeenCalledWith("Runtime.evaluate", ended);
});

test("keys that come to a page just when others are given up aren't lost", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const held = [{ key: "a", modifiers: 0, time: 1 }];
  const send = vi.fn(async () => ({ frameTree: { frame: { id: "window" } }, result: {} }));
  const session = { send } as unknown as DevToolsSession;
  const page = {
    // The page denies having the focus throughout, yet reports the keyboard below when its held
    // keys are taken. This is the moment at which the keyboard arrives just after the last look.
    evaluateInFrame: async (_path: unknown, expression: string) =>
      expression === "document.hasFocus()" ? false : null,
    evaluateInOwnFrames: async (expression: string) =>
      expression.startsWith("kyrTakeHeld") ? [{ keys: held.splice(0), hasKeyboard: true }] : [],
    focusedSession: session,
  } as unknown as BrowserPage;
  const handOver = new KeyboardHandOver({
    page,
    focusedPage: page,
    frameSession: async () => session,
    noteKeyboard,
    moveKeyboard: async () => {},
  });
  void handOver.returnStrayKeys();
  // The hand-over looks for the focus 500 times, 10 ms apart, so it gives up after about 5000 ms
  // and only then takes the page's held keys.
  await vi.advanceTimersByTimeAsync(6000);
  const pressed = expect.objectContaining({ type: "keyDown", key: "a" });
  expect(send).toHaveBeenCalledWith("Input.dispatchKeyEvent", pressed);
});

test("a key that comes to a page while the one before is still on its way there waits for it", async () => {
  const key = (letter: string, time: number) => ({ key: letter, modifiers: 0, time });
  const typed: string[] = [];
  const held: object[] = [];
  let holds = false;
  const send = vi.fn(async (method: string, params?: { type?: string; key?: string }) => {
    if (method === "Input.dispatchKeyEvent" && params?.type === "keyDown") typed.push(params.key!);
    // The window's document gives up "a" when its hold ends, which is how the earlier key gets
    // into the hand-over.
    const isEnd = JSON.stringify(params)?.includes("kyrEndHold()");
    return {
      frameTree: { frame: { id: "window" } },
      executionContextId: 1,
      result: { value: isEnd ? [key("a", 1)] : undefined },
    };
  });
  const session = { send } as unknown as DevToolsSession;
  const page = {
    evaluateInFrame: async (_path: unknown, expression: string) => {
      if (expression === "document.hasFocus()") return true;
      // The question about the awaited choice is the moment at which "b" reaches the page. If the
      // page weren't told to hold before that, "b" would be typed at once, ahead of "a".
      if (holds) held.push(key("b", 2));
      else typed.push("b");
      return null;
    },
    evaluateInOwnFrames: async (expression: string) => {
      const keys = expression.startsWith("kyrTakeHeld") ? held.splice(0) : [];
      // Follows the page's own rule as the hand-over relies on it: `kyrTakeHeld(false)` ends the
      // hold only if there was no key to take.
      holds = /HoldAll|true/.test(expression) || keys.length > 0;
      return [{ keys, hasKeyboard: true }];
    },
    focusedSession: session,
  } as unknown as BrowserPage;
  const handOver = new KeyboardHandOver({
    page,
    focusedPage: page,
    frameSession: async () => session,
    noteKeyboard,
    moveKeyboard: async () => {},
  });
  await handOver.returnStrayKeys();
  // The second value shows that the last, empty take has let the page go, so the next keys reach
  // it directly.
  expect([typed.join(""), holds]).toEqual(["ab", false]);
});

test.each([
  ["its person is there", true],
  ["they have gone elsewhere", false],
])(
  "keys that follow a command keep their order when the next place gets some of them early, and %s",
  async (_, isAwaited) => {
    const key = (letter: string, time: number) => ({ key: letter, modifiers: 0, time });
    const held = [key("q", 10)];
    const send = vi.fn(async (_method: string, _params?: { type: string; key: string }) => ({
      frameTree: { frame: { id: "window" } },
      result: {},
    }));
    const session = { send } as unknown as DevToolsSession;
    const answers =
      (answer: Record<string, unknown>) => async (_path: unknown, expression: string) =>
        answer[expression.replace(/\(.*/, "")];
    const pageWith = (own: (expression: string) => unknown[], inFrame: object = {}) =>
      ({
        evaluateInFrame: answers({ "document.hasFocus": true, kyrAwaitKeyboard: true, ...inFrame }),
        evaluateInOwnFrames: async (expression: string) => own(expression),
        focusedSession: session,
      }) as unknown as BrowserPage;
    const closed = pageWith((expression) =>
      expression === "kyrEndHold()" ? [held.splice(0)] : [],
    );
    const next = pageWith(() => [{ keys: [], hasKeyboard: true }]);
    // The choice was made late, when the second key was already on its way.
    const own = pageWith(() => [], {
      kyrAwaitedChoice: 20,
      kyrTakeKept: { keys: [key("a", 15), key("i", 25)], isAwaited },
      kyrAwaitLeaving: new Promise(() => {}),
    });
    const handOver = new KeyboardHandOver({
      page: own,
      focusedPage: own,
      frameSession: async () => session,
      noteKeyboard,
      moveKeyboard: async () => {},
    });
    // A choice is awaited, so "q" isn't pressed yet but is kept with choice 20. That mark lets it
    // through later, although its own time, 10, is before the choice.
    await handOver.followCommand(closed);
    const write = vi.fn(async (_text: string) => {});
    await handOver.pass(next, { chosenAt: 20, focusElement: async () => {}, write });
    const pressed = send.mock.calls.flatMap(([, event]) =>
      event?.type === "keyDown" ? [event.key] : [],
    );
    const written = write.mock.calls.map(([text]) => text);
    // The times 10, 15 and 25 put the keys in the order "qai". They are pressed in the next page
    // if the person still waits for it, and otherwise written there as one text without any key
    // press.
    expect([pressed.join(""), written.join("")]).toEqual(isAwaited ? ["qai", ""] : ["", "qai"]);
  },
);

test("a page whose frame goes while keys are pressed there holds no more keys", async () => {
  const held = [{ key: "a", modifiers: 0, time: 1 }];
  const send = async (method: string) => {
    // Only the key events fail, so the hand-over gets as far as pressing "a" in the next page,
    // which is holding by then.
    if (method === "Input.dispatchKeyEvent") throw new Error("gone");
    return { frameTree: { frame: { id: "window" } }, result: {} };
  };
  const session = { send } as unknown as DevToolsSession;
  const closed = {
    evaluateInOwnFrames: async (expression: string) =>
      expression === "kyrEndHold()" ? [held.splice(0)] : [],
  } as unknown as BrowserPage;
  let holds = false;
  const next = {
    evaluateInFrame: async (_path: unknown, expression: string) =>
      expression === "document.hasFocus()" ? true : null,
    evaluateInOwnFrames: async (expression: string) => {
      // Any other expression counts as the end of the hold, including `kyrTakeHeld(false)`.
      holds = expression === "kyrHoldAllKeys()" || expression === "kyrTakeHeld(true)";
      return [{ keys: [], hasKeyboard: true }];
    },
    focusedSession: session,
  } as unknown as BrowserPage;
  const handOver = new KeyboardHandOver({
    page: next,
    focusedPage: next,
    frameSession: async () => session,
    noteKeyboard,
    moveKeyboard: async () => {},
  });
  await handOver.followCommand(closed).catch(() => {});
  // The loop has to go round once more after the failed press. If the error ended the hand-over
  // instead, the hold would be ended in the closed page and the window's document, but not in this
  // one.
  expect(holds).toBe(false);
});

test("a document that goes before it gets its words fails only the hand-over", async () => {
  const unhandled = vi.fn();
  process.on("unhandledRejection", unhandled);
  onTestFinished(() => void process.off("unhandledRejection", unhandled));
  const send = async () => ({ frameTree: { frame: { id: "window" } }, result: {} });
  const answers: Record<string, unknown> = {
    kyrTakeKept: { keys: [{ key: "a", modifiers: 0, time: 1 }], isAwaited: false },
    kyrAwaitedChoice: null,
  };
  const page = {
    evaluateInFrame: async (_path: unknown, expression: string) =>
      answers[expression.replace(/\(.*/, "")],
    evaluateInOwnFrames: async () => {
      // Keeps the end of the hold pending while `write` has already failed. A rejection that
      // wasn't awaited from the start would be reported as unhandled in these 10 ms.
      await new Promise((resolve) => setTimeout(resolve, 10));
      return [{ keys: [], hasKeyboard: false }];
    },
  } as unknown as BrowserPage;
  const handOver = new KeyboardHandOver({
    page,
    focusedPage: page,
    frameSession: async () => ({ send }) as unknown as DevToolsSession,
    noteKeyboard,
    moveKeyboard: async () => {},
  });
  // The kept key is no longer awaited, so it goes to `write` and not to the page as a key press.
  const write = () => Promise.reject(new Error("gone"));
  const passed = handOver.pass(page, { chosenAt: 1, focusElement: async () => {}, write });
  await expect(passed).rejects.toThrow("gone");
  expect(unhandled).not.toHaveBeenCalled();
});

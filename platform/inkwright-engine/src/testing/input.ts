// Real clicks and keys in one exchange with the test runner. Its own `userEvent` takes several for
// each click and key, and each waits up to a second while the runner compiles other test files.
import { expect } from "vitest";
import { cdp, type Locator } from "vitest/browser";

const MODIFIERS: Record<string, number> = { Control: 2, Shift: 8 };
const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  End: 35,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
};

/** Clicks an element once it is enabled, at rest and not covered. */
export async function click(locator: Locator): Promise<void> {
  let point: [x: number, y: number] | undefined;
  await expect
    .poll(async () => (point = await pointToClick(locator.element())), {
      message: locator.selector,
    })
    .toBeDefined();
  await clickAt(...point!);
}

/** Clicks a place on the page as often as given. */
export async function clickAt(
  x: number,
  y: number,
  count = 1,
  button: "left" | "right" = "left",
): Promise<void> {
  const point = inWindow(x, y);
  const moves = [{ type: "mouseMoved" } as const];
  const presses = Array.from({ length: count }, (_, index) =>
    (["mousePressed", "mouseReleased"] as const).map(
      (type) => ({ type, button, clickCount: index + 1 }) as const,
    ),
  );
  await Promise.all(
    [...moves, ...presses.flat()].map((event) =>
      cdp().send("Input.dispatchMouseEvent", { ...event, ...point }),
    ),
  );
  await nextFrame();
}

type Place = [x: number, y: number];

/** Presses the mouse at one place, moves it to others in turn, and lets go at the last. */
export function drag(...places: Place[]): Promise<void> {
  return dragAfterClicks(1, ...places);
}

/** As `drag`, where the press is the last one of several clicks. */
export async function dragAfterClicks(clickCount: number, ...places: Place[]): Promise<void> {
  const points = places.map(([x, y]) => inWindow(x, y));
  const held = { button: "left", buttons: 1, clickCount } as const;
  const events = [
    { type: "mouseMoved", ...points[0]! },
    { type: "mousePressed", ...held, ...points[0]! },
    ...points.slice(1).map((point) => ({ type: "mouseMoved", ...held, ...point }) as const),
    { type: "mouseReleased", ...held, buttons: 0, ...points.at(-1)! },
  ] as const;
  // The browser takes the moves of one frame together.
  for (const event of events) {
    await cdp().send("Input.dispatchMouseEvent", event);
    await nextFrame();
  }
}

/** The test's page is a frame in the browser's window. */
function inWindow(x: number, y: number): { x: number; y: number } {
  const frame = frameElement!.getBoundingClientRect();
  const scale = frame.width / innerWidth;
  return { x: frame.x + x * scale, y: frame.y + y * scale };
}

/** The element's centre, if it can be clicked. */
async function pointToClick(element: Element): Promise<[number, number] | undefined> {
  element.scrollIntoView({ block: "nearest", inline: "nearest" });
  const [x, y] = centreOf(element);
  // The first frame runs the layout that the editor has scheduled.
  for (let frame = 0; frame < 2; frame++) await nextFrame();
  const isAtRest = centreOf(element).join() === [x, y].join();
  const isOnTop = element.contains((element.getRootNode() as ShadowRoot).elementFromPoint?.(x, y));
  return isAtRest && isOnTop && !element.matches(":disabled") ? [x, y] : undefined;
}

/** The editor shows what a click or key has changed in the next frame. */
function nextFrame(): Promise<unknown> {
  return new Promise(requestAnimationFrame);
}

function centreOf(element: Element): [number, number] {
  const { x, y, width, height } = element.getBoundingClientRect();
  return [x + width / 2, y + height / 2];
}

/** Presses keys, written as text with names in braces: "ab{Enter}{Control+z}". */
export async function press(keys: string): Promise<void> {
  const events = strokesOf(keys).flatMap(({ key, held, keyCode, text }) => {
    const modifiers = held.reduce((bits, name) => bits | MODIFIERS[name]!, 0);
    const event = { key, modifiers, windowsVirtualKeyCode: keyCode };
    return [
      { ...event, type: "keyDown", text },
      { ...event, type: "keyUp" },
    ] as const;
  });
  await Promise.all(events.map((event) => cdp().send("Input.dispatchKeyEvent", event)));
  await nextFrame();
}

/**
 * Sends an element the events of keys without any exchange with the runner. Only for keys that the
 * editor handles by itself: it fails on one that would have been left to the browser.
 */
export function dispatchKeys(target: Element, keys: string): void {
  const flags = { bubbles: true, cancelable: true, composed: true };
  for (const { key, held, keyCode, text } of strokesOf(keys)) {
    const modifiers = { ctrlKey: held.includes("Control"), shiftKey: held.includes("Shift") };
    const events = [
      new KeyboardEvent("keydown", { ...flags, ...modifiers, key, keyCode }),
      ...(key === text
        ? [new InputEvent("beforeinput", { ...flags, inputType: "insertText", data: text })]
        : []),
    ];
    const isHandled = events.some((event) => !target.dispatchEvent(event));
    expect(isHandled, `${key} is handled`).toBe(true);
  }
}

function strokesOf(keys: string) {
  return Array.from(keys.matchAll(/\{(.+?)\}|./gu), ([character, chord]) => {
    const held = chord?.split("+") ?? [character];
    const key = held.pop()!;
    const keyCode =
      KEY_CODES[key] ?? (/^[a-z\d ]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0);
    return { key, held, keyCode, text: key === "Enter" ? "\r" : chord ? "" : key };
  });
}

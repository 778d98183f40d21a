/*
 * Checks how a keyboard is inferred from the window's size and how waits for it are answered.
 * `setScreen` resizes the page and runs the tracker, which updates the module-wide
 * `virtualKeyboardState` that the waits read. That state outlives a test, so it is reset before
 * each one.
 */
import { eventually } from "@kyr/test-kit/eventually.ts";
import { stopClock } from "@kyr/test-kit/stop-timers.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import {
  isVirtualKeyboardOpen,
  trackVirtualKeyboard,
  virtualKeyboardState,
  waitForKeyboardChange,
  waitForKeyboardSettle,
} from "./virtual-keyboard.ts";

const field = document.createElement("input");

/** The size of the page and how the device is held. A keyboard takes 300 px of the height. */
async function setScreen(width: number, height: number, angle = 0) {
  await page.viewport(width, height);
  vi.spyOn(screen.orientation, "angle", "get").mockReturnValue(angle);
  // Called directly, because the module listens for resizes only if it was loaded on a touch
  // platform.
  trackVirtualKeyboard();
}

beforeEach(async () => {
  stopClock();
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue("Mozilla/5.0 (Linux; Android 16)");
  document.body.append(field);
  await page.viewport(400, 800);
  // Starting now keeps the steps within the 1000 ms settle window, past which the tracker would
  // set a timer to adopt the current size.
  Object.assign(virtualKeyboardState, {
    screenWidth: 400,
    screenHeight: 800,
    screenAngle: 0,
    startTimeStamp: performance.now(),
    endTimeStamp: 0,
    isOpen: false,
  });
});

afterEach(async () => {
  vi.restoreAllMocks();
  document.head.querySelector("meta[data-test]")?.remove();
  field.remove();
  await page.viewport(414, 896);
});

test("a loss of height is a keyboard, a turned screen is not", async () => {
  await setScreen(400, 500);
  expect(isVirtualKeyboardOpen()).toBe(true);
  await setScreen(400, 800);
  expect(isVirtualKeyboardOpen()).toBe(false);
  // The height drops by 400 px, but the angle changed by 90 and the old width less the new height
  // is 0, under 150, so this size becomes the new baseline.
  await setScreen(800, 400, 90);
  expect(isVirtualKeyboardOpen()).toBe(false);
  // From 90 to 270 is a half turn, which doesn't count as turned, so the stored angle stays 90.
  await setScreen(800, 400, 270);
  expect(virtualKeyboardState).toMatchObject({ screenHeight: 400, screenAngle: 90, isOpen: false });
});

test("a keyboard that lies over the page changes nothing", async () => {
  const meta = document.createElement("meta");
  Object.assign(meta, { name: "viewport", content: "interactive-widget=overlays-content" });
  meta.dataset.test = "";
  // Goes first because only the first viewport meta is read.
  document.head.prepend(meta);
  await setScreen(400, 500);
  expect(isVirtualKeyboardOpen()).toBe(false);
});

test("waits are answered when the keyboard has come, and not when they were called off", async () => {
  const [onChange, onSettle, onCancelled] = [vi.fn(), vi.fn(), vi.fn()];
  field.focus();
  waitForKeyboardChange(onChange);
  waitForKeyboardSettle(onSettle);
  waitForKeyboardChange(onCancelled)();
  await setScreen(400, 500);
  await eventually(() => expect(onSettle).toHaveBeenCalledExactlyOnceWith(true));
  expect(onChange).toHaveBeenCalledExactlyOnceWith(true);
  expect(onCancelled).not.toHaveBeenCalled();
});

test("waits end without an answer from the keyboard, and at once where there can be none", async () => {
  const callback = vi.fn();
  field.focus();
  waitForKeyboardSettle(callback);
  // Polling starts two animation frames after the call and lasts 600 ms, so a single 200 ms step
  // would not end it.
  await eventually(() => {
    vi.advanceTimersByTime(200);
    expect(callback).toHaveBeenCalledExactlyOnceWith(false);
  });

  vi.spyOn(navigator, "userAgent", "get").mockReturnValue("Mozilla/5.0 (X11; Linux x86_64)");
  const atOnce = vi.fn();
  waitForKeyboardChange(atOnce);
  expect(atOnce).toHaveBeenCalledExactlyOnceWith(false);
});

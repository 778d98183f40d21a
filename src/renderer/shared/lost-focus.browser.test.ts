import { expect, onTestFinished, test } from "vitest";
import { cdp } from "vitest/browser";
import { followLostFocus } from "./lost-focus.ts";

test("a screen that had the focus is freed when it has gone", async () => {
  onTestFinished(followLostFocus());
  const screens = Array.from({ length: 3 }, () => new WeakRef(showAndRemoveScreen()));
  await expect
    .poll(async () => {
      await cdp().send("HeapProfiler.collectGarbage");
      return screens.filter((screen) => screen.deref()).length;
    })
    .toBe(0);
});

function showAndRemoveScreen(): HTMLElement {
  const screen = document.createElement("section");
  const button = document.createElement("button");
  screen.append(button);
  document.body.append(screen);
  button.focus();
  screen.remove();
  return screen;
}

/*
 * Checks the toast stack in a real browser, where layout, focus and pointer events are genuine.
 * The tests cover how a card's lifetime is held, the order and roles of the cards, where the stack
 * comes to rest, and the guard against double clicks. They rely on the fixed window size and
 * pointer position set before each test, and pass a null duration where no card may expire.
 */
import { stopClock, stopTimers } from "@kyr/test-kit/stop-timers.ts";
import { useCallback, useState } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { PrivacyNoticeToast } from "./privacy-notice-toast.tsx";
import { type ToastRecord, ToastStack } from "./toast-stack.tsx";

const stack = page.getByRole("region", { name: "Notifications" });
const toast = (id: string, fields?: Partial<ToastRecord>): ToastRecord => ({
  id,
  kind: "info",
  title: id,
  ...fields,
});

// The expected offsets below are worked out for a window of 1000 by 900. The pointer moves to the
// top left corner because one left over a card by an earlier test would hold it.
beforeEach(async () => {
  await page.viewport(1000, 900);
  await userEvent.hover(document.documentElement, { position: { x: 1, y: 0 }, force: true });
});

// The three Tabs end inside card "a", and the two back return to the button outside the stack.
// Details are clicked through the DOM, so that neither pointer nor focus holds the card as well.
test.each<[string, () => Promise<void>, () => Promise<void>]>([
  [
    "the pointer",
    () => page.getByText("a", { exact: true }).hover(),
    () => page.getByText("Elsewhere").hover(),
  ],
  [
    "the focus",
    () => userEvent.keyboard("{Tab}{Tab}{Tab}"),
    () => userEvent.keyboard("{Shift>}{Tab}{Tab}{/Shift}"),
  ],
  [
    "open details",
    async () => (page.getByText("Details").element() as HTMLElement).click(),
    async () => (page.getByText("Hide details").element() as HTMLElement).click(),
  ],
])("%s holds a card, which then gets its whole lifetime again", async (_, hold, release) => {
  stopTimers();
  const onDismiss = vi.fn();
  // Two frames give React time to render the change and its effect time to clear or start the
  // timer before the clock moves on.
  const rendered = () =>
    new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  await renderScreen(
    <>
      <button type="button">Elsewhere</button>
      <ToastStack toasts={[toast("a", { detail: "why" }), toast("b")]} onDismiss={onDismiss} />
    </>,
  );
  // A card that is still sliding in would move out from under the pointer.
  await expect.poll(() => document.getAnimations()).toEqual([]);
  vi.advanceTimersByTime(5000);
  await hold().then(rendered);
  vi.advanceTimersByTime(4000);
  // At 9000 ms "b" has passed its 6000 ms, while "a" was held from 5000 ms on.
  expect(onDismiss.mock.calls).toEqual([["b"]]);
  await release().then(rendered);
  // A lifetime that merely resumed would end after the 1000 ms that were left; a new one lasts
  // until the 6000th.
  vi.advanceTimersByTime(5999);
  expect(onDismiss).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1);
  expect(onDismiss).toHaveBeenLastCalledWith("a");
});

test("stacks its children at the bottom and the newest toast on top, and an action leaves its card", async () => {
  const onClick = vi.fn();
  const onDismiss = vi.fn();
  const toasts = [
    toast("old", { kind: "error" }),
    toast("new", { action: { label: "Go", onClick } }),
  ];
  const screen = await renderScreen(
    <ToastStack toasts={toasts} durationMs={null} onDismiss={onDismiss}>
      <PrivacyNoticeToast onOpenSettings={() => {}} onDismiss={() => {}} />
    </ToastStack>,
  );
  const tops = ["new", "old", "Help improve Tessary"].map(
    (text) => page.getByText(text, { exact: true }).element().getBoundingClientRect().top,
  );
  // Sorted from top to bottom, the positions must already be in the order of the texts.
  expect(tops).toEqual(tops.toSorted((a, b) => a - b));
  await expect.element(page.getByRole("alert")).toHaveTextContent("old");
  expect(await accessibilityViolations()).toEqual([]);
  await page.getByRole("button", { name: "Go" }).click();
  expect([onClick.mock.calls.length, onDismiss.mock.calls.length]).toEqual([1, 0]);

  // Children that render nothing must not keep an empty region alive.
  await screen.rerender(
    <ToastStack toasts={[]} onDismiss={onDismiss}>
      {false}
      {[]}
    </ToastStack>,
  );
  expect(stack.query()).toBeNull();
});

// A card is 352 pixels wide, so a view's edge must be at 384 or more for the stack to fit beside
// it. At 450 the stack's right edge is 434, which gives 1000 - 434 = 566. A marked top of 700
// gives 900 - 700 + 8 = 208. With `right: 600` the marked box ends at 400, clear of the corner but
// under a stack that was moved left. A top of 900 leaves the box no height, so it is skipped.
test.each([
  [
    "above a marked element under its corner",
    { top: 700, left: 500, right: 0 },
    undefined,
    208,
    16,
  ],
  ["in the corner beside one that is not", { top: 700, left: 0, right: 600 }, undefined, 16, 16],
  ["left of a view", { top: 700, left: 0, right: 600 }, 450, 208, 566],
  ["in the corner when it does not fit left of a view", { top: 900 }, 300, 16, 16],
])("is placed %s", async (_, box, keepLeftOf, bottom, right) => {
  const screen = (marked: boolean) => (
    <>
      {marked && <div data-toast-clearance="" style={{ position: "fixed", bottom: 0, ...box }} />}
      <ToastStack
        toasts={[toast("a")]}
        durationMs={null}
        keepLeftOf={keepLeftOf}
        onDismiss={() => {}}
      />
    </>
  );
  const { rerender } = await renderScreen(screen(false));
  // The marked element arrives after the stack was placed, and later goes, so the stack has to
  // notice both changes itself.
  await rerender(screen(true));
  await expect.element(stack).toHaveStyle({ bottom: `${bottom}px`, right: `${right}px` });
  await rerender(screen(false));
  await expect.element(stack).toHaveStyle({ bottom: "16px" });
});

/**
 * Really removes a dismissed card, which is the change in the DOM that starts the guard.
 */
function Toasts() {
  const [toasts, setToasts] = useState([toast("a"), toast("b")]);
  const dismiss = useCallback(
    (id: string) => setToasts((all) => all.filter((one) => one.id !== id)),
    [],
  );
  return <ToastStack toasts={toasts} durationMs={null} onDismiss={dismiss} />;
}

test("a second press does not dismiss the card that slid under the pointer, but a key does", async () => {
  // The guard compares times, so the gap between the clicks must not depend on the browser's
  // speed.
  stopClock();
  await renderScreen(<Toasts />);
  // The locator is resolved at each use, so after the first click it finds the button of the
  // remaining card.
  const close = page.getByRole("button", { name: "Dismiss" }).first();
  await close.click();
  await close.click();
  expect(page.getByTestId("toast").elements()).toHaveLength(1);
  (close.element() as HTMLElement).focus();
  // Enter on a button produces a click with a detail of 0, which the guard lets through even while
  // it ignores presses.
  await userEvent.keyboard("{Enter}");
  expect(stack.query()).toBeNull();
});

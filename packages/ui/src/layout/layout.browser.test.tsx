/*
 * Tests the resizable layout in a real browser: the split between chat and document, and the
 * sidebar with its collapse. Two small components stand in for the app around the hooks, and the
 * tests drag, press keys or resize the window, then compare measured widths with what was stored.
 * Widths are mostly polled, since they settle only after a render.
 */
import { beforeEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { usePaneSplit } from "./pane-split.ts";
import { Sidebar } from "./sidebar.tsx";
import { useSidebarCollapse, useSidebarWidth } from "./sidebar-size.ts";
import { SidebarToolbar } from "./sidebar-toolbar.tsx";

const separator = page.getByRole("separator");
const widthOf = (selector: string) => () =>
  document.querySelector(selector)!.getBoundingClientRect().width;

function Split({ width }: { width: number }) {
  const { chatMaxWidth, separatorProps } = usePaneSplit();
  return (
    <main className="flex h-40" style={{ width }}>
      <div id="chat" className="flex-1" style={{ maxWidth: chatMaxWidth }} />
      <div className="w-1.5" {...separatorProps} />
    </main>
  );
}

function WindowSide() {
  const { collapsed, toggle } = useSidebarCollapse();
  const { width, setWidth } = useSidebarWidth();
  return (
    <div className="flex h-40">
      <Sidebar collapsed={collapsed} width={width} onResize={setWidth} onNewJob={() => {}}>
        Tasks
      </Sidebar>
      <SidebarToolbar collapsed={collapsed} onToggle={toggle} onNewJob={() => {}} />
    </div>
  );
}

function dragTo(x: number) {
  // The position is relative to the body, and 80 lies halfway down the 160 pixels of both
  // fixtures.
  const targetPosition = { x, y: 80 };
  return userEvent.dragAndDrop(separator, document.body, { targetPosition });
}

function press(keys: string) {
  // Focus is set directly, because a click would also start a drag.
  (separator.element() as HTMLElement).focus();
  return userEvent.keyboard(keys);
}

// At 1200 pixels the sidebar may reach its full 480, since 560 remain beside the panes' minimum of
// 640.
beforeEach(() => page.viewport(1200, 600));

// In an area of 1000 the chat can take 280 to 640 pixels, which gives shares of 0.28 to 0.64. An
// area of 600 is below the joint minimum of 640, so the share stored is 0.5, while the CSS still
// holds the chat at 280.
test.each<[string, number, () => Promise<void>, number, string | null]>([
  ["a drag stops at the chat's minimum", 1000, () => dragTo(100), 280, "0.28"],
  ["a drag stops at the document's minimum", 1000, () => dragTo(900), 640, "0.64"],
  ["an arrow key moves it one step", 1000, () => press("{ArrowRight}"), 550, "0.55"],
  ["an area too narrow for both is halved", 600, () => dragTo(100), 280, "0.5"],
  [
    "a double click resets it",
    1000,
    () => dragTo(300).then(() => separator.dblClick()),
    500,
    "0.5",
  ],
  ["a press that does not move stores nothing", 1000, () => separator.click(), 500, null],
])("the split: %s", async (_, width, act, chatWidth, stored) => {
  await renderScreen(<Split width={width} />);
  await act();
  await expect.poll(widthOf("#chat")).toBeCloseTo(chatWidth, 1);
  expect(localStorage.getItem("tessary.chat-share")).toBe(stored);
});

// A share must lie strictly between 0 and 1, so "1" and text that is no number fall back to one
// half.
test.each([
  ["0.4", 400],
  ["1", 500],
  ["wide", 500],
])("a stored share of %s starts the chat at %d px", async (stored, width) => {
  localStorage.setItem("tessary.chat-share", stored);
  await renderScreen(<Split width={1000} />);
  expect(widthOf("#chat")()).toBe(width);
});

test("the sidebar's width yields to a narrow window and comes back", async () => {
  await renderScreen(<WindowSide />);
  expect(await accessibilityViolations()).toEqual([]);
  // The drag is cut to 480 and the key takes 16 off, so 464 is remembered.
  await dragTo(700);
  await press("{ArrowLeft}");
  // Now only 1000 − 640 = 360 pixels are free for the sidebar; the remembered 464 is hidden, not
  // overwritten.
  await page.viewport(1000, 600);
  await expect.poll(widthOf("aside")).toBe(360);
  await page.viewport(1200, 600);
  await expect.poll(widthOf("aside")).toBe(464);
  await page.viewport(1000, 600);
  await expect.poll(widthOf("aside")).toBe(360);
  // A resize by the person does overwrite it: End asks for 480, and the 360 that fit are stored.
  await press("{End}");
  expect(localStorage.getItem("tessary.sidebar.width")).toBe("360");
});

test("the person's toggle holds until the window crosses the breakpoint", async () => {
  await renderScreen(<WindowSide />);
  await page.getByRole("button", { name: "Collapse sidebar" }).click();
  // Both 1200 and 1000 lie above the breakpoint of 900, so the person's collapse stays.
  await page.viewport(1000, 600);
  await expect.poll(widthOf("aside")).toBe(0);
  expect(await accessibilityViolations()).toEqual([]);
  await page.getByRole("button", { name: "Expand sidebar" }).click();
  // Crossing to 850 discards the person's expansion, and crossing back to 950 opens the sidebar
  // again at its default of 288.
  await page.viewport(850, 600);
  await expect.poll(widthOf("aside")).toBe(0);
  await page.viewport(950, 600);
  await expect.poll(widthOf("aside")).toBe(288);
});

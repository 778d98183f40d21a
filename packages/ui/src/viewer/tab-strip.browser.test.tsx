/*
 * Checks the tab strip in a real browser, because what it shows depends on measured widths and
 * scroll positions. A table first tests the two pure scroll functions against a fixed view. The
 * later tests render eight tabs in a narrow box through `showStrip`, whose mocks record the
 * callbacks and whose `update` renders the same strip again with other props. Nothing in the mocks
 * changes the tabs, so a chosen or closed tab stays as it was until a test calls `update`.
 */
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { TabStrip } from "./tab-strip.tsx";
import { hiddenChips, revealScrollLeft } from "./tab-strip-scroll.ts";

// The rows sit on both sides of the one-pixel tolerance. A start of 99 is not below 100 - 1, so
// nothing counts as hidden, while 98 is; an end of 201 still passes. Revealing knows no tolerance:
// the end at 201 gives 201 - 100 = 101. A chip from 50 to 300 covers the whole view and counts as
// visible, and being wider than 100 it is revealed at its start.
test.each([
  { start: 99, end: 150, before: 0, after: 0, reveal: 99 },
  { start: 98, end: 150, before: 1, after: 0, reveal: 98 },
  { start: 150, end: 201, before: 0, after: 0, reveal: 101 },
  { start: 150, end: 230, before: 0, after: 1, reveal: 130 },
  { start: 120, end: 180, before: 0, after: 0, reveal: 100 },
  { start: 50, end: 300, before: 0, after: 0, reveal: 50 },
  { start: 150, end: 300, before: 0, after: 1, reveal: 150 },
])("a chip against the view from 100 to 200: %o", ({ before, after, reveal, ...span }) => {
  // The third argument is the width of the view, not its right edge.
  expect(hiddenChips([span], 100, 100)).toEqual({ before, after });
  expect(revealScrollLeft(span, 100, 100)).toBe(reveal);
});

const TABS = Array.from({ length: 8 }, (_, index) => ({
  id: `t${index}`,
  label: `file ${index}.md`,
}));

async function showStrip() {
  const events = { onSelectTab: vi.fn(), onCloseTab: vi.fn(), onListOpenChange: vi.fn() };
  // Arguments left out of an `update` fall back to these defaults, not to the values of the render
  // before.
  const strip = (activeTabId: string, tabs = TABS, unsavedChanges = false, width = 360) => (
    <div style={{ display: "flex", width }}>
      <TabStrip {...events} {...{ tabs, activeTabId, unsavedChanges }} />
    </div>
  );
  const { rerender } = await renderScreen(strip("t7"));
  return { ...events, update: (...props: Parameters<typeof strip>) => rerender(strip(...props)) };
}

const tab = (index: number) => page.getByRole("tab", { name: `Switch to tab "file ${index}.md"` });
/**
 * The start fade comes before the end fade in the document, so the order in the expected lists is
 * fixed.
 */
const fades = () =>
  Array.from(document.querySelectorAll("[data-strip-fade]"), (fade) =>
    fade.getAttribute("data-strip-fade"),
  );

test("the active chip is kept in view until the person scrolls it away", async () => {
  const { update } = await showStrip();
  await expect.element(tab(7)).toBeInViewport();
  await expect
    .element(page.getByRole("button", { name: /^Show all tabs, \d hidden$/ }))
    .toBeVisible();
  await expect.poll(fades).toEqual(["start"]);

  // This position differs from the one the strip set itself, so its scroll handler takes it for
  // the person's and stops following the active chip.
  page.getByTestId("tab-strip").element().scrollLeft = 0;
  // Waiting here also makes sure that the scroll was handled. Otherwise the next update could
  // still bring the active chip back.
  await expect.poll(fades).toEqual(["end"]);
  // The unsaved mark changes the content key, which measures the strip again but must not scroll
  // it.
  await update("t7", TABS, true);
  await expect.element(page.getByRole("img", { name: "Unsaved changes" })).not.toBeInViewport();

  // Another active tab turns following on again, even after the person has scrolled away.
  await update("t5");
  await expect.element(tab(5)).toBeInViewport();
  await expect.poll(fades).toEqual(["start", "end"]);
  expect(await accessibilityViolations()).toEqual([]);
});

test("the keyboard reaches, chooses and closes tabs", async () => {
  const { onSelectTab, onCloseTab } = await showStrip();
  // The focus goes from t0 to t1, t2 and back to t1, where Enter chooses. The next Tab reaches the
  // close button of the same chip.
  await userEvent.keyboard("{Tab}{ArrowRight}{ArrowRight}{ArrowLeft}{Enter}{Tab}{Enter}");
  expect([onSelectTab.mock.calls, onCloseTab.mock.calls]).toEqual([[["t1"]], [["t1"]]]);
});

test("the menu of all tabs chooses one, and closes when only one is left", async () => {
  const { onSelectTab, onListOpenChange, update } = await showStrip();
  const trigger = page.getByRole("button", { name: /^Show all tabs/ });
  await trigger.click();
  await expect.element(page.getByRole("menuitemradio", { name: "file 7.md" })).toBeChecked();
  await page.getByRole("menuitemradio", { name: "file 2.md" }).click();
  expect(onSelectTab.mock.calls).toEqual([["t2"]]);
  await expect.element(page.getByRole("menu")).not.toBeInTheDocument();

  await trigger.click();
  await expect.element(page.getByRole("menu", { name: "All tabs" })).toBeVisible();
  // With a single tab the strip drops the menu while it is open, so the last `false` below has to
  // be reported without anybody closing it.
  await update("t0", TABS.slice(0, 1));
  await expect.element(trigger).not.toBeInTheDocument();
  expect(onListOpenChange.mock.calls.flat()).toEqual([true, false, true, false]);
});

test("closing a tab hands the focus to its neighbour", async () => {
  await showStrip();
  // The last tab has no next neighbour, and the previous one is preferred anyway, so the focus
  // goes to t6.
  page.getByRole("button", { name: 'Close tab "file 7.md"' }).element().focus();
  await userEvent.keyboard("{Enter}");
  await expect.element(tab(6)).toHaveFocus();
});

test("a path that is too long for its tab keeps the file's name in view", async () => {
  const { update } = await showStrip();
  await update("t0", [{ id: "t0", label: "Contracts/2024/Signed copies/Lease of March.docx" }]);
  const [folders, name] = page.getByRole("tab").element().querySelectorAll("span > span");
  const isCut = (element?: Element) => element!.scrollWidth > element!.clientWidth;
  expect([isCut(folders), isCut(name)]).toEqual([true, false]);
  // The range spans the folders' whole text. Its right edge meets that of the box only if the text
  // is cut at its start.
  const end = document.createRange();
  end.selectNodeContents(folders!);
  const right = (box: Element | Range) => Math.round(box.getBoundingClientRect().right);
  expect(right(end)).toBe(right(folders!));
  // The second tab is there because the menu isn't rendered for a single one.
  await update("t0", [{ id: "t0", label: "/data/tasks/0f2c81d4/Letter.docx" }, TABS[1]!]);
  await expect.element(page.getByRole("tab").first()).toMatchTextContent("Letter.docx");
  await page.getByRole("button", { name: /^Show all tabs/ }).click();
  await expect.element(page.getByRole("menuitemradio", { name: "Letter.docx" })).toBeChecked();
});

test("the menu of all tabs has room for long names, which may differ only at their end", async () => {
  // At this width 35vw is 504 pixels, more than the menu's other limit of 18rem at the usual font
  // size.
  await page.viewport(1440, 900);
  const { update } = await showStrip();
  const label = "Letters/Letter to the parents of Amelia Ashdown.docx";
  await update("t0", [{ id: "t0", label }, TABS[1]!]);
  await page.getByRole("button", { name: /^Show all tabs/ }).click();
  const text = page.getByRole("menuitemradio", { name: label }).getByText(label).element();
  expect(text.scrollWidth).toBeLessThanOrEqual(text.clientWidth);
});

test("a tab that is wider than the strip keeps its close button in view", async () => {
  const { update } = await showStrip();
  await update("long", [{ id: "long", label: "Rental agreement.docx" }], true, 130);
  const close = page
    .getByRole("button", { name: /^Close tab/ })
    .element()
    .getBoundingClientRect();
  const strip = page.getByTestId("tab-strip").element().getBoundingClientRect();
  expect(close.right).toBeLessThanOrEqual(strip.right);
});

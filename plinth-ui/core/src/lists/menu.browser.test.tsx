/*
 * Tests the menu in a real browser through what a person can see and do: keys, pointer, focus and
 * the number of open menus. Most tests render it with `show`, then find rows by their exact text
 * and climb to the option element around it. Opening, closing and moving the focus take time, so
 * those results are polled, while calls to the mocks are read directly. Some tests stop the timers
 * first, so that elapsed time can't change the outcome.
 */
import { stopTimers } from "@kyr/test-kit/stop-timers.ts";
import { type ComponentProps, type Ref, useState } from "react";
import { I18nProvider } from "react-aria/I18nProvider";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ActionButton } from "../buttons/action-button.tsx";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { type ListEntry, ListOptionEventsContext } from "./list-option.tsx";
import { Menu } from "./menu.tsx";

/**
 * Three levels deep: Share holds People, which holds Ada. The descriptions of Open and Share exist
 * to be left out, as a shortcut or a submenu takes their place at the end of the row.
 */
const ITEMS: readonly ListEntry[] = [
  { id: "open", label: "Open", keyboardShortcut: "Enter", description: "In a tab" },
  { id: "copy", label: "Copy" },
  {
    id: "share",
    label: "Share",
    description: "Never seen",
    items: [
      { id: "link", label: "Copy link" },
      { id: "mail", label: "Send by mail" },
      { id: "people", label: "People", items: [{ id: "ada", label: "Ada" }] },
    ],
  },
  { id: "delete", label: "Delete" },
];

/**
 * Mixes sections with a plain option at the top level. The empty title of the second section is
 * what the test of headers relies on.
 */
const SECTIONS: readonly ListEntry[] = [
  {
    id: "sort",
    title: "Sort by",
    children: [
      { id: "name", label: "Name" },
      { id: "date", label: "Date" },
    ],
  },
  {
    id: "show",
    title: "",
    children: [
      { id: "hidden", label: "Hidden files" },
      { id: "locked", label: "Locked files" },
    ],
  },
  { id: "reset", label: "Reset" },
];

/**
 * The props come last, so a test can replace the items or even unset the label with `triggerLabel:
 * undefined`.
 */
function show(props: Partial<ComponentProps<typeof Menu>> = {}) {
  return render(
    <ThemeProvider theme="light">
      <Menu items={ITEMS} triggerLabel="Document" {...props} />
    </ThemeProvider>,
  );
}

const trigger = page.getByTestId("menu-trigger");
/**
 * The match is exact, since "Copy" would otherwise find "Copy link" too.
 */
const option = (name: string) => page.getByText(name, { exact: true });
/**
 * Looks the element up at the time of the call, so the option must be on the page already.
 */
const row = (name: string) => option(name).element().closest<HTMLElement>(".PlinthUI-Menu-Option")!;
/**
 * Counts each open level: 1 is the menu alone, 3 is Share and People open as well.
 */
const menus = () => document.querySelectorAll("[role=menu]");
const focusedLabel = () => document.activeElement?.textContent;
/**
 * Takes the first argument of a mock call, a set of keys, and spreads it into an array that
 * `toEqual` can compare.
 */
const keysOf = ([keys]: unknown[]) => [...(keys as Iterable<unknown>)];

// Several tests depend on the room around the menu, and one of them shrinks the window, so the
// size is set again before each.
beforeEach(() => page.viewport(1000, 700));

/** Holds itself whether its menu is open. */
function Card({ listRef }: { readonly listRef: Ref<HTMLDivElement> }) {
  // The menu is controlled: it opens and closes only as this state follows `onOpenChange`. The
  // name of the trigger shows the state, so it is "More false" while closed.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Menu
      ref={listRef}
      aria-label="Card"
      items={[{ id: 1, label: "Remove" }]}
      isOpen={isOpen}
      onOpenChange={setIsOpen}
      offset={0}
      itemClassName="item"
      optionClassName={(item, { isFocused }) => `option-${item.id}-${isFocused}`}
      renderOption={(item, { isFocused }) => `${item.label} ${isFocused}`}
      renderTrigger={({ buttonProps, ref }) => (
        <ActionButton {...buttonProps} ref={ref} label="…" aria-label={`More ${isOpen}`} />
      )}
    />
  );
}

test("a person who only has a keyboard finds an item by its name and chooses it", async () => {
  const onAction = vi.fn();
  await show({ onAction, disabledKeys: ["copy"] });
  await userEvent.keyboard("{Tab}{ArrowDown}");
  // The text of a row joins its label and its shortcut, hence "Open" and "Enter" in one word.
  await expect.poll(focusedLabel).toBe("OpenEnter");
  await expect.element(page.getByRole("menu", { name: "Document" })).toBeVisible();
  await userEvent.keyboard("{ArrowDown}");
  // One step down from Open lands on Share, because the disabled Copy is skipped.
  await expect.poll(focusedLabel).toBe("Share");
  // Typed letters are joined into one search until a pause ends it. With the timers stopped, "d"
  // and "e" can't be torn apart by a slow run.
  stopTimers();
  await userEvent.keyboard("de");
  await expect.poll(focusedLabel).toBe("Delete");
  await userEvent.keyboard("{Enter}");
  expect(onAction.mock.calls.map(([key]) => key)).toEqual(["delete"]);
  await expect.poll(menus).toHaveLength(0);
  await expect.element(trigger).toHaveFocus();
});

test.each([
  ["ltr", "en-US", "{ArrowRight}", "{ArrowLeft}"],
  ["rtl", "ar-EG", "{ArrowLeft}", "{ArrowRight}"],
])(
  "submenus open and close towards the side that they lie on, %s",
  async (_, locale, into, back) => {
    // The padding of 300px leaves space on both sides of the trigger, so a submenu can lie on the
    // side that the locale asks for.
    const onAction = vi.fn();
    await render(
      <I18nProvider locale={locale}>
        <ThemeProvider theme="light" reducedMotion="always">
          <div style={{ paddingInline: 300 }}>
            <Menu items={ITEMS} triggerLabel="Document" onAction={onAction} />
          </div>
        </ThemeProvider>
      </I18nProvider>,
    );
    await userEvent.keyboard("{Tab}{Enter}");
    await expect.poll(focusedLabel).toBe("OpenEnter");
    stopTimers();
    // The letters move the focus to Share, and the arrow then opens its submenu.
    await userEvent.keyboard(`sh${into}`);
    await expect.poll(focusedLabel).toBe("Copy link");
    // The second menu in the document is the submenu of Share; its near edge must not overlap the
    // row that opened it.
    const [parent, submenu] = [row("Share"), menus()[1]!].map((each) =>
      each.getBoundingClientRect(),
    );
    if (locale === "ar-EG") expect(submenu!.right).toBeLessThanOrEqual(parent!.left);
    else expect(submenu!.left).toBeGreaterThanOrEqual(parent!.right);
    // The matrix with -1 as its first number mirrors the chevron horizontally, so it points left
    // in a right-to-left locale.
    const chevron = row("Share").querySelector(".PlinthUI-Menu-SubmenuChevron")!;
    expect(getComputedStyle(chevron).transform).toBe(
      locale === "ar-EG" ? "matrix(-1, 0, 0, 1, 0, 0)" : "none",
    );
    // End reaches People, the last item of the submenu, and the arrow opens the third level.
    await userEvent.keyboard(`{End}${into}`);
    await expect.poll(focusedLabel).toBe("Ada");
    expect(menus()).toHaveLength(3);
    // The arrow back and Escape each close a single level and return the focus to the item that
    // opened it: from Ada to People, then from People to Share.
    await userEvent.keyboard(back);
    await expect.poll(focusedLabel).toBe("People");
    await userEvent.keyboard("{Escape}");
    await expect.poll(focusedLabel).toBe("Share");
    expect(menus()).toHaveLength(1);
    // Opening focuses "Copy link", one step down is "Send by mail", and Enter chooses it. The
    // action reaches the handler of the outermost menu, and all levels close.
    await userEvent.keyboard(`${into}{ArrowDown}{Enter}`);
    expect(onAction.mock.calls.map(([key]) => key)).toEqual(["mail"]);
    await expect.poll(menus).toHaveLength(0);
  },
);

test("submenus follow the pointer, and one press beside the menus closes them all", async () => {
  const onAction = vi.fn();
  await show({ onAction });
  await trigger.click();
  await option("Share").hover();
  await option("People").hover();
  await expect.element(option("Ada")).toBeVisible();
  // Copy is a sibling of Share, so pointing at it closes both submenus at once and leaves one
  // menu.
  await option("Copy").hover();
  await expect.poll(menus).toHaveLength(1);
  await option("Share").hover();
  await option("People").hover();
  await expect.element(option("Ada")).toBeVisible();
  // `force` skips the check that the root element itself would receive the click, which fails
  // while something covers it. The point lies to the right of the menus.
  await userEvent.click(document.documentElement, { position: { x: 800, y: 20 }, force: true });
  await expect.poll(menus).toHaveLength(0);
  await expect.element(trigger).toHaveFocus();
  await trigger.click();
  await option("Share").click();
  await option("Copy link").click();
  expect(onAction.mock.calls.map(([key]) => key)).toEqual(["link"]);
  await expect.poll(menus).toHaveLength(0);
});

test("Escape closes the submenus that the pointer opened one by one", async () => {
  await show();
  await trigger.click();
  await option("Share").hover();
  await option("People").hover();
  await expect.poll(menus).toHaveLength(3);
  // Three menus are open, so three presses must leave 2, then 1, then 0. Waiting after each press
  // keeps the next one from hitting a level that is still closing.
  for (const left of [2, 1, 0]) {
    await userEvent.keyboard("{Escape}");
    await expect.poll(menus).toHaveLength(left);
  }
  await expect.element(trigger).toHaveFocus();
});

test("one selection goes through the whole menu, and acting goes on beside it", async () => {
  const [onAction, onSelectionChange] = [vi.fn(), vi.fn()];
  await show({
    items: SECTIONS,
    onAction,
    onSelectionChange,
    selectionMode: "single",
    selectedKeys: ["date"],
    disallowEmptySelection: true,
  });
  await trigger.click();
  // Counts what is inside each indicator slot. Every option has a slot here, but only a selected
  // one has a mark in it.
  const marks = () =>
    [...document.querySelectorAll(".PlinthUI-Menu-SelectionIndicator")].map(
      (slot) => slot.childElementCount,
    );
  // The order is Name, Date, Hidden files, Locked files, Reset.
  expect(marks()).toEqual([0, 1, 0, 0, 0]);
  expect(row("Date").getAttribute("aria-checked")).toBe("true");
  // `selectedKeys` stays at "date" whatever is chosen. Reset therefore reports a change, while
  // Date is selected already and can't be cleared, so it reports none. Both still count as
  // actions.
  await option("Reset").click();
  await trigger.click();
  await option("Date").click();
  expect(onSelectionChange.mock.calls.map(keysOf)).toEqual([["reset"]]);
  expect(onAction.mock.calls.map(([key]) => key)).toEqual(["reset", "date"]);
});

test("sections have selections of their own, and only those that were given one", async () => {
  const onSelectionChange = vi.fn();
  await show({
    items: SECTIONS,
    selectionMode: { show: "multiple" },
    defaultSelectedKeys: { show: ["hidden"] },
    disabledKeys: new Set(["locked"]),
    onSelectionChange,
  });
  await trigger.click();
  // Only the two options of "show" have a slot, as "sort" and the lone Reset were given no mode.
  expect(document.querySelectorAll(".PlinthUI-Menu-SelectionIndicator")).toHaveLength(2);
  // A section without a title has no header.
  expect(document.querySelectorAll(".PlinthUI-Menu-SectionHeader")).toHaveLength(1);
  await expect.element(page.getByRole("group", { name: "Sort by" })).toBeVisible();
  expect(row("Locked files").getAttribute("aria-disabled")).toBe("true");
  await option("Hidden files").click();
  // Hidden files was selected from the start, so the click clears it and the reported set is
  // empty. The second argument tells which section changed.
  expect(onSelectionChange.mock.calls.map(keysOf)).toEqual([[]]);
  expect(onSelectionChange.mock.lastCall?.[1]).toEqual({ sectionId: "show" });
  // Name belongs to the section without a selection, so the count of calls must stay at 1.
  await option("Name").click();
  expect(onSelectionChange).toHaveBeenCalledTimes(1);
});

test("the end of a row shows what the item does", async () => {
  await show({ defaultOpen: true });
  // Open has a description too, "In a tab", but the shortcut wins.
  expect(row("Open").querySelector(".PlinthUI-Menu-OptionDescription")?.textContent).toBe("Enter");
  expect(row("Share").querySelector(".PlinthUI-Menu-OptionDescription")).toBeNull();
  expect(row("Share").querySelector(".PlinthUI-Menu-SubmenuChevron")).not.toBeNull();
  // Not by its rectangle, which the menu still moves as it appears.
  expect(getComputedStyle(row("Open")).height).toBe("36px");
});

test("the caller draws the trigger and the options, and holds whether the menu is open", async () => {
  const ref = { current: null as HTMLDivElement | null };
  await render(<Card listRef={ref} />);
  const button = page.getByRole("button", { name: "More false" });
  // Measured before opening. With an offset of 0 the top of the menu must settle exactly at the
  // bottom of the button.
  const { bottom } = button.element().getBoundingClientRect();
  await button.click();
  await expect.element(option("Remove false")).toBeVisible();
  expect(page.getByRole("menu", { name: "Card" }).element()).toBe(ref.current);
  await expect.poll(() => ref.current!.getBoundingClientRect().top).toBeCloseTo(bottom);
  // The drawn label contains the focus state, so the same option must be looked up as "Remove
  // true" once the pointer is on it.
  await option("Remove false").hover();
  await expect
    .element(option("Remove true"))
    .toHaveClass("PlinthUI-Menu-Option", "item", "option-1-true");
  await option("Remove true").click();
  await expect.poll(menus).toHaveLength(0);
});

test("the press that closes a menu reaches nothing behind it", async () => {
  await show();
  await trigger.click();
  // The position is taken while the row is still there. After the press, a point 5px inside its
  // corner must hit the covering layer and not the page behind.
  const { left, top } = row("Open").getBoundingClientRect();
  stopTimers();
  await option("Open").click();
  expect(document.elementFromPoint(left + 5, top + 5)).toBe(
    page.getByTestId("event-leak-prevention-layer").element(),
  );
});

test("a long press opens the menu where a press does something else", async () => {
  // Must come first, as the timers can only be advanced by hand once they are mocked.
  stopTimers();
  await show({ trigger: "longPress" });
  await trigger.click();
  expect(menus()).toHaveLength(0);
  const holdDown = () => vi.advanceTimersByTime(700);
  // The listener runs in the capture phase on the window, before handlers further down see the
  // release. Advancing 700ms there makes the quick click pass for a long press, whose default
  // threshold in react-aria is 500ms.
  window.addEventListener("pointerup", holdDown, { capture: true, once: true });
  await trigger.click();
  await expect.poll(menus).toHaveLength(1);
});

test("a parent component gets each press and key on an option once", async () => {
  const [onPress, onKeyDown] = [vi.fn(), vi.fn()];
  await render(
    <ListOptionEventsContext value={{ onPress, onKeyDown }}>
      <Menu items={ITEMS} triggerLabel="Document" />
    </ListOptionEventsContext>,
  );
  await trigger.click();
  await option("Copy").click();
  // The second argument of both handlers is the id of the option.
  expect(onPress.mock.calls.map(([, id]) => id)).toEqual(["copy"]);
  await expect.element(trigger).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  await expect.poll(focusedLabel).toBe("OpenEnter");
  await userEvent.keyboard("{ArrowDown}");
  await expect.poll(focusedLabel).toBe("Copy");
  // Enter was pressed on the trigger and so isn't counted. The arrow was pressed while Open still
  // had the focus, so its id is "open" and not "copy".
  expect(onKeyDown.mock.calls.map(([, id]) => id)).toEqual(["open"]);
});

test("a menu without a name for its trigger warns the developer", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  await show({ triggerLabel: undefined });
  // Comparing the whole list of calls also proves that the warning comes only once.
  expect(warn.mock.calls).toEqual([
    ["The `triggerLabel` prop is required when no `renderTrigger` or `children` is provided."],
  ]);
  warn.mockRestore();
});

const BY_SECTION =
  "Menu: an object `selectionMode` expects `selectedKeys`/`defaultSelectedKeys` to be records keyed by section id.";
const WHOLE =
  "Menu: a per-section `selectedKeys`/`defaultSelectedKeys` record requires the object form of `selectionMode`.";

// A set is iterable and thus counts as plain keys, not as a record. The last row has no mode at
// all, which is treated like a mode for the whole menu.
test.each<[string, Partial<ComponentProps<typeof Menu>>]>([
  [BY_SECTION, { selectionMode: { a: "single" }, selectedKeys: ["x"] }],
  [BY_SECTION, { selectionMode: { a: "single" }, defaultSelectedKeys: new Set(["x"]) }],
  [WHOLE, { selectionMode: "single", selectedKeys: { a: ["x"] } }],
  [WHOLE, { defaultSelectedKeys: { a: ["x"] } }],
])("misuse fails with %s", async (message, props) => {
  // Keeps React's own report of the failed render out of the test output.
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  await expect(show(props)).rejects.toThrow(message);
  error.mockRestore();
});

test("opens where there is room for all of its items", async () => {
  // Below the trigger, less than 120px of the 300px remain. Four rows of 36px need 144px, which
  // only fits in the 180px above it.
  await page.viewport(1000, 300);
  await render(
    <div style={{ position: "absolute", top: 180 }}>
      <Menu items={ITEMS} triggerLabel="Document" />
    </div>,
  );
  await trigger.click();
  const bottomOf = (element: Element) => element.getBoundingClientRect().bottom;
  await expect
    .poll(() => bottomOf(row("Delete")))
    .toBeLessThan(trigger.element().getBoundingClientRect().top);
});

test("an item whose action moves the focus out of the page's frame leaves it there", async () => {
  // The tests run inside a frame, so this input in the parent document is out of reach for the
  // focus handling of the page.
  const outside = parent.document.body.appendChild(parent.document.createElement("input"));
  onTestFinished(() => outside.remove());
  await show({ onAction: () => outside.focus() });
  await trigger.click();
  await option("Copy").click();
  await expect.poll(menus).toHaveLength(0);
  // Gives a late return of the focus to the trigger three frames and one timer to happen, so that
  // the check can't pass too early.
  for (let count = 0; count < 3; count++) await new Promise(requestAnimationFrame);
  await new Promise((resolve) => setTimeout(resolve));
  expect(parent.document.activeElement).toBe(outside);
});

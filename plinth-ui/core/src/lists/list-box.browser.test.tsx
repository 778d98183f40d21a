/*
 * Drives ListBox in a real browser by keyboard, mouse and genuine drag events, and checks the
 * resulting page. `show` renders a list of four birds unless told otherwise, and small helpers
 * read options and selection from the document at the moment they are called. Those helpers don't
 * see into a shadow tree, so the test for that case goes through a ref. Dragging uses `startDrag`,
 * whose result moves and drops what was picked up; a drag must end with `drop`, which also
 * restores the browser's normal handling.
 */
import { stopTimers } from "@kyr/test-kit/stop-timers.ts";
import { type ComponentProps, type ReactNode, useMemo } from "react";
import { I18nProvider } from "react-aria/I18nProvider";
import { createPortal } from "react-dom";
import { beforeEach, expect, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import * as gallery from "./list-box.gallery.tsx";
import { ListBox } from "./list-box.tsx";
import type { ListBoxHandle } from "./list-box-handle.ts";
import type { ListEntry, ListItem } from "./list-option.tsx";

const BIRDS: readonly ListEntry[] = ["Crane", "Finch", "Heron", "Stork"].map((label) => ({
  id: label.toLowerCase(),
  label,
}));

/**
 * The ids inside are numbers, unlike those of the birds, and the last section has an empty title:
 * it gets no header, but still its group and a line before it.
 */
const SECTIONS: readonly ListEntry[] = [
  { id: "small", title: "Small", children: [{ id: 1, label: "Finch" }] },
  { id: "large", title: "Large", children: [{ id: 2, label: "Heron" }] },
  { id: "other", title: "", children: [{ id: 3, label: "Emu" }] },
];

/**
 * The given props come after the defaults, so even `items: undefined` replaces the birds, which
 * the last test relies on.
 */
const show = (props: ComponentProps<typeof ListBox> = {}) =>
  render(
    <ThemeProvider theme="light">
      <ListBox items={BIRDS} label="Birds" {...props} />
    </ThemeProvider>,
  );

const options = () => [...document.querySelectorAll<HTMLElement>("[role=option]")];
const texts = () => options().map(({ textContent }) => textContent);
const option = (name: string) => page.getByRole("option", { name, exact: true });
const list = () => document.querySelector<HTMLElement>(".PlinthUI-ListBox")!;
/**
 * Options that aren't selected yield an empty array, which `flatMap` drops, so the texts of the
 * selected ones remain.
 */
const selected = () => options().flatMap((each) => (each.dataset.selected ? each.textContent : []));

// Some tests compare positions, so they need a window of known size.
beforeEach(() => page.viewport(900, 700));

test("a person finds an option by typing, and chooses it", async () => {
  const onSelectionChange = vi.fn();
  await show({ selectionMode: "single", disabledKeys: ["finch"], onSelectionChange });
  // The arrow moves from Crane to Heron because Finch is disabled and gets skipped.
  await userEvent.keyboard("{Tab}{ArrowDown}");
  await expect.element(option("Heron")).toHaveFocus();
  stopTimers();
  // Both letters belong to one search, "st". React-aria forgets what was typed after a pause.
  await userEvent.keyboard("st");
  await expect.element(option("Stork")).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  expect(selected()).toEqual(["Stork"]);
  // The callback receives a set of keys, spread here to compare it as an array.
  expect([...onSelectionChange.mock.lastCall![0]]).toEqual(["stork"]);
  // Pressed again, it is no longer selected.
  await option("Stork").click();
  expect(selected()).toEqual([]);
});

test("Escape is left to the surroundings where the list is set to do so", async () => {
  await show({
    selectionMode: "single",
    defaultSelectedKeys: ["crane"],
    escapeKeyBehavior: "none",
  });
  // By default Escape would clear the selection.
  await userEvent.keyboard("{Tab}{Escape}");
  expect(selected()).toEqual(["Crane"]);
});

test.each([
  ["en-US", "{ArrowRight}"],
  ["ar-EG", "{ArrowLeft}"],
])("a horizontal list runs with the text in %s", async (locale, next) => {
  await render(
    <I18nProvider locale={locale}>
      <ThemeProvider theme="light">
        <ListBox items={BIRDS} label="Birds" orientation="horizontal" selectionMode="single" />
      </ThemeProvider>
    </I18nProvider>,
  );
  await userEvent.keyboard(`{Tab}${next}`);
  await expect.element(option("Finch")).toHaveFocus();
  // If the options share one top edge, the set has a single member, so they stand in one row.
  expect(new Set(options().map((each) => each.getBoundingClientRect().top)).size).toBe(1);
  expect(list().dataset).toMatchObject({ layout: "stack", orientation: "horizontal" });
});

test("the sections of a horizontal list are in one row, too", async () => {
  await show({ items: SECTIONS, orientation: "horizontal" });
  const lefts = options().map((each) => each.getBoundingClientRect().left);
  expect(new Set(options().map((each) => each.getBoundingClientRect().top)).size).toBe(1);
  // `toSorted` returns a copy, so this compares the order in the document with the order from left
  // to right.
  expect(lefts).toEqual(lefts.toSorted((a, b) => a - b));
  expect(list().scrollWidth).toBe(list().clientWidth);
  // The lines between them have no role that could have an orientation.
  expect(list().querySelector(".PlinthUI-Separator")).not.toHaveAttribute("aria-orientation");
});

test("sections have headers, and lines between them that no screen reader mentions", async () => {
  await show({ items: SECTIONS, showSectionHeader: true });
  const headers = document.querySelectorAll(".PlinthUI-ListBox-SectionHeader");
  expect([...headers].map(({ textContent }) => textContent)).toEqual(["Small", "Large"]);
  // Takes the first library class of each child, which gives the order of sections and lines.
  expect([...list().children].map((each) => each.className.match(/PlinthUI-[\w-]+/)?.[0])).toEqual([
    "PlinthUI-ListBox-Section",
    "PlinthUI-Separator",
    "PlinthUI-ListBox-Section",
    "PlinthUI-Separator",
    "PlinthUI-ListBox-Section",
  ]);
  await expect.element(page.getByRole("group", { name: "Large" })).toBeVisible();
  // The search by role passes over what is hidden from assistive technology. The lines are in the
  // document, as shown above, yet none is found.
  expect(page.getByRole("separator").elements()).toEqual([]);
});

test("the caller draws headers and options, down to their elements", async () => {
  await show({
    items: SECTIONS,
    selectionMode: "single",
    selectedKeys: [2],
    showSectionHeader: true,
    // For the section "large" this returns false, which leaves the default header in place.
    renderSectionHeader: ({ key, rendered }, ref, headingProps) =>
      key === "small" && <h3 {...headingProps} ref={ref as never}>{`Very ${rendered}`}</h3>,
    optionClassName: ({ id }, { isSelected }) => `bird-${id}-${isSelected}`,
    renderOption: ({ key, rendered }, { optionProps, isSelected }, ref) => (
      <li {...optionProps} ref={ref}>{`${key} ${rendered} ${isSelected}`}</li>
    ),
  });
  expect(texts()).toEqual(["1 Finch false", "2 Heron true", "3 Emu false"]);
  expect(options()[1]?.className).toBe("bird-2-true");
  await expect.element(page.getByRole("group", { name: "Very Small" })).toBeVisible();
  // Nothing given, the default header stays.
  expect(document.querySelectorAll(".PlinthUI-ListBox-SectionHeader")).toHaveLength(1);
});

test.each<[string, string, ComponentProps<typeof ListBox>]>([
  ["its label", "Birds", {}],
  ["an aria-label before its label", "Animals", { "aria-label": "Animals" }],
  ["another element before its label", "Zoo", { "aria-labelledby": "zoo" }],
])("a list is named by %s", async (_, name, props) => {
  // The paragraph has to be on the page before the list, whose third case takes its name from the
  // id "zoo".
  await render(<p id="zoo">Zoo</p>);
  await show(props);
  await expect.element(page.getByRole("listbox", { name, exact: true })).toBeVisible();
});

test("an empty list says so", async () => {
  await show({ items: [] });
  expect(list().dataset.empty).toBe("true");
  expect(list().childElementCount).toBe(0);
});

test("the handle shows and focuses options, and leaves alone what isn't there", async () => {
  const handle = { current: null as ListBoxHandle | null };
  // A row is 36 px high, so two of the four fit into 72.
  await show({ listBoxHandle: handle, style: { height: 72 } });
  // No option has this key, so nothing is found and nothing scrolls.
  handle.current?.scrollIntoView("nobody");
  expect(list().scrollTop).toBe(0);
  handle.current?.scrollIntoView("heron");
  // Heron, the third row, spans 72 to 108. Showing its lower edge takes 108 - 72 = 36.
  expect(list().scrollTop).toBe(36);
  handle.current?.scrollIntoView("heron", { block: "start" });
  // With "start" its upper edge moves to the top, at 72, which is also as far as the list scrolls:
  // 4 * 36 - 72.
  expect(list().scrollTop).toBe(72);
  handle.current?.setFocusedKey("crane");
  await expect.element(option("Crane")).toHaveFocus();
  expect(list().scrollTop).toBe(0);
});

/** Renders its children into a shadow tree. */
function InShadow({ children }: { readonly children: ReactNode }) {
  // The host is created once per mounting. Without the memo, a new rendering would attach another
  // shadow tree and move the children there.
  const root = useMemo(() => {
    const host = document.body.appendChild(document.createElement("div"));
    return host.attachShadow({ mode: "open" });
  }, []);
  return createPortal(children, root as unknown as Element);
}

test("in a shadow tree the focused option is scrolled into sight as well", async () => {
  const handle = { current: null as ListBoxHandle | null };
  const ref = { current: null as HTMLUListElement | null };
  await render(
    <InShadow>
      <ListBox ref={ref} items={BIRDS} label="Birds" listBoxHandle={handle} />
    </InShadow>,
  );
  // Spying begins after rendering, so scrolling done while mounting isn't counted.
  const shown = vi.spyOn(Element.prototype, "scrollIntoView");
  ref.current?.querySelector<HTMLElement>("[data-key=stork]")?.focus();
  // `contexts` holds the element on which each call was made. The check is polled because the
  // scrolling happens in an effect after the focus has moved.
  await expect.poll(() => shown.mock.contexts.at(-1)).toHaveProperty("dataset.key", "stork");
  shown.mockRestore();
});

const pause = (duration: number) => new Promise((resolve) => setTimeout(resolve, duration));

/**
 * What the browser reports about an intercepted drag. It is handed back unchanged with the drag
 * events that follow.
 */
interface DragData {
  items: { mimeType: string; data: string }[];
  dragOperationsMask: number;
}

/** Presses the real mouse on an element and drags from there, as the browser sees it. */
async function startDrag(element: Element) {
  const { left, top } = element.getBoundingClientRect();
  // The test may run inside a frame, while the browser expects positions in the whole page. In a
  // frame that lies 100 px from the left, an x of 20 becomes 120.
  const frame = window.frameElement?.getBoundingClientRect() ?? { left: 0, top: 0 };
  const at = (x: number, y: number) => ({ x: x + frame.left, y: y + frame.top });
  const session = cdp();
  const press = (type: "Pressed" | "Moved" | "Released", x: number, y: number) =>
    session.send("Input.dispatchMouseEvent", {
      type: `mouse${type}`,
      ...at(x, y),
      button: "left",
      buttons: type === "Released" ? 0 : 1,
      clickCount: 1,
    });
  // Interception and its listener must be in place before the mouse moves; otherwise the event
  // could pass unheard and the promise would stay pending.
  await session.send("Input.setInterceptDrags", { enabled: true });
  const intercepted = new Promise<DragData>((resolve) =>
    session.on("Input.dragIntercepted", ({ data }) => resolve(data)),
  );
  await press("Pressed", left + 20, top + 10);
  // Moving with the button held is what turns the press into a drag.
  await press("Moved", left + 30, top + 15);
  const data = await intercepted;
  const drag = (type: "dragEnter" | "dragOver" | "drop", x: number, y: number) =>
    session.send("Input.dispatchDragEvent", { type, ...at(x, y), data });
  await drag("dragEnter", left + 30, top + 15);
  return {
    over: (y: number) => drag("dragOver", left + 30, y),
    async drop(y: number) {
      // Drop first, then release the button, then end the interception, so that the next test
      // starts with an ordinary mouse.
      await drag("drop", left + 30, y);
      await press("Released", left + 30, y);
      await session.send("Input.setInterceptDrags", { enabled: false });
    },
  };
}

test("dragged options go where they are dropped, and the list scrolls on the way", async () => {
  await render(
    <ThemeProvider theme="light">
      <gallery.Reorder />
    </ThemeProvider>,
  );
  const { top, bottom, height } = list().getBoundingClientRect();
  const drag = await startDrag(option("Page 2").element());
  expect(selected()).toEqual([]);
  // In the middle of the list a place to drop is marked, but nothing scrolls.
  await drag.over(top + height / 2);
  await expect.poll(() => document.querySelectorAll("[data-drop-target]").length).toBe(1);
  expect(list().scrollTop).toBe(0);
  // At 4 px from the lower edge the list scrolls by itself for as long as the drag stays there.
  await drag.over(bottom - 4);
  await expect.poll(() => list().scrollTop).toBeGreaterThan(200);
  await pause(60);
  await drag.over(top + height / 2);
  // Back in the middle the scrolling must have stopped, so the position is the same 60 ms later.
  const { scrollTop } = list();
  await pause(60);
  expect(list().scrollTop).toBe(scrollTop);
  await drag.drop(top + height / 2);
  // Page 2 began at index 1 and is dropped where the scrolled list now has its middle. The
  // unchanged count below shows that it was moved, not copied or lost.
  await expect.poll(() => texts().indexOf("Page 2")).toBeGreaterThan(7);
  expect(texts()).toHaveLength(24);
});

test("options are moved by keyboard, too, past the last one as well", async () => {
  await render(
    <ThemeProvider theme="light">
      <gallery.Reorder />
    </ThemeProvider>,
  );
  await userEvent.keyboard("{Tab}");
  await expect.element(option("Page 1")).toHaveFocus();
  // Enter picks the option up, and the focus goes to a place between options whose label contains
  // "Insert". {End} then leads to the last such place, and the second Enter drops it there.
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => document.activeElement?.getAttribute("aria-label")).toMatch("Insert");
  await userEvent.keyboard("{End}{Enter}");
  await expect.poll(() => texts().at(-1)).toBe("Page 1");
});

test("options can go to the end of their section, too", async () => {
  const onReorder = vi.fn();
  const sections = [
    { id: "birds", title: "Birds", children: BIRDS as ListItem[] },
    { id: "fish", title: "Fish", children: [{ id: "trout", label: "Trout" }] },
  ];
  await show({ items: sections, enableReorder: true, onReorder });
  const { bottom } = option("Stork").element().getBoundingClientRect();
  const drag = await startDrag(option("Crane").element());
  // The first only enters the option.
  await drag.over(bottom - 6);
  await drag.over(bottom - 4);
  const place = () => document.querySelector("[data-drop-target]")?.getBoundingClientRect().top;
  // The indicator takes no height, so its upper edge coincides with the lower edge of Stork.
  await expect.poll(place).toBe(bottom);
  await drag.drop(bottom - 4);
  // The place is named after the last bird, not before the next section, which keeps Crane among
  // the birds.
  const target = { type: "item", key: "stork", dropPosition: "after" };
  await expect.poll(() => onReorder.mock.lastCall?.[0]).toMatchObject({ target });
});

test("what an option shows is not drawn again for what happens to others", async () => {
  const icon = vi.fn(() => null);
  const items = (BIRDS as readonly ListItem[]).map((bird) => ({ ...bird, icon }));
  await show({ items, selectionMode: "single" });
  // Forgets the calls of the first rendering, when the icons do have to be drawn. From here on,
  // moving the focus and selecting must cause none.
  icon.mockClear();
  await userEvent.keyboard("{Tab}{ArrowDown}{Enter}");
  await expect.element(option("Finch")).toHaveAttribute("data-selected", "true");
  expect(icon).not.toHaveBeenCalled();
});

test("a list that nothing can be dragged in has no drag handles", async () => {
  await show();
  expect(options().some(({ draggable }) => draggable)).toBe(false);
});

test("a list without items throws", async () => {
  // Errors thrown while rendering are also written to the console, so both outputs are silenced
  // until the end of the test.
  const complaints = [vi.spyOn(console, "error"), vi.spyOn(console, "warn")];
  for (const each of complaints) each.mockImplementation(() => {});
  await expect(show({ items: undefined })).rejects.toThrow(
    "ListBox: You must provide a `state` or `items` prop to render the listbox.",
  );
  // An empty label is treated like a section, hence the wording of this message.
  await expect(show({ items: [{ id: 1, label: "" }] })).rejects.toThrow(
    "ListSection should not be passed to ListOption",
  );
  for (const each of complaints) each.mockRestore();
});

/*
 * Runs the list box in a real browser, so that scrolling, layout and focus are the browser's own.
 * Most tests mount it through `show`, with nine pages in a low box, or through `showVirtualized`,
 * with a thousand pages in rows of 36 pixels. The expected scroll offsets and page numbers are
 * worked out from that row size. The small query helpers read the document afresh at each call,
 * since a virtualized list keeps changing which options exist.
 */
import { stopTimers } from "@kyr/test-kit/stop-timers.ts";
import type { ReactNode } from "react";
import { ListStateContext } from "react-aria-components/ListBox";
import { ListLayout, Virtualizer } from "react-aria-components/Virtualizer";
import { useListState } from "react-stately/useListState";
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import type { ListBoxHandle } from "./list-box-handle.ts";
import type { ListEntry } from "./list-option.tsx";
import {
  ListBoxItemRenderer,
  UNSAFE_ListBox,
  type UnsafeListBoxProps,
} from "./unsafe-list-box.tsx";

// In tests the library renders all items of a virtualized list, unless this is set.
vi.stubGlobal("process", { env: { VIRT_ON: "true" } });

/**
 * Ids are numbers starting at 1, so in the virtualized list page n begins at (n - 1) * 36 pixels.
 */
const PAGES: readonly ListEntry[] = Array.from({ length: 1000 }, (_, index) => ({
  id: index + 1,
  label: `Page ${index + 1}`,
}));

const SECTIONS: readonly ListEntry[] = ["A", "B"].map((id) => ({
  id,
  title: `Section ${id}`,
  children: [{ id: `${id}1`, label: `${id} one` }],
}));

const inTheme = (children: ReactNode) =>
  render(<ThemeProvider theme="light">{children}</ThemeProvider>);

/**
 * The given props are spread last, so a test can replace the items, the name or the style. The
 * button gives the focus somewhere else to go.
 */
const show = (props: UnsafeListBoxProps = {}) =>
  inTheme(
    <>
      <UNSAFE_ListBox items={PAGES.slice(0, 9)} label="Pages" style={{ height: 108 }} {...props} />
      <button type="button">Elsewhere</button>
    </>,
  );

/**
 * At a height of 360 pixels and 36 per row, ten options fill the view.
 */
const showVirtualized = (props: UnsafeListBoxProps = {}) =>
  inTheme(
    <>
      <Virtualizer layout={ListLayout} layoutOptions={{ rowSize: 36, headingSize: 36 }}>
        <UNSAFE_ListBox items={PAGES} label="Pages" style={{ height: 360 }} {...props} />
      </Virtualizer>
      <button type="button">Elsewhere</button>
    </>,
  );

const list = () => document.querySelector<HTMLElement>(".PlinthUI-ListBox")!;
const options = () => [...document.querySelectorAll<HTMLElement>("[role=option]")];
/**
 * Without `exact`, "Page 1" would also match "Page 10" and "Page 100".
 */
const option = (name: string) => page.getByRole("option", { name, exact: true });
const nextFrame = () => new Promise((resolve) => requestAnimationFrame(() => resolve(undefined)));

beforeEach(() => page.viewport(800, 600));

test("options are drawn, chosen and found like those of a menu", async () => {
  const onAction = vi.fn();
  await show({
    onAction,
    optionClassName: ({ id }, { isFocused }) => `page-${id}-${isFocused}`,
    renderOption: ({ label }, { isFocused }) => `${label}${isFocused ? "!" : ""}`,
  });
  await userEvent.keyboard("{Tab}");
  // The "!" is drawn for the focused option alone, so finding this name already shows that Tab
  // reached the first page.
  await expect.element(option("Page 1!")).toHaveClass("PlinthUI-ListBox-Option", "page-1-true");
  stopTimers();
  await userEvent.keyboard("page 7{Enter}");
  expect(onAction.mock.calls.map(([key]) => key)).toEqual([7]);
  await expect.element(page.getByRole("listbox", { name: "Pages" })).toBeVisible();
});

test("entries are drawn again when the look of options changes", async () => {
  const content = (mark: string) => (
    <UNSAFE_ListBox items={SECTIONS} label="All" renderOption={({ label }) => `${label}${mark}`} />
  );
  // Both renders share the same items, and just `renderOption` differs. Options cached by entry
  // would keep their "?" if the looks were not among the list's dependencies.
  const { rerender } = await render(content("?"));
  await rerender(content("!"));
  expect(options().map(({ textContent }) => textContent)).toEqual(["A one!", "B one!"]);
});

test("only what is in sight of a long list is in the page, lines between its sections too", async () => {
  await showVirtualized();
  // Ten rows are in sight; the limit leaves room for some rendered beyond the edges, yet is far
  // below 1000.
  expect(options().length).toBeLessThan(40);
  await showVirtualized({ items: SECTIONS, showSectionHeader: true });
  const lines = [...document.querySelectorAll(".PlinthUI-ListBox-Section")].map(
    (section) => getComputedStyle(section, "::before").height,
  );
  // The first section has nothing above it to be parted from, so just the second has a line of one
  // pixel.
  expect(lines).toEqual(["auto", "1px"]);
});

test("the sections of a horizontal list are in one row", async () => {
  const children = ["One", "Two"].map((label) => ({ id: label, label }));
  const items = [{ id: "A", title: "A", children }, ...SECTIONS.slice(1)];
  await show({ items, orientation: "horizontal" });
  const places = options().map((each) => each.getBoundingClientRect());
  // Two options of the first section and one of the second share one top edge and have three
  // different left edges.
  expect(new Set(places.map(({ top }) => top)).size).toBe(1);
  expect(new Set(places.map(({ left }) => left)).size).toBe(3);
});

test("screen readers get the position of an option among all, also in sections", async () => {
  await showVirtualized({ items: SECTIONS, showSectionHeader: true });
  const places = options().map(({ ariaPosInSet, ariaSetSize }) => [ariaPosInSet, ariaSetSize]);
  // "B one" is alone in its section, but counts as the second of two in the whole list.
  expect(places).toEqual([
    ["1", "2"],
    ["2", "2"],
  ]);
});

test("a person goes through a long list with the keyboard and never loses the focus", async () => {
  await showVirtualized();
  await userEvent.keyboard("{Tab}{End}");
  await expect.element(option("Page 1000")).toHaveFocus();
  await userEvent.keyboard("{Home}");
  await expect.element(option("Page 1")).toHaveFocus();
  // Thirty presses down from Page 1 lead to Page 31.
  await userEvent.keyboard(`{ArrowDown>30/}`);
  await expect.element(option("Page 31")).toHaveFocus();
  const isInView = () => {
    const { top, bottom } = option("Page 31").element().getBoundingClientRect();
    const view = list().getBoundingClientRect();
    return top >= view.top && bottom <= view.bottom;
  };
  // Polled, because the focus may arrive before the scrolling has settled.
  await expect.poll(isInView).toBe(true);
});

test("an option can be chosen as soon as it is scrolled into sight", async () => {
  await showVirtualized({ selectionMode: "single" });
  // 3600 / 36 = 100 rows lie above the view, so Page 101 is at its top.
  list().scrollTop = 3600;
  await nextFrame();
  const { left, top } = list().getBoundingClientRect();
  // A point 90 pixels down is two and a half rows in, which is the third row: Page 103. Clicking a
  // point avoids waiting for the option to be found first.
  await userEvent.click(document.documentElement, { position: { x: left + 90, y: top + 90 } });
  await expect.element(option("Page 103")).toHaveAttribute("aria-selected", "true");
});

test("options that stay in sight are not drawn again by scrolling", async () => {
  const drawn: string[] = [];
  const renderOption: UnsafeListBoxProps["renderOption"] = ({ label }) => {
    drawn.push(label);
    return label;
  };
  await showVirtualized({ renderOption });
  await expect.element(option("Page 1")).toBeVisible();
  // Emptied in place, since `renderOption` keeps pushing to this same array; from here on it
  // records what scrolling draws.
  drawn.length = 0;
  // Ten rows further, Pages 11 to 20 fill the view. Page 20 has to be drawn for it, while Page 10
  // was drawn at the start.
  list().scrollTop = 360;
  await expect.element(option("Page 20")).toBeVisible();
  expect(drawn).toContain("Page 20");
  expect(drawn).not.toContain("Page 10");
});

/** Takes an option out of the page for a moment, as a virtualizer may. */
async function replace(element: Element) {
  // Read before the removal, after which the element has no parent.
  const { parentElement: parent } = element;
  element.remove();
  // The browser drops the focus to the body when the focused element leaves the page.
  expect(document.activeElement).toBe(document.body);
  await nextFrame();
  parent?.append(element);
  await nextFrame();
  await nextFrame();
}

test("the focus comes back to an option that was replaced on the way", async () => {
  await showVirtualized();
  await userEvent.keyboard("{Tab}{ArrowDown}");
  await expect.element(option("Page 2")).toHaveFocus();
  const focused = option("Page 2").element();
  await replace(focused);
  expect(document.activeElement).toBe(focused);
  // The focus is not taken back once the person has moved it elsewhere.
  await page.getByRole("button").click();
  // Leaves the focus on the body, as a removal would, so that the list has to tell the two cases
  // apart. `replace` also expects the body to be active.
  (document.activeElement as HTMLElement).blur();
  await replace(focused);
  expect(document.activeElement).toBe(document.body);
});

test("the handle reaches options that are far from being rendered", async () => {
  const handle = { current: null as ListBoxHandle | null };
  await showVirtualized({ listBoxHandle: handle });
  // Page 500 is not rendered yet, and `setFocusedKey` does nothing for an option it cannot find.
  handle.current?.setFocusedKey(500);
  expect(document.activeElement).toBe(document.body);
  handle.current?.scrollIntoView(500);
  // 499 rows lie above Page 500, which puts it at the very top with Page 509 as the tenth row.
  await expect.poll(() => list().scrollTop).toBe(499 * 36);
  await expect.element(option("Page 500")).toBeVisible();
  await expect.element(option("Page 509")).toBeVisible();
  handle.current?.setFocusedKey(502);
  await expect.element(option("Page 502")).toHaveFocus();
  // The list, just entered, still scrolls to what has the focus.
  await nextFrame();
  handle.current?.scrollIntoView(1000);
  // The list cannot scroll past its end, so Pages 991 to 1000 fill the last view.
  await expect
    .poll(() => options().some(({ textContent }) => textContent === "Page 991"))
    .toBe(true);
  // A key that no entry has must be passed over without an error.
  handle.current?.scrollIntoView("nobody");
});

test("the handle of a short list scrolls as little as it can", async () => {
  const handle = { current: null as ListBoxHandle | null };
  await show({ listBoxHandle: handle });
  handle.current?.scrollIntoView(4);
  // Page 4 ends at 4 * 36 = 144 pixels, 36 below the edge of the 108 pixel box.
  expect(list().scrollTop).toBe(36);
  handle.current?.scrollIntoView(4, { block: "start" });
  // With `start`, the three rows above it are scrolled away: 3 * 36 = 108.
  expect(list().scrollTop).toBe(108);
});

function WithOuterState({ children }: { readonly children: ReactNode }) {
  // The state is empty, as its mere presence in the context is what counts here.
  const state = useListState({ items: [], children: () => (<p />) as never });
  return <ListStateContext value={state}>{children}</ListStateContext>;
}

test("props that an outer state makes useless cause one warning", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  await inTheme(
    <WithOuterState>
      <UNSAFE_ListBox aria-label="One" showSectionHeader />
    </WithOuterState>,
  );
  // `showSectionHeader` is not among the props that the warning is about.
  expect(warn).not.toHaveBeenCalled();
  for (const name of ["Two", "Three"]) {
    await inTheme(
      <WithOuterState>
        <UNSAFE_ListBox aria-label={name} sectionClassName="section" />
      </WithOuterState>,
    );
  }
  // Two lists misuse a prop, yet one warning comes. An earlier test that caused it would make this
  // one fail.
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^ListBox: If a state/));
  warn.mockRestore();
});

test("a missing entry throws", async () => {
  // Keeps React's report of the expected error out of the output.
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  await expect(render(<ListBoxItemRenderer />)).rejects.toThrow("Item is required");
  error.mockRestore();
});

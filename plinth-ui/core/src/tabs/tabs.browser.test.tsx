/*
 * Runs the tabs in a real browser and checks keyboard selection, dropped panel state, a selection
 * held by the caller, and removal. The tests share two locators and one list of children. A
 * locator looks its element up when it is used, so `panel` can be made before anything is rendered
 * and stands for whichever panel is there at that moment.
 */
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { Removable } from "./tabs.gallery.tsx";
import { TabItem, Tabs } from "./tabs.tsx";

const tab = (name: string) => page.getByRole("tab", { name });
const panel = page.getByRole("tabpanel");

function Counter() {
  const [count, setCount] = useState(0);
  return (
    <button type="button" onClick={() => setCount(count + 1)}>
      {`Pressed ${count}`}
    </button>
  );
}

/**
 * Only the three `TabItem`s become tabs; the text, the `<b>` and `undefined` are left out. "a" and
 * "c" hold the same component in the same place, where React would carry the count over if both
 * panels shared one key.
 */
const three = [
  <TabItem key="a" value="a" title="One" className="mine" data-block-id="p">
    <Counter />
  </TabItem>,
  "text",
  <b key="b">markup</b>,
  undefined,
  <TabItem key="c" value="c" title="Two">
    <Counter />
  </TabItem>,
  <TabItem key="d" value="d" title="Three">
    Last
  </TabItem>,
];

test("arrow keys select the next tab that can be, each with a panel of its own", async () => {
  const onSelectionChange = vi.fn();
  await render(
    <Tabs aria-label="Tabs" disabledValues={["c"]} onSelectionChange={onSelectionChange}>
      {three}
    </Tabs>,
  );
  expect(page.getByRole("tab").elements()).toHaveLength(3);
  await expect.element(panel).toHaveAccessibleName("One");
  await expect.element(panel).toHaveClass("Plinth-Tabs-TabPanel", "mine");
  await expect.element(panel).toHaveAttribute("data-block-id", "p");
  // Tab enters the row at the selected "a"; the arrow then passes over the disabled "c" and lands
  // on "d".
  await userEvent.keyboard("{Tab}{ArrowRight}");
  await expect.element(tab("Three")).toHaveFocus();
  await expect.element(panel).toHaveTextContent("Last");
  expect(onSelectionChange).toHaveBeenLastCalledWith("d");
});

test("what a panel holds is dropped when another tab is selected", async () => {
  await render(<Tabs aria-label="Tabs">{three}</Tabs>);
  await panel.getByRole("button").click();
  await expect.element(panel).toHaveTextContent("Pressed 1");
  await tab("Two").click();
  await expect.element(panel).toHaveTextContent("Pressed 0");
});

test("shows the tab that it is given, whatever is pressed", async () => {
  await render(
    <Tabs aria-label="Tabs" selectedValue="d" onSelectionChange={() => {}}>
      {three}
    </Tabs>,
  );
  await tab("One").click();
  await expect.element(panel).toHaveTextContent("Last");
});

test("tabs can be removed with a press or with Backspace", async () => {
  await render(<Removable />);
  const cross = (name: string) =>
    tab(name).element().querySelector(".PlinthUI-ActionIconButton") as HTMLElement;
  expect(getComputedStyle(cross("Page 2")).opacity).toBe("0");
  const { left, top } = cross("Page 2").getBoundingClientRect();
  // An element with hidden visibility can't be hit, so the point 8 px inside the cross belongs to
  // the tab.
  expect(document.elementFromPoint(left + 8, top + 8)).toBe(tab("Page 2").element());
  await tab("Page 2").hover();
  await expect.poll(() => getComputedStyle(cross("Page 2")).opacity).toBe("1");
  await userEvent.click(cross("Page 2"));
  await expect.element(tab("Page 2")).not.toBeInTheDocument();
  // Names match by part, so "Page 1" also finds "Page 10" to "Page 14", and `first` picks the
  // right one. Page 2 wasn't selected, so its removal leaves the selection alone.
  await expect.element(tab("Page 1").first()).toHaveAttribute("aria-selected", "true");
  await tab("Page 3").click();
  // Page 3 is selected by now, so both focus and selection have to move on to Page 4.
  await userEvent.keyboard("{Backspace}");
  await expect.element(tab("Page 3")).not.toBeInTheDocument();
  await expect.element(tab("Page 4")).toHaveFocus();
  await expect.element(panel).toHaveAccessibleName("Page 4");
  await userEvent.keyboard("{Backspace}");
  await expect.element(tab("Page 5")).toHaveFocus();
  await expect.element(panel).toHaveAccessibleName("Page 5");
  await userEvent.keyboard("{End}");
  await expect.element(tab("Page 14")).toHaveFocus();
  await expect.element(tab("Page 14")).toBeInViewport({ ratio: 1 });
});

test.each([
  ["TabItem requires a value prop", {}],
  ["TabItem requires a title prop", { value: "a" }],
  ["TabItem requires children", { value: "a", title: "One" }],
])("an item by itself fails with %j", async (message, props) => {
  // Called as a plain function, which works because it uses no hooks. The checks run in order, so
  // each row supplies the prop that the row before it lacked.
  expect(() => TabItem(props as never)).toThrow(message);
});

/*
 * Checks text and icon buttons in a real browser, through the DOM they produce: state attributes,
 * ARIA attributes, computed styles and calls of the handlers. Most tests render a single button
 * and reach it through one shared locator, while the test with two buttons tells them apart by
 * name. Pointer and keyboard steps build on each other within a test, since focus and hover last
 * from one step to the next.
 */
import { CloseIcon } from "@kyr/icons/icons-16.tsx";
import type { ComponentProps } from "react";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { Popover, PopoverContent, PopoverTrigger } from "../popover/popover.tsx";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { ActionButton } from "./action-button.tsx";
import { ActionButtonContext } from "./action-button-context.ts";
import { ActionIconButton, type ActionIconButtonProps } from "./action-icon-button.tsx";

/**
 * A locator looks the element up at each use, so it still finds the button after a rerender has
 * replaced the DOM node.
 */
const button = page.getByRole("button");

/**
 * Renders the same DOM as the plain element, so the checks for `elementType` can be the same for a
 * component and for a tag name.
 */
function CustomButton(props: ComponentProps<"button">) {
  return <button {...props} />;
}

test("is pressed by mouse and keyboard, and exposes its state while it is", async () => {
  const onPress = vi.fn();
  // Being a mock, it records the state that the button passes to a `className` function.
  const className = vi.fn(() => "mine");
  await render(
    <>
      <ActionButton label="Save" onPress={onPress} className={className} data-block-id="b" />
      <p>Elsewhere</p>
    </>,
  );
  await expect.element(button).toHaveClass("PlinthUI-ActionButton", "mine");
  await expect.element(button).toHaveAttribute("data-block-id", "b");
  await userEvent.hover(document.body);
  await button.click();
  await expect.element(button).toHaveAttribute("data-hovered", "true");
  // The click has focused the button, but focus from a mouse doesn't count as visible.
  await expect.element(button).not.toHaveAttribute("data-focus-visible");
  // Goes to the button because the click left the focus there. Using the keyboard is also what
  // makes that focus visible.
  await userEvent.keyboard("{Enter}");
  await expect.element(button).toHaveAttribute("data-focus-visible", "true");
  // One press from the click and one from Enter.
  expect(onPress).toHaveBeenCalledTimes(2);
  // The pointer hasn't moved since the click, so hover is still true, while the press has already
  // ended.
  expect(className).toHaveBeenLastCalledWith({
    isHovered: true,
    isFocused: true,
    isPressed: false,
    isDisabled: false,
    isFocusVisible: true,
  });
  await page.getByText("Elsewhere").hover();
  await expect.element(button).not.toHaveAttribute("data-hovered");
});

test("a disabled button can't be reached, also when it renders another component", async () => {
  const onPress = vi.fn();
  const { rerender } = await render(<ActionButton label="Save" isDisabled onPress={onPress} />);
  // Switching from a tag name to a component changes the element type, so React mounts a new root
  // in each round.
  for (const elementType of ["button", CustomButton] as const) {
    await rerender(
      <ActionButton label="Save" elementType={elementType} isDisabled onPress={onPress} />,
    );
    await expect.element(button).toBeDisabled();
    await expect.element(button).toHaveAttribute("type", "button");
    // Without `force` the click would wait for the button to become enabled.
    await button.click({ force: true });
    // Tab finds no enabled button to stop at, so Enter has nothing to press.
    await userEvent.keyboard("{Tab}{Enter}");
    await expect.element(button).not.toHaveAttribute("data-hovered");
    await expect.element(button).not.toHaveAttribute("data-focused");
  }
  // Covers the attempts of both rounds, as the mock is never reset.
  expect(onPress).not.toHaveBeenCalled();
});

test("a click on a disabled button doesn't cost it the first one after that", async () => {
  const onPress = vi.fn();
  const { rerender } = await render(<ActionButton label="Save" isDisabled onPress={onPress} />);
  await button.click({ force: true });
  // Updates the same component instance, so anything the ignored click left behind in its state
  // would still be there for the next click.
  await rerender(<ActionButton label="Save" onPress={onPress} />);
  await button.click();
  expect(onPress).toHaveBeenCalledOnce();
});

test("opens the popover around it and does its own work too", async () => {
  const onPress = vi.fn();
  await render(
    <ThemeProvider theme="light">
      <Popover type="dialog">
        <PopoverTrigger>
          <ActionButton label="Model" variant="popover" onPress={onPress} />
        </PopoverTrigger>
        <PopoverContent>
          <div role="dialog" aria-label="Models" />
        </PopoverContent>
      </Popover>
    </ThemeProvider>,
  );
  // The button has no icons of its own, which makes the chevron the only svg in it.
  const chevron = button.element().querySelector("svg") as SVGElement;
  expect(getComputedStyle(chevron).transform).toBe("none");
  // Held as an element, so that the check after opening reads this very node and doesn't search by
  // role again.
  const trigger = button.element();
  await button.click();
  expect(page.getByRole("dialog").elements()).toHaveLength(1);
  expect(trigger.getAttribute("aria-expanded")).toBe("true");
  // `a` is the cosine of the rotation: 1 when upright and -1 after the 180 degrees of an open
  // popover.
  expect(new DOMMatrix(getComputedStyle(chevron).transform).a).toBe(-1);
  expect(onPress).toHaveBeenCalledOnce();
});

// Both buttons choose the entry "close". The first has no `aria-label` and so is named "Shut" by
// the context; the second keeps its own "Close".
test("takes what it isn't given from the context around it, by slot", async () => {
  const [fromContext, own] = [vi.fn(), vi.fn()];
  await render(
    <ActionButtonContext
      value={{ slots: { close: { onPress: fromContext, "aria-label": "Shut" } } }}
    >
      <ActionButton slot="close" label="x" onPress={own} />
      <ActionIconButton slot="close" icon={CloseIcon} aria-label="Close" />
    </ActionButtonContext>,
  );
  await page.getByRole("button", { name: "Shut" }).click();
  await page.getByRole("button", { name: "Close" }).click();
  // Handlers are chained and don't replace each other. "Shut" runs the context's handler and its
  // own, "Close" only the context's, which makes 2 and 1.
  expect([fromContext.mock.calls.length, own.mock.calls.length]).toEqual([2, 1]);
});

// The rows take the text from `aria-label`, from a tooltip object that overrides it, and from
// labelling elements. In the last one an id without an element and a double space leave no trace
// in "Close canvas".
test.each<[string, Partial<ActionIconButtonProps>]>([
  ["Close", { "aria-label": "Close", tooltip: true }],
  ["Collapse canvas", { "aria-label": "Close", tooltip: { text: "Collapse canvas" } }],
  ["Close canvas", { "aria-labelledby": "verb missing  noun", tooltip: true }],
])("an icon button explains itself with %j", async (text, props) => {
  await render(
    <>
      <span id="verb">Close</span>
      <span id="noun">canvas</span>
      <ActionIconButton icon={CloseIcon} {...props} />
    </>,
  );
  // The icon button is the only tab stop, and focusing it is enough to show the tooltip.
  await userEvent.keyboard("{Tab}");
  await expect.element(page.getByRole("tooltip")).toHaveTextContent(text);
});

test("an icon button without a name warns the developer once", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { container } = await render(
    <>
      <ActionIconButton icon={CloseIcon} UNSAFE_isVisuallyInteractiveOnly aria-label="Never told" />
      <ActionIconButton icon={CloseIcon} UNSAFE_isVisuallyInteractiveOnly isDisabled />
    </>,
  );
  // A button that is only visual needs no name, so neither the named nor the nameless one may
  // warn.
  expect(warn).not.toHaveBeenCalled();
  for (const visual of container.children) {
    expect(visual.localName).toBe("div");
    // Even the `aria-label` that was passed in must be gone from the element.
    expect(
      visual.getAttributeNames().filter((name) => /^(role|tabindex|aria-)/.test(name)),
    ).toEqual([]);
  }
  // Two nameless buttons, of which only the first to render may warn.
  await render([1, 2].map((key) => <ActionIconButton key={key} icon={CloseIcon} />));
  expect(warn.mock.calls).toEqual([[expect.stringMatching(/requires an aria-label/)]]);
  warn.mockRestore();
});

// An explicit `excludeFromTabOrder: false` beats the exclusion from roving focus, which otherwise
// gives "-1".
test.each([
  [{}, "-1"],
  [{ excludeFromTabOrder: false }, "0"],
])(
  "an icon button that roving focus skips, with %o, has the tab index %s",
  async (props, index) => {
    await render(
      <ActionIconButton icon={CloseIcon} aria-label="Close" isExcludedFromRovingFocus {...props} />,
    );
    // Expected in both rows: the mark depends on `isExcludedFromRovingFocus` and not on the tab
    // index.
    await expect.element(button).toHaveAttribute("data-plu-avoid-focus", "true");
    await expect.element(button).toHaveAttribute("tabindex", index);
  },
);

/*
 * Checks in a real browser when a tooltip opens and closes, how far it sits from its trigger,
 * whether it animates and which children can trigger it. Most tests render the button from
 * onButton and look at the page through the shared `tooltip` locator. Those about delays call
 * stopTimers first and then move time by hand with `pass`. The last table needs no page: it checks
 * the tooltip props that buttonTooltipProps derives for a button.
 */
import { stopTimers } from "@kyr/test-kit/stop-timers.ts";
import { Button } from "react-aria-components/Button";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { buttonTooltipProps } from "../buttons/button-tooltip-props.ts";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { Tooltip, type TooltipProps } from "./tooltip.tsx";

/**
 * A locator searches the page anew at each use, so it can be made before there is a tooltip.
 */
const tooltip = page.getByRole("tooltip");

function onButton(props: TooltipProps) {
  return (
    <Tooltip {...props}>
      <Button style={{ position: "absolute", top: 100, left: 150 }}>Save</Button>
    </Tooltip>
  );
}

/** Lets time pass for the stopped timers, and waits until what they change is drawn. */
async function pass(ms: number) {
  vi.advanceTimersByTime(ms);
  // The first callback runs before its frame is painted, the second one after that. Both wait for
  // real frames, so requestAnimationFrame must not be among the stopped timers.
  await new Promise(requestAnimationFrame);
  await new Promise(requestAnimationFrame);
}

// First of all: once a tooltip has been seen, the next ones come at once for a while.
test("waits for the pointer to rest, and stays while it is on the tooltip", async () => {
  stopTimers();
  const { getByRole } = await render(onButton({ text: "Slow", delay: 1500, closeDelay: 200 }));
  // The library detects a pointer by its first movement.
  await userEvent.hover(document.body);
  await getByRole("button").hover();
  // One millisecond short of the delay of 1500, so that the next step proves the exact moment.
  await pass(1499);
  expect(tooltip.elements()).toEqual([]);
  await pass(1);
  await expect.element(tooltip).toBeVisible();
  await tooltip.hover();
  // Longer than the close delay of 200: the tooltip would be gone by now if reaching it with the
  // pointer didn't cancel the closing.
  await pass(300);
  await expect.element(tooltip).toBeVisible();
  await userEvent.unhover(tooltip);
  // Also ends the while in which the next tooltip would come at once.
  await pass(500);
  await expect.element(tooltip).not.toBeInTheDocument();
});

test("shows at once for the keyboard, describes its trigger, and goes on Escape", async () => {
  const { getByRole } = await render(onButton({ text: "Keeps your changes" }));
  const button = getByRole("button");
  await userEvent.keyboard("{Tab}");
  await expect.element(tooltip).toHaveTextContent("Keeps your changes");
  await expect.element(button).toHaveAccessibleDescription("Keeps your changes");
  await expect.element(button).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(tooltip).not.toBeInTheDocument();
  // Escape closes the tooltip only and must not move the focus off the button.
  await expect.element(button).toHaveFocus();
});

// The first two distances are the default offsets, 12 with an arrow and 2 without. The explicit
// `offset: undefined` checks that an undefined option falls back to the default. In the third row
// the button's own props ask for 4 instead of 2.
test.each([
  [{}, 12],
  [{ includeArrow: false, offset: undefined }, 2],
  [buttonTooltipProps({ label: "New task", tooltip: true }).tooltipProps, 4],
])("its distance from the trigger, with %o", async (props, distance) => {
  const { getByRole } = await render(onButton({ text: "Text", isOpen: true, ...props }));
  const surface = tooltip.element().closest("[data-placement]") as HTMLElement;
  expect(surface.dataset.placement).toBe("bottom");
  // An entrance still under way could shift the rectangle, so the gap is measured after it.
  await Promise.all(surface.getAnimations().map((animation) => animation.finished));
  const gap =
    surface.getBoundingClientRect().top -
    getByRole("button").element().getBoundingClientRect().bottom;
  expect(gap).toBeCloseTo(distance);
});

// Neither setting asks for the system's preference in ThemeProvider, so the machine's own motion
// setting doesn't decide the result.
test.each([
  ["never", 1],
  ["always", 0],
] as const)("with reduced motion %s it has %i animations", async (reducedMotion, count) => {
  await render(
    <ThemeProvider reducedMotion={reducedMotion}>
      {/* An animation that has ended is no longer listed. */}
      <style>{"* { animation-play-state: paused }"}</style>
      {onButton({ text: "Text", isOpen: true })}
    </ThemeProvider>,
  );
  expect(tooltip.element().closest("[data-placement]")?.getAnimations()).toHaveLength(count);
});

test("goes at once when it loses its text, and only after a while when it is disabled", async () => {
  stopTimers();
  const { rerender } = await render(onButton({ text: "Text", closeDelay: 1000 }));
  await userEvent.keyboard("{Tab}");
  await rerender(onButton({ text: "Text", closeDelay: 1000, isDisabled: true }));
  // Disabling has only started the close delay of 1000, and the stopped timers hold it there.
  await expect.element(tooltip).toBeVisible();
  // Enabled again in time: the tooltip stays.
  await rerender(onButton({ text: "Text", closeDelay: 1000 }));
  // 100 ms past the close delay, so a closing that was still pending would have happened.
  await pass(1100);
  await expect.element(tooltip).toBeVisible();
  // No time passes after this, so the tooltip has to go without its close delay.
  await rerender(onButton({ text: "", closeDelay: 1000 }));
  expect(tooltip.elements()).toEqual([]);
});

test("text as a child is shown as it is, with a warning to the developer", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { container } = await render(
    <>
      <Tooltip text="Never seen">Save</Tooltip>
      <Tooltip text="Never seen">{""}</Tooltip>
      <Tooltip text="Never seen">As</Tooltip>
    </>,
  );
  // The empty string adds nothing between the other two.
  expect(container.textContent).toBe("SaveAs");
  // One warning for three tooltips: "Save" and "As" share a warnOnce key, and an empty string is
  // let through silently.
  expect(warn.mock.calls).toEqual([[expect.stringMatching(/^Tooltip: children must be a single/)]]);
  warn.mockRestore();
});

// A button has no tooltip unless it asks for one. With `true` the label becomes the text, and in
// the last row `size: undefined` still ends as "sm".
test.each<
  [ReturnType<typeof buttonTooltipProps>["tooltipProps"], Parameters<typeof buttonTooltipProps>[0]]
>([
  [undefined, { label: "New task" }],
  [undefined, { label: "New task", tooltip: false }],
  [
    expect.objectContaining({ text: "New task", size: "sm", includeArrow: false }),
    { label: "New task", tooltip: true },
  ],
  [
    expect.objectContaining({ text: "Start", size: "sm", offset: 8 }),
    { label: "New task", tooltip: { text: "Start", size: undefined, offset: 8 } },
  ],
])("a button's tooltip is %o", (expected, options) => {
  expect(buttonTooltipProps(options).tooltipProps).toEqual(expected);
});

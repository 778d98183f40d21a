/*
 * Tests the popover in a real browser, by where the focus is, what a press reaches and where the
 * surface lies. `Example` and `Card` build the usual subjects, and the locators below them look
 * elements up when used, so they also serve after a rerender. Modal popovers cover and hide the
 * page, which is why some presses are forced and some queries include hidden elements. Tests about
 * delays stop the timers first and move them on by hand.
 */
import { stopTimers } from "@kyr/test-kit/stop-timers.ts";
import { type ComponentProps, type ReactNode, type RefObject, useRef } from "react";
import { Button } from "react-aria-components/Button";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { Dialog } from "../dialogs/dialog.tsx";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import {
  Popover,
  PopoverContent,
  type PopoverContentProps,
  PopoverTrigger,
  type PopoverTriggerProps,
} from "./popover.tsx";

interface Props extends PopoverContentProps {
  readonly name?: string;
  readonly buttonStyle?: ComponentProps<typeof Button>["style"];
  readonly children?: ReactNode;
}

/** A button that opens a popover with a button in it. */
function Example({ name = "Open", buttonStyle, children, ...props }: Props) {
  // `disableAnimation` stands before the spread, so a test may still override it. The inner
  // button's `autoFocus` gives the tests a known place for the focus after opening.
  return (
    <Popover type="dialog">
      <PopoverTrigger>
        {({ triggerProps, triggerRef }) => (
          <Button
            {...triggerProps}
            ref={triggerRef as RefObject<HTMLButtonElement>}
            style={buttonStyle}
          >
            {name}
          </Button>
        )}
      </PopoverTrigger>
      <PopoverContent disableAnimation {...props}>
        <Button autoFocus>{`Inside ${name}`}</Button>
        {children}
      </PopoverContent>
    </Popover>
  );
}

/** A popover that lies beside a card with a button. */
function Card() {
  const cardRef = useRef<HTMLDivElement>(null);
  // The card's lower edge is at 300 + 90 = 390 px. With an offset of -12 the popover's top comes
  // to 378, overlapping the card.
  return (
    <>
      <div
        ref={cardRef}
        style={{ position: "absolute", top: 300, left: 50, width: 200, height: 90 }}
      />
      <Example placement="bottom start" offset={-12} triggerRef={cardRef} />
    </>
  );
}

/**
 * Gives work that waits for an animation frame the chance to run, so that a check that the focus
 * has stayed put doesn't pass too early.
 */
async function nextFrames(): Promise<void> {
  for (let count = 0; count < 3; count++) await new Promise(requestAnimationFrame);
}

const heard = vi.fn();
/**
 * Large enough to lie under a popover that opens at the top left, so a press that gets through the
 * popover's layers would reach `heard`.
 */
const below = (
  <button
    type="button"
    onClick={heard}
    style={{ position: "absolute", top: 24, left: 0, width: 300, height: 300 }}
  >
    Below
  </button>
);

const inside = (name = "Open") => page.getByText(`Inside ${name}`);
/**
 * The surface has to be rendered at the time of the call. The cast hides the null that `closest`
 * returns where there is no surface around the element.
 */
const surfaceOf = (locator = inside()) =>
  locator.element().closest(".PlinthUI-Popover-ContentContainer") as HTMLElement;
const layers = page.getByTestId("event-leak-prevention-layer");

beforeEach(() => heard.mockClear());

test("opens on a press, takes the focus, and gives it back on Escape", async () => {
  const { getByText } = await render(<Example />);
  // Without `exact` the text would also match the button labelled `Inside Open`.
  const trigger = getByText("Open", { exact: true });
  await expect.element(trigger).toHaveAttribute("aria-expanded", "false");
  await userEvent.keyboard("{Tab}{Enter}");
  await expect.element(inside()).toHaveFocus();
  // The inner button's parent is the content element, which receives the `overlayProps` and with
  // them the id that the trigger refers to.
  expect(trigger.element().getAttribute("aria-controls")).toBe(
    inside().element().parentElement?.id,
  );
  // Out of reach for screen readers, and locked in place for everyone.
  expect(trigger.element().closest("[aria-hidden]")).not.toBeNull();
  expect(document.documentElement.style.overflow).toBe("hidden");
  await userEvent.keyboard("{Escape}");
  await expect.element(inside()).not.toBeInTheDocument();
  await expect.element(trigger).toHaveFocus();
  expect(document.documentElement.style.overflow).toBe("");
});

test("a press outside closes it, and for a moment nothing behind it can be pressed", async () => {
  const { getByText } = await render(
    <>
      {below}
      <Example placement="bottom start" />
    </>,
  );
  await getByText("Open", { exact: true }).click();
  // Measured while the popover is open, because its surface is gone by the time the layer is
  // compared with it.
  const surface = surfaceOf().getBoundingClientRect();
  const middle = [surface.left + surface.width / 2, surface.top + surface.height / 2] as const;
  // With the clock stopped, the layer can't time out while the checks below run, however slow they
  // are.
  stopTimers();
  // The underlay covers the button, so the press has to be forced. At 290 px from the button's
  // left and top it is well away from the popover.
  await userEvent.click(getByText("Below"), { force: true, position: { x: 290, y: 290 } });
  await expect.element(inside()).not.toBeInTheDocument();
  expect(heard).not.toHaveBeenCalled();
  expect(document.elementFromPoint(...middle)).toBe(layers.element());
  expect(layers.element().getBoundingClientRect()).toEqual(surface);
  // The same 300 ms for which the layer outlasts the popover. After that the middle of the old
  // surface belongs to the button underneath again.
  vi.advanceTimersByTime(300);
  await expect.element(layers).not.toBeInTheDocument();
  expect(document.elementFromPoint(...middle)).toBe(getByText("Below").element());
});

test("a press outside on a text field leaves the keyboard there", async () => {
  const { getByText, getByRole } = await render(
    <>
      <Example placement="top start" />
      <input style={{ position: "absolute", top: 300, left: 0 }} />
    </>,
  );
  await getByText("Open", { exact: true }).click();
  await expect.element(inside()).toHaveFocus();
  // While the modal popover is open the field is hidden from the accessibility tree and covered by
  // the underlay, hence both options. The query after closing does without `includeHidden`, so it
  // also shows that the field is exposed again.
  await getByRole("textbox", { includeHidden: true }).click({ force: true });
  await expect.element(inside()).not.toBeInTheDocument();
  await userEvent.keyboard("typed");
  await expect.element(getByRole("textbox")).toHaveValue("typed");
});

test("the focus may leave the page's frame, and comes back to where it was", async () => {
  const { getByText } = await render(
    <Example>
      <Dialog aria-label="Details">
        <input aria-label="Name" />
      </Dialog>
    </Example>,
  );
  // The tests run inside a frame, so an input in the parent's document is a place for the focus
  // beyond the page. It is removed when the test ends, even after a failure.
  const outside = parent.document.body.appendChild(parent.document.createElement("input"));
  onTestFinished(() => outside.remove());
  await getByText("Open", { exact: true }).click();
  const field = page.getByRole("textbox", { name: "Name" });
  await field.click();
  outside.focus();
  await nextFrames();
  expect(parent.document.activeElement).toBe(outside);
  window.focus();
  await expect.element(field).toHaveFocus();
  // Leaves and returns without a frame in between, to cover a return that comes before any work
  // put off to the next frame.
  outside.focus();
  window.focus();
  await expect.element(field).toHaveFocus();
});

test("a dialog that has just appeared doesn't take the focus back from outside the page's frame", async () => {
  const { getByText } = await render(
    <Popover type="dialog">
      <PopoverTrigger>
        {({ triggerProps, triggerRef }) => (
          <Button {...triggerProps} ref={triggerRef as RefObject<HTMLButtonElement>}>
            Open
          </Button>
        )}
      </PopoverTrigger>
      <PopoverContent disableAnimation>
        <Dialog aria-label="Details">Inside</Dialog>
      </PopoverContent>
    </Popover>,
  );
  const outside = parent.document.body.appendChild(parent.document.createElement("input"));
  onTestFinished(() => outside.remove());
  // Stopped before the popover opens, so that timers started by the opening stay pending until
  // they are moved on by a second, when the focus is already outside.
  stopTimers();
  await getByText("Open", { exact: true }).click();
  await expect.element(page.getByRole("dialog")).toHaveFocus();
  outside.focus();
  await nextFrames();
  vi.advanceTimersByTime(1000);
  expect(parent.document.activeElement).toBe(outside);
});

test("one that closes while the focus is outside the page's frame gives it back afterwards", async () => {
  const { getByText } = await render(<Example />);
  const outside = parent.document.body.appendChild(parent.document.createElement("input"));
  onTestFinished(() => outside.remove());
  const trigger = getByText("Open", { exact: true });
  await trigger.click();
  await expect.element(inside()).toHaveFocus();
  outside.focus();
  await nextFrames();
  // A scripted click gets past the underlay and, unlike a real press, doesn't pull the focus back
  // into the frame.
  (trigger.element() as HTMLElement).click();
  await expect.element(inside()).not.toBeInTheDocument();
  await nextFrames();
  // Closing alone must not take the focus from the outer page. The trigger gets it once the window
  // is focused again.
  expect(parent.document.activeElement).toBe(outside);
  window.focus();
  await expect.element(trigger).toHaveFocus();
});

test("popovers within popovers close one by one", async () => {
  const { getByText } = await render(
    <>
      {below}
      <Example name="First">
        <Example name="Second" />
      </Example>
    </>,
  );
  await getByText("First", { exact: true }).click();
  await getByText("Second", { exact: true }).click();
  await expect.element(inside("Second")).toHaveFocus();
  // Escape must reach just the innermost popover. The focus then returns to the trigger of
  // `Second`, which is itself inside `First`, so the next Escape closes that one.
  await userEvent.keyboard("{Escape}");
  await expect.element(inside("Second")).not.toBeInTheDocument();
  await expect.element(getByText("Second", { exact: true })).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(inside("First")).not.toBeInTheDocument();
});

test("is as wide as its trigger above and below it, and never narrower than its content", async () => {
  const buttonStyle = { position: "absolute", left: 100, top: 200, width: 200 } as const;
  const { getByText, rerender } = await render(
    <Example placement="bottom start" includeArrow offset={4} buttonStyle={buttonStyle} />,
  );
  const trigger = getByText("Open", { exact: true }).element();
  await getByText("Open", { exact: true }).click();
  const { width, top } = surfaceOf().getBoundingClientRect();
  expect(width).toBe(200);
  // The gap is the offset of 4 px plus the 8 px by which the arrow stands out.
  expect(top - trigger.getBoundingClientRect().bottom).toBeCloseTo(12);
  // Beside the trigger its width no longer counts, so the surface shrinks to its content.
  await rerender(<Example placement="right" buttonStyle={buttonStyle} />);
  expect(surfaceOf().dataset.placement).toBe("right");
  expect(surfaceOf().offsetWidth).toBeLessThan(150);
  await rerender(<Example placement="bottom start" buttonStyle={{ ...buttonStyle, width: 30 }} />);
  expect(surfaceOf().offsetWidth).toBeGreaterThan(50);
});

test("takes the side with more room when its content grows, and keeps within it", async () => {
  // The anchor ends 90 px above the window's lower edge: 20 px of content fit below it, 200 px
  // don't.
  const content = (height: number) => (
    <Popover type="dialog" defaultOpen>
      <PopoverTrigger anchorRect={{ left: 30, top: window.innerHeight - 100, height: 10 }} />
      <PopoverContent disableAnimation>
        <Dialog size="content" aria-label="Growing">
          <div style={{ width: 50, height }} />
        </Dialog>
      </PopoverContent>
    </Popover>
  );
  const { getByRole, rerender } = await render(content(20));
  const surface = surfaceOf(getByRole("dialog"));
  expect(surface.dataset.placement).toBe("bottom");
  await rerender(content(200));
  await expect.poll(() => surface.dataset.placement).toBe("top");
  await expect.poll(() => surface.offsetHeight).toBe(202);
  await rerender(content(2000));
  // Content of 2000 px is more than the space above can hold, so the surface stops at the window's
  // edge, the default `containerPadding` being 0.
  await expect.poll(() => surface.getBoundingClientRect().top).toBe(0);
  await rerender(content(20));
  await expect.poll(() => surface.dataset.placement).toBe("bottom");
});

test("a non-modal one leaves the page in use, and closes or follows when its trigger scrolls", async () => {
  const content = (shouldRepositionOnScroll: boolean) => (
    <div data-testid="scroller" style={{ height: 200, overflow: "auto" }}>
      <div style={{ height: 900, paddingTop: 50 }}>
        <Example isNonModal shouldRepositionOnScroll={shouldRepositionOnScroll} />
      </div>
    </div>
  );
  const { getByText, getByTestId, rerender } = await render(content(true));
  const trigger = getByText("Open", { exact: true });
  // The distance between trigger and surface stays at the default offset of 2 px if the popover
  // follows the scrolling.
  const gap = () =>
    surfaceOf().getBoundingClientRect().top - trigger.element().getBoundingClientRect().bottom;
  await trigger.click();
  expect(trigger.element().closest("[aria-hidden]")).toBeNull();
  getByTestId("scroller").element().scrollTop = 30;
  await expect.poll(gap).toBeCloseTo(2);
  await trigger.click();
  await expect.element(inside()).not.toBeInTheDocument();
  await trigger.click();
  // Changes the behaviour while the popover is open, so the next scroll has to close it.
  await rerender(content(false));
  getByTestId("scroller").element().scrollTop = 10;
  await expect.element(inside()).not.toBeInTheDocument();
});

test("lies beside another element than its trigger, and takes part in a change of theme", async () => {
  const content = (theme: "light" | "dark") => (
    <ThemeProvider theme={theme}>
      <Card />
    </ThemeProvider>
  );
  const { getByText, rerender } = await render(content("light"));
  await getByText("Open", { exact: true }).click();
  expect(surfaceOf().getBoundingClientRect()).toMatchObject({ left: 50, top: 378, width: 200 });
  await rerender(content("dark"));
  // The surface is rendered through a portal, so this checks that the theme reaches it there. The
  // check after it shows that the focus survives the change.
  expect(surfaceOf().closest<HTMLElement>("[data-theme]")?.dataset.theme).toBe("base-dark");
  await expect.element(inside()).toHaveFocus();
});

test("belongs to a place on the page where there is no trigger", async () => {
  const content = (left: number) => (
    <Popover type="dialog" isOpen>
      <PopoverTrigger anchorRect={{ left, top: 40, width: 20, height: 10 }} />
      <PopoverContent disableAnimation placement="bottom start">
        Inside Open
      </PopoverContent>
    </Popover>
  );
  const { rerender } = await render(content(30));
  // The top is 40 + 10 for the anchor's lower edge, plus the default offset of 2.
  expect(surfaceOf().getBoundingClientRect()).toMatchObject({ left: 30, top: 52 });
  await rerender(content(90));
  expect(surfaceOf().getBoundingClientRect()).toMatchObject({ left: 90 });
});

// Each row pairs a message with an element that must fail with it. The first two have no `Popover`
// around them; the others give the trigger neither children nor anchor, both at once, or an anchor
// whose `top` is a string.
test.each<[string, ReactNode]>([
  [
    "PopoverTrigger must be used within a Popover",
    <PopoverTrigger key="1">{() => null}</PopoverTrigger>,
  ],
  ["Invariant failed", <PopoverContent key="2" />],
  ...[
    ["Either one of anchorRect or children has to be provided.", {}],
    [
      "Either one of anchorRect or children has to be provided.",
      { children: <p />, anchorRect: { left: 1, top: 1 } },
    ],
    [
      "If provided, the anchorRect prop must be an object with left and top number values, and optionally width and height.",
      { anchorRect: { left: 10, top: "20" } },
    ],
  ].map(
    ([message, props]) =>
      [
        message as string,
        <Popover key="3" type="dialog">
          <PopoverTrigger {...(props as PopoverTriggerProps)} />
        </Popover>,
      ] as [string, ReactNode],
  ),
])("misuse fails with %s", async (message, content) => {
  // React also logs errors thrown while rendering, which would clutter the output of a test that
  // expects them.
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  await expect(render(content)).rejects.toThrow(message);
  error.mockRestore();
});

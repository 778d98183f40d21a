/*
 * Runs the modal in a real browser, where focus, stacking, layout and animation can be observed
 * rather than simulated. Most tests render the same small example, open it with its button, act
 * through mouse or keyboard, and then check what is visible, focused or reachable by role. The
 * dialog and buttons are found by locators shared between the tests. Animations are off unless a
 * test turns them on.
 */
import { CloseIcon } from "@kyr/icons/icons-20.tsx";
import { stopTimers } from "@kyr/test-kit/stop-timers.ts";
import { type ReactNode, useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ActionButton } from "../buttons/action-button.tsx";
import { ActionIconButton } from "../buttons/action-icon-button.tsx";
import { Menu } from "../lists/menu.tsx";
import { modalContext } from "../overlays/modal-contexts.ts";
import { overlayContainerContext } from "../overlays/overlay-contexts.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../popover/popover.tsx";
import { BreakpointsProvider } from "../theme/breakpoints-provider.tsx";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { Dialog, DialogTitle } from "./dialog.tsx";
import { Modal, ModalContent, type ModalContentProps } from "./modal.tsx";

interface Props extends ModalContentProps {
  readonly children?: ReactNode;
}

/** A button that opens a modal with two buttons and what else is given. */
function Example({ children, ...props }: Props) {
  // The trigger's props come from the modal's context, so the button needs no state of its own.
  // The given props follow disableAnimation, so a test can switch the animation back on. Because
  // the dialog opts into the drawer, enableDrawer alone decides its form.
  return (
    <Modal>
      <modalContext.Consumer>
        {({ triggerProps }) => <ActionButton {...triggerProps} label="Open" />}
      </modalContext.Consumer>
      <ModalContent disableAnimation {...props}>
        <Dialog inheritDrawer>
          <DialogTitle>Plans</DialogTitle>
          <ActionButton label="First" />
          <ActionButton label="Last" />
          {children}
        </Dialog>
      </ModalContent>
    </Modal>
  );
}

/**
 * Its dialog contains a whole modal example, so it serves both ways: as a popover inside a modal
 * and as the place a modal is opened from.
 */
const popover = (
  <Popover type="dialog">
    <PopoverTrigger>
      <ActionButton label="More" />
    </PopoverTrigger>
    <PopoverContent disableAnimation>
      <Dialog size="content" aria-label="Details">
        <Example />
      </Dialog>
    </PopoverContent>
  </Popover>
);

/**
 * Locators search anew each time they are used, so these can be made before anything is rendered.
 */
const dialog = page.getByRole("dialog", { name: "Plans" });
const details = page.getByRole("dialog", { name: "Details" });
/**
 * Exact, because a name otherwise also matches as part of a longer one.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });

/**
 * The point lies at the left edge of the window, beside the centred dialog. The click is forced
 * because the underlay covers the document element, which would otherwise count as unable to
 * receive it.
 */
function pressCorner() {
  return userEvent.click(document.documentElement, { position: { x: 2, y: 600 }, force: true });
}

async function open(content: ReactNode) {
  const screen = await render(content);
  await button("Open").click();
  await expect.element(dialog).toBeVisible();
  return screen;
}

// Tests that need a narrower or higher window change this size themselves, before they render.
beforeEach(() => page.viewport(900, 700));
// Undoes spies such as those on the visual viewport and the console even when a test fails
// halfway.
afterEach(async () => {
  vi.restoreAllMocks();
  await page.viewport(414, 896);
});

test("holds the focus until Escape gives it back", async () => {
  await render(<Example />);
  await userEvent.keyboard("{Tab}{Enter}");
  // The dialog itself is focused first, not a button in it.
  await expect.element(dialog).toHaveFocus();
  expect(document.body.style.overflow).toBe("hidden");
  // Searching by role skips what is hidden from screen readers, so an empty result shows that the
  // page behind is hidden, not that the button is gone.
  expect(button("Open").elements()).toEqual([]);
  // From the dialog, three steps lead to "First", "Last" and round to "First" again; the step back
  // then wraps to "Last".
  await userEvent.keyboard("{Tab}{Tab}{Tab}");
  await expect.element(button("First")).toHaveFocus();
  await userEvent.keyboard("{Shift>}{Tab}{/Shift}");
  await expect.element(button("Last")).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(button("Open")).toHaveFocus();
  expect(document.body.style.overflow).toBe("");
});

test("a press outside closes it, unless it is not dismissable", async () => {
  const { rerender } = await open(<Example isDismissable={false} isKeyboardDismissDisabled />);
  await pressCorner();
  await userEvent.keyboard("{Escape}");
  await expect.element(dialog).toBeVisible();
  // The function receives false, as this is no drawer, and returns true. Leaving out the other
  // prop also allows Escape again.
  await rerender(<Example isDismissable={(isDrawer) => !isDrawer} />);
  await pressCorner();
  await expect.element(dialog).not.toBeInTheDocument();
});

test("a press outside a popover within closes the popover, and only a later one the modal", async () => {
  await open(<Example>{popover}</Example>);
  await button("More").click();
  await expect.element(details).toHaveFocus();
  await expect.element(details).toHaveAttribute("data-overlay-type", "popover");
  // With the timers stopped, the short time after the popover's closing does not pass, so the
  // second press still falls into it and must leave the modal open.
  stopTimers();
  await pressCorner();
  await expect.element(details).not.toBeInTheDocument();
  await pressCorner();
  await expect.element(dialog).toBeVisible();
  // Lets that time run out; the third press then counts as meant for the modal.
  vi.runOnlyPendingTimers();
  await expect.element(page.getByTestId("event-leak-prevention-layer")).not.toBeInTheDocument();
  await pressCorner();
  await expect.element(dialog).not.toBeInTheDocument();
});

test("lies above the popover that it is opened from, and leaves it open", async () => {
  await render(popover);
  await button("More").click();
  // Measured before the modal opens, since afterwards the popover is hidden from the search by
  // role.
  const { left, top } = details.element().getBoundingClientRect();
  await button("Open").click();
  await expect.element(dialog).toHaveFocus();
  // A point 5 pixels inside the popover's corner hits the underlay, which proves that the modal
  // lies on top.
  expect(document.elementFromPoint(left + 5, top + 5)).toBe(page.getByTestId("underlay").element());
  await userEvent.keyboard("{Escape}");
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(button("Open")).toHaveFocus();
  // The first Escape closed the modal only; it takes a second one to close the popover.
  await userEvent.keyboard("{Escape}");
  await expect.element(details).not.toBeInTheDocument();
});

test("hides the page from screen readers, but not the tooltips of its own controls", async () => {
  const more = <ActionIconButton icon={CloseIcon} aria-label="Clear" tooltip />;
  await open(<Example>{more}</Example>);
  // Going backwards from the dialog leads to its last control, and focus from the keyboard brings
  // up the tooltip.
  await userEvent.keyboard("{Shift>}{Tab}{/Shift}");
  await expect.element(button("Clear")).toHaveFocus();
  // Only what screen readers can reach is found by its role.
  await expect.element(page.getByRole("tooltip")).toHaveTextContent("Clear");
  // The tooltip being reachable must not have made the page behind reachable too.
  expect(button("Open").elements()).toEqual([]);
});

test("fades away before it goes, and follows a change of theme", async () => {
  const content = (theme: "light" | "dark") => (
    <ThemeProvider theme={theme}>
      <Example disableAnimation={false} />
    </ThemeProvider>
  );
  // The modal stays open across the rerender, so the new colour has to reach content that is
  // already mounted.
  const { rerender } = await open(content("light"));
  const colour = () => getComputedStyle(dialog.element()).backgroundColor;
  const light = colour();
  await rerender(content("dark"));
  expect(colour()).not.toBe(light);
  // Kept as an element, because a locator would find nothing once the underlay is removed, and its
  // last style is still to be read.
  const underlay = page.getByTestId("underlay").element() as HTMLElement;
  // Waits for the opening to end, so that the closing starts from full opacity.
  await expect.poll(() => getComputedStyle(underlay).opacity).toBe("1");
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => underlay.isConnected).toBe(false);
  // An underlay removed at once would still have an opacity of 1 here.
  expect(underlay.style.opacity).toBe("0");
});

test("gives the focus back before it has faded away, and takes it again if it is needed", async () => {
  await render(<Example disableAnimation={false} />);
  await userEvent.keyboard("{Tab}{Enter}");
  await expect.element(dialog).toHaveFocus();
  const content = dialog.element();
  // Runs at the first focus change after Escape and records whether the dialog was still in the
  // document at that very moment. Looking afterwards would be too late to tell.
  const wasThere = vi.fn(() => content.isConnected);
  document.addEventListener("focusin", wasThere, { once: true });
  await userEvent.keyboard("{Escape}");
  await expect.element(button("Open")).toHaveFocus();
  expect(wasThere).toHaveReturnedWith(true);
  // Enter presses the button that has just got the focus back, which opens the modal again.
  await userEvent.keyboard("{Enter}");
  await expect.element(dialog).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(button("Open")).toHaveFocus();
});

/** A menu whose item asks two questions, one after the other. */
function Questions({ isRemovedAtOnce }: { readonly isRemovedAtOnce: boolean }) {
  // The number of the question being asked; 0 means none.
  const [question, setQuestion] = useState(0);
  // When removed at once, the whole modal unmounts with its question and cannot animate out.
  // Otherwise it stays mounted, closed, and its content fades while the next question opens.
  const modalOf = (number: number) =>
    (!isRemovedAtOnce || question === number) && (
      <Modal isOpen={question === number} onOpenChange={() => setQuestion(0)}>
        <ModalContent>
          <Dialog aria-label={`Question ${number}`}>
            <ActionButton label="Next" onPress={() => setQuestion(number + 1)} />
          </Dialog>
        </ModalContent>
      </Modal>
    );
  return (
    <>
      <Menu
        triggerLabel="Open"
        items={[{ id: "delete", label: "Delete" }]}
        onAction={() => setQuestion(1)}
      />
      {modalOf(1)}
      {modalOf(2)}
    </>
  );
}

test.each([true, false])(
  "leads the focus back past what has gone meanwhile, removed at once: %s",
  async (isRemovedAtOnce) => {
    await render(<Questions isRemovedAtOnce={isRemovedAtOnce} />);
    // Tab and Enter open the menu, and the second Enter chooses its item.
    await userEvent.keyboard("{Tab}{Enter}{Enter}");
    await expect.element(page.getByRole("dialog", { name: "Question 1" })).toHaveFocus();
    await userEvent.keyboard("{Tab}{Enter}");
    await expect.element(page.getByRole("dialog", { name: "Question 2" })).toHaveFocus();
    await userEvent.keyboard("{Escape}");
    // By now both the menu item and the first question's button, which had the focus before, are
    // gone, so the focus has to go back further, to the menu's trigger.
    await expect.element(button("Open")).toHaveFocus();
  },
);

test("on mobile devices it can be a drawer that shows the dialog's title and closes itself", async () => {
  await page.viewport(600, 700);
  await open(<Example enableDrawer="auto" />);
  const drawer = page.getByRole("dialog").element() as HTMLElement;
  // The drawer fills the window's width and ends at its lower edge.
  expect(drawer.getBoundingClientRect()).toMatchObject({ left: 0, width: 600, bottom: 700 });
  // The title written in the dialog is hidden, so the visible heading is the one in the drawer's
  // header.
  await expect.element(page.getByRole("heading", { name: "Plans" })).toBeVisible();
  await button("Close").click();
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
});

// The window is 1000 high, but only 700 remain visible, so the keyboard takes 300. The drawer is
// raised by those 300 and may use 80% of 700, which is 560. The dialog is aligned to the top and
// may be 668 high, 32 less than the visible height.
test.each([
  [false, { maxHeight: "668px", alignItems: "flex-start" }],
  [true, { maxHeight: "560px", bottom: "300px" }],
])("makes room for a keyboard on the screen, drawer: %s", async (enableDrawer, styles) => {
  await page.viewport(900, 1000);
  vi.spyOn(window.visualViewport as VisualViewport, "height", "get").mockReturnValue(700);
  await open(<Example enableDrawer={enableDrawer} />);
  const element = page.getByRole("dialog").element() as HTMLElement;
  const area = element.closest(".PlinthUI-Portal") as HTMLElement;
  const { maxHeight, bottom } = getComputedStyle(element);
  // Only the listed properties are compared, so each case ignores the one that concerns the other
  // form.
  expect({ maxHeight, bottom, alignItems: area.style.alignItems }).toMatchObject(styles);
});

test("covers one element alone where overlays keep to it", async () => {
  // Placed in the body outside of what render manages, which is why the test removes it itself at
  // the end.
  const container = document.body.appendChild(document.createElement("div"));
  container.style.cssText =
    "position: absolute; left: 300px; top: 100px; width: 400px; height: 300px";
  await open(
    <overlayContainerContext.Provider
      value={{ container, shouldContainOverlays: true, containerHeight: 300, containerWidth: 400 }}
    >
      <Example />
    </overlayContainerContext.Provider>,
  );
  const { left, top, width, height } = container.getBoundingClientRect();
  const underlay = page.getByTestId("underlay").element();
  expect(underlay.getBoundingClientRect()).toMatchObject({ left, top, width, height });
  // The scroll lock applies to the container instead of the body.
  expect(container.style.overflow).toBe("hidden");
  // This press lands left of the container and below it, out of the modal's reach.
  await pressCorner();
  await expect.element(dialog).toBeVisible();
  container.remove();
});

test("fails outside of a modal", async () => {
  // React also logs an error thrown while rendering; the empty mock keeps that out of the output.
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  await expect(render(<ModalContent />)).rejects.toThrow("ModalContent must be a child of Modal");
  error.mockRestore();
});

test("the device class decides nothing where there is one for all widths", async () => {
  await page.viewport(500, 700);
  // The window is 500 wide, yet with all breakpoints at 0 that must not count as mobile.
  await open(
    <BreakpointsProvider breakpoints={{ mobile: 0, tablet: 0, desktop: 0 }}>
      <Example enableDrawer="auto" />
    </BreakpointsProvider>,
  );
  expect(document.querySelector("[data-drawer]")).toBeNull();
});

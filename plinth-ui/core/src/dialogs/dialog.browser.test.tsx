/*
 * Checks a dialog inside an open modal: its width, its accessible name, its focus and its
 * behaviour as a drawer. Two helpers build the tree, one for a plain modal and one, on top of it,
 * for a dialog that takes part in the drawer. Most checks on names and titles render again with
 * other props, to show that the result follows them.
 */
import { stopTimers } from "@kyr/test-kit/stop-timers.ts";
import type { ReactNode } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ActionButton } from "../buttons/action-button.tsx";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { Dialog, type DialogProps, DialogTitle } from "./dialog.tsx";
import { Modal, ModalContent } from "./modal.tsx";

const dialog = page.getByRole("dialog");

function inModal(props: DialogProps, enableDrawer = false) {
  return (
    <ThemeProvider theme="light">
      <Modal isOpen>
        <ModalContent disableAnimation enableDrawer={enableDrawer}>
          <Dialog {...props} />
        </ModalContent>
      </Modal>
    </ThemeProvider>
  );
}

// Some tests resize the window, so each one hands it on at the same size.
afterEach(() => page.viewport(414, 896));

// Caps decide the first and third cases. In the others the margins do: 600 - 32 = 568, which is
// below the 720 px cap of "lg", and 1000 - 48 = 952.
test.each([
  ["md", 1280, 480],
  ["lg", 600, 568],
  ["sm", 1000, 240],
  ["content", 1000, 952],
  ["content", 600, 568],
] as const)("%s in a window of %i px is %i px wide", async (size, windowWidth, width) => {
  await page.viewport(windowWidth, 600);
  // The long text matters for size "content", which would otherwise shrink to fit and never reach
  // its maximum.
  await render(inModal({ size, "aria-label": "Wide", children: <p>{"word ".repeat(500)}</p> }));
  expect((dialog.element() as HTMLElement).offsetWidth).toBe(width);
});

test("is named by the heading in its title, or by a heading made for its text", async () => {
  const { rerender } = await render(
    inModal({
      children: (
        <DialogTitle className="mine">
          <h2 className="own">Plans</h2>
        </DialogTitle>
      ),
    }),
  );
  await expect.element(dialog).toHaveAccessibleName("Plans");
  await expect.element(page.getByRole("heading", { level: 2 })).toHaveClass("own", "mine");
  await rerender(inModal({ children: <DialogTitle>Credits</DialogTitle> }));
  await expect.element(page.getByRole("heading", { level: 3 })).toHaveTextContent("Credits");
});

test("leaves the focus to a control that asks for it", async () => {
  stopTimers();
  const children = <ActionButton autoFocus label="Cancel" />;
  await render(inModal({ "aria-label": "Question", children }));
  await expect.element(page.getByRole("button")).toHaveFocus();
  // Moves the stopped clock on, so that a focus change scheduled within 600 ms would show.
  vi.advanceTimersByTime(600);
  await expect.element(page.getByRole("button")).toHaveFocus();
});

test("without a name it warns, once", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { rerender } = await render(inModal({ children: "One" }));
  // New content makes the dialog render again, still unnamed, and the warning must not be
  // repeated.
  await rerender(inModal({ children: "Two" }));
  expect(warn.mock.calls).toEqual([[expect.stringMatching(/^A dialog must have a title/)]]);
  warn.mockRestore();
});

/**
 * Both switches are needed: `enableDrawer` on the modal's content and `inheritDrawer` on the
 * dialog.
 */
function inDrawer(children: ReactNode, props: DialogProps = {}) {
  return inModal({ inheritDrawer: true, children, ...props }, true);
}

test("a drawer's header shows the title in place of the dialog, and follows it", async () => {
  const heading = page.getByRole("heading");
  const { rerender } = await render(inDrawer(<DialogTitle>Settings</DialogTitle>));
  // Only the drawer's H2 is found by role, because the dialog's own H3 is hidden while the drawer
  // shows the title.
  expect(heading.elements().map((each) => each.tagName)).toEqual(["H2"]);
  await expect.element(dialog).toHaveAccessibleName("Settings");
  await rerender(inDrawer(<DialogTitle>Privacy</DialogTitle>));
  await expect.element(heading).toHaveTextContent("Privacy");
  await expect.element(dialog).toHaveAccessibleName("Privacy");
  await rerender(inDrawer(<DialogTitle>{""}</DialogTitle>));
  // An empty title brings the H3 back. It is polled through the DOM since a plain query does not
  // retry.
  await expect.poll(() => document.querySelector("h3")?.hidden).toBe(false);
  await rerender(inDrawer("Text", { "aria-label": "Account" }));
  await expect.element(heading).toHaveTextContent("Account");
});

// Without `inheritDrawer`, the dialog still spans the window, despite the 240 px cap of size "sm",
// and loses its lower corner radius.
test("a dialog that is no drawer rests on the bottom of the window all the same", async () => {
  await render(inModal({ size: "sm", "aria-label": "Sheet", children: "Text" }, true));
  const { width, bottom } = dialog.element().getBoundingClientRect();
  expect([width, bottom]).toEqual([window.innerWidth, window.innerHeight]);
  expect(getComputedStyle(dialog.element()).borderBottomLeftRadius).toBe("0px");
});

test("much content scrolls below the drawer's header", async () => {
  // `flexShrink: 0` keeps the block at 3000 px; otherwise a flex container could squeeze it and
  // nothing would scroll.
  await render(inDrawer(<div style={{ flexShrink: 0, height: 3000 }} />, { "aria-label": "Long" }));
  const content = document.querySelector(".PlinthUI-Drawer-Content") as HTMLElement;
  expect(content.scrollHeight).toBeGreaterThan(content.clientHeight);
  // The dialog stops at 80 % of the window's height, compared to within half a pixel.
  expect(dialog.element().getBoundingClientRect().height).toBeCloseTo(0.8 * window.innerHeight, 0);
});

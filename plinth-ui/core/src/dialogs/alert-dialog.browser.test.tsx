/*
 * Checks how an alert dialog is announced, which callback each of its buttons calls, and which
 * buttons appear at all. The dialogs are rendered in an open modal and record their answers in one
 * shared mock, cleared before each test, so both the choice and the order of the callbacks can be
 * compared.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { AlertDialog, type AlertDialogProps, withAriaFallbacks } from "./alert-dialog.tsx";
import { Modal, ModalContent } from "./modal.tsx";

const dialog = page.getByRole("alertdialog");
const calls = vi.fn();
beforeEach(() => calls.mockClear());

const QUESTION: AlertDialogProps = {
  title: "Keep your changes?",
  message: "Another program changed the file.",
  cancelLabel: "Discard",
  onCancel: () => calls("cancel"),
  primaryActionLabel: "Keep",
  onPrimaryAction: () => calls("primary"),
};

/**
 * The given props come after the defaults, so passing `cancelLabel: undefined` removes that
 * button.
 */
function asked(props: AlertDialogProps) {
  return (
    <Modal isOpen>
      <ModalContent isDismissable={false}>
        <AlertDialog {...QUESTION} {...props} />
      </ModalContent>
    </Modal>
  );
}

test("announces its question, and is answered by keyboard", async () => {
  await render(asked({ autoFocusButton: "cancel", showCloseButton: false }));
  await expect.element(dialog).toHaveAccessibleName("Keep your changes?");
  await expect.element(dialog).toHaveAccessibleDescription("Another program changed the file.");
  await expect.element(page.getByRole("button", { name: "Discard" })).toHaveFocus();
  // Enter presses the focused "Discard", Tab moves on to "Keep", and Enter presses that. The
  // dialog is still there afterwards because nothing here changes `isOpen`.
  await userEvent.keyboard("{Enter}{Tab}{Enter}");
  expect(calls.mock.calls).toEqual([["cancel"], ["primary"]]);
  await expect.element(dialog).toBeInTheDocument();
});

test("closing means cancelling, unless it has a meaning of its own", async () => {
  const { rerender } = await render(asked({ isPrimaryActionDisabled: true }));
  await page.getByRole("button", { name: "Close" }).click();
  await rerender(asked({ closeLabel: "Later", onClose: () => calls("close") }));
  await page.getByRole("button", { name: "Later" }).click();
  expect(calls.mock.calls).toEqual([["cancel"], ["close"]]);
});

test("shows only the actions that it has labels for", async () => {
  const { rerender } = await render(asked({ cancelLabel: undefined, showCloseButton: false }));
  const [only, ...others] = page.getByRole("button").elements() as HTMLElement[];
  expect(others).toEqual([]);
  // The small dialog is at most 240 px wide, so a lone action wider than 200 px fills nearly the
  // whole row.
  expect(only?.offsetWidth).toBeGreaterThan(200);
  // The close button is back by default here, but without any action the separator goes too.
  await rerender(asked({ cancelLabel: undefined, primaryActionLabel: undefined }));
  expect(page.getByRole("separator").elements()).toEqual([]);
});

// The second case shows that `aria-label` alone suppresses the fallback label, the third that
// `aria-details` counts as a description.
test.each([
  [{}, { "aria-labelledby": "label", "aria-describedby": "text" }],
  [{ "aria-label": "Own" }, { "aria-label": "Own", "aria-describedby": "text" }],
  [{ "aria-details": "more" }, { "aria-details": "more", "aria-labelledby": "label" }],
])("names and descriptions of the caller's win: %o", (ariaProps, expected) => {
  const fallbacks = { fallbackLabelId: "label", fallbackDescriptionId: "text" };
  expect(withAriaFallbacks({ ariaProps, ...fallbacks })).toEqual(expected);
});

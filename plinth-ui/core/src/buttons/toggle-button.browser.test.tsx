/*
 * Checks in a real browser that a toggle button flips on each press, obeys a selection given from
 * outside, and reports its state through the attribute that fits its role. The shared locator
 * looks the button up anew at each use.
 */
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ToggleButton } from "./toggle-button.tsx";

const button = page.getByRole("button");

test("stays pressed until it is pressed again", async () => {
  const [onChange, onPress] = [vi.fn(), vi.fn()];
  await render(
    <ToggleButton
      label="Deep"
      onChange={onChange}
      onPress={onPress}
      className={({ isSelected }) => `is-${isSelected}`}
    />,
  );
  await expect.element(button).toHaveAttribute("aria-pressed", "false");
  await button.click();
  await expect.element(button).toHaveAttribute("aria-pressed", "true");
  await expect.element(button).toHaveAttribute("data-selected", "true");
  await expect.element(button).toHaveClass("PlinthUI-ToggleButton", "is-true");
  // The click left the focus on the button, so the space key presses it a second time and turns it
  // off.
  await userEvent.keyboard(" ");
  await expect.element(button).not.toHaveAttribute("data-selected");
  expect(onChange.mock.calls).toEqual([[true], [false]]);
  expect(onPress).toHaveBeenCalledTimes(2);
});

// With `isSelected` fixed by the caller, a press is still reported but the selection stays on.
test("shows the selection that it is given, whatever is pressed", async () => {
  const onPress = vi.fn();
  await render(<ToggleButton label="Deep" isSelected onPress={onPress} />);
  await button.click();
  expect(onPress).toHaveBeenCalledOnce();
  await expect.element(button).toHaveAttribute("aria-pressed", "true");
});

test.each(["radio", "checkbox"] as const)("a %s exposes its own state", async (role) => {
  await render(<ToggleButton label="Deep" role={role} aria-checked isSelected />);
  const element = page.getByRole(role);
  await expect.element(element).toBeChecked();
  await expect.element(element).not.toHaveAttribute("aria-pressed");
});

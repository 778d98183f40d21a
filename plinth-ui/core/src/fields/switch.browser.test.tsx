/*
 * Runs the switch in a real browser and checks its changes, its accessible name and the movement
 * of its knob. Most checks go through the element with the switch role, while the presses land on
 * the text or the knob as a person's would.
 */
import { I18nProvider } from "react-aria/I18nProvider";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { Switch, type SwitchProps } from "./switch.tsx";

/**
 * A locator looks up its element at each use, so it can be created before anything is rendered and
 * shared by the tests.
 */
const input = page.getByRole("switch");
const statusLabel = { on: "On", off: "Off" };

test("changes at a press on its text or its track, and with the keyboard", async () => {
  const onChange = vi.fn();
  const { container } = await render(<Switch label="Share" onChange={onChange} />);
  const root = container.firstElementChild;
  await page.getByText("Share").click();
  await expect.element(input).toBeChecked();
  expect(root).toHaveAttribute("data-selected", "true");
  // The earlier press turned the switch on, so this one turns it off and the space key turns it on
  // again, which gives the three recorded values.
  await page.getByTestId("switch-knob").click();
  await userEvent.keyboard(" ");
  expect(root).toHaveAttribute("data-focus-visible", "true");
  expect(onChange.mock.calls).toEqual([[true], [false], [true]]);
});

test.each(["isDisabled", "isReadOnly"] as const)("doesn't change when it %s", async (state) => {
  const onChange = vi.fn();
  await render(<Switch label="Share" onChange={onChange} {...{ [state]: true }} />);
  // Forcing the click skips the check that the target is enabled, which would otherwise hold up
  // the disabled case.
  await page.getByText("Share").click({ force: true });
  await userEvent.keyboard("{Tab} ");
  expect(onChange).not.toHaveBeenCalled();
  await expect.element(input).not.toBeChecked();
});

test.each<[string, SwitchProps]>([
  ["Share Off", { label: "Share", description: "Daily", statusLabel }],
  ["Share", { label: "Share", description: "Daily" }],
  ["Share Off", { label: "Share", statusLabel }],
  ["Mine", { label: "Share", description: "Daily", statusLabel, "aria-label": "Mine" }],
])("is called %j", async (name, props) => {
  await render(<Switch {...props} />);
  await expect.element(input).toHaveAccessibleName(name);
  if (props.description) await expect.element(input).toHaveAccessibleDescription("Daily");
  // Only the rows whose name includes the status go on to check that the name follows a change.
  if (name !== "Share Off") return;
  await input.click({ force: true });
  await expect.element(input).toHaveAccessibleName("Share On");
});

test.each([
  ["en-US", 1],
  ["ar-EG", -1],
])("in %s the knob travels in the direction %i", async (locale, direction) => {
  // Reduced motion removes the transition, so the position read after the press is the final one
  // and not a point on the way.
  await render(
    <I18nProvider locale={locale}>
      <ThemeProvider theme="light" reducedMotion="always">
        <Switch aria-label="Share" />
      </ThemeProvider>
    </I18nProvider>,
  );
  const knob = page.getByTestId("switch-knob");
  const before = knob.element().getBoundingClientRect().left;
  await knob.click();
  await expect.element(input).toBeChecked();
  const moved = knob.element().getBoundingClientRect().left - before;
  expect(moved).toBe(14 * direction);
});

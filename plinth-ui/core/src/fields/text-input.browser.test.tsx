/*
 * Renders TextInput in a real browser and checks what reaches the person using it: name,
 * description and state attributes, the icon, the resize grip and the layout. The tests share two
 * locators that search the whole page whenever they are used, so a test has to keep to one text
 * box at a time. Where a test compares several renderings, `iconOf` removes each before the next
 * one.
 */
import { I18nProvider } from "react-aria/I18nProvider";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { TextInput, type TextInputProps } from "./text-input.tsx";

const input = page.getByRole("textbox");
const grip = page.getByTestId("textinput-resize-grip");

/** The icons are told apart by what they look like. */
function iconOf(props: TextInputProps) {
  // The `~` in the selector finds an svg that comes after the input under the same parent. Without
  // an icon the result is undefined. The path is read before unmounting, and unmounting is awaited
  // so that the next call starts from an empty page.
  return render(<TextInput aria-label="x" {...props} />).then(async ({ container, unmount }) => {
    const icon = container.querySelector(".PlinthUI-TextInput-Input ~ svg path")?.getAttribute("d");
    await unmount();
    return icon;
  });
}

test("takes text and reports its state", async () => {
  const onChange = vi.fn();
  await render(
    <TextInput
      label="Server"
      defaultValue="a"
      onChange={onChange}
      data-block-id="b"
      className="c"
    />,
  );
  await expect.element(input).toHaveAccessibleName("Server");
  await expect.element(input).not.toHaveAttribute("data-validation-state");
  // Tabbing into an input selects its text, so a "b" typed at once would replace the "a". {End}
  // puts the caret behind it, which gives "ab".
  await userEvent.keyboard("{Tab}{End}b");
  expect(onChange).toHaveBeenLastCalledWith("ab");
  await expect.element(input).toHaveAttribute("data-focused", "true");
  const root = document.querySelector('[data-block-id="b"]');
  // The `$` requires the caller's class to come last, after the library's own.
  expect(root?.className).toMatch(/PlinthUI-TextInput c$/);
  expect(input.element()).not.toHaveAttribute("data-block-id");
});

const [description, warningMessage, errorMessage] = ["Help", "Careful", "Wrong"];

// The first row passes all three messages and no state, so it shows that an error message wins and
// is enough to make the state "error".
test.each<[string, string, TextInputProps]>([
  ["Wrong", "error", { description, warningMessage, errorMessage }],
  ["Careful", "warning", { description, warningMessage, validationState: "warning" }],
  ["Help", "valid", { description, validationState: "valid" }],
])("shows and reports nothing but %j, in the state %s", async (message, state, props) => {
  const { container } = await render(<TextInput label="Server" {...props} />);
  // Comparing the whole text proves that the other messages are absent, not merely hidden from
  // view.
  expect(container.textContent).toBe(`Server${message}`);
  await expect.element(input).toHaveAccessibleDescription(message);
  await expect.element(input).toHaveAttribute("data-validation-state", state);
  if (state === "error") await expect.element(input).toBeInvalid();
});

test("a read-only field has the same icon in every state", async () => {
  const readOnly = await iconOf({ isReadOnly: true });
  // Without this check, two missing icons would count as the same icon below, as both would be
  // undefined.
  expect(readOnly).toBeTruthy();
  expect(await iconOf({ isReadOnly: true, errorMessage })).toBe(readOnly);
  expect(await iconOf({ errorMessage })).not.toBe(readOnly);
  expect(await iconOf({ isInvalid: true })).toBe(await iconOf({ errorMessage }));
  expect(await iconOf({ validationState: "valid" })).toBeUndefined();
});

test("shows what the browser finds wrong", async () => {
  await render(
    <form>
      <TextInput label="Address" type="email" isRequired validationBehavior="native" />
      <button type="submit">Send</button>
    </form>,
  );
  // Submitting makes the browser validate the form, and the required field is still empty.
  await page.getByRole("button").click();
  await expect.element(input).toHaveAttribute("data-validation-state", "error");
  // The wording depends on the browser and its language, so the test reads it from the element
  // instead of spelling it out.
  const reason = (input.element() as HTMLInputElement).validationMessage;
  expect(reason).not.toBe("");
  await expect.element(input).toHaveAccessibleDescription(reason);
});

test("a multi-line field can be resized unless it can't be edited", async () => {
  const { rerender } = await render(<TextInput label="Note" isMultiLine rows={5} />);
  expect(input.element().localName).toBe("textarea");
  expect(grip.elements()).toHaveLength(1);
  const frame = grip.element().parentElement as HTMLElement;
  expect(getComputedStyle(frame).resize).toBe("both");
  // At its least height of 60, the frame would have a `clientHeight` of 58, as that leaves out the
  // two borders. More than 5 * 12 = 60 therefore takes the five rows.
  expect(frame.clientHeight).toBeGreaterThan(5 * 12);
  for (const state of [
    { isReadOnly: true, errorMessage },
    { isDisabled: true, errorMessage },
  ]) {
    // Rerendering has to keep the same frame element, since `frame` was looked up before the loop
    // and is measured again below.
    await rerender(<TextInput label="Note" isMultiLine {...state} />);
    expect(grip.elements()).toEqual([]);
    expect(getComputedStyle(frame).resize).toBe("none");
    const message = page.getByText("Wrong").element();
    expect(message.getAttribute("aria-disabled")).toBe(String("isDisabled" in state));
  }
});

test.each([
  ["en-US", "right"],
  ["ar-EG", "left"],
])("in %s the grip lies at the %s", async (locale, side) => {
  await render(
    <I18nProvider locale={locale}>
      <ThemeProvider theme="light">
        <TextInput label="Note" isMultiLine />
      </ThemeProvider>
    </I18nProvider>,
  );
  const frame = (grip.element().parentElement as HTMLElement).getBoundingClientRect();
  const box = grip.element().getBoundingClientRect();
  // The grip lies 2 px inside the frame's border, which is 1 px wide, so 3 px separate the outer
  // edges.
  expect(side === "right" ? frame.right - box.right : box.left - frame.left).toBeCloseTo(3);
  // In the matrix, `a` is the horizontal scale: 1 leaves the grip as it is, -1 mirrors it.
  const mirrored = new DOMMatrix(getComputedStyle(grip.element()).transform).a;
  expect(mirrored).toBe(side === "right" ? 1 : -1);
});

test.each<[string, TextInputProps, string]>([
  ["with nothing to say", {}, ""],
  ["with a message alone", { description }, "Help"],
  ["with both", { label: "Server", description: "A long explanation of it all" }, "Server"],
])("a label at the start, %s", async (_, props, text) => {
  const { container } = await render(<TextInput aria-label="x" labelPosition="start" {...props} />);
  // With neither label nor message the label row is left out, and the frame is the first and sole
  // child.
  const [first, second] = (container.firstElementChild as HTMLElement).children;
  expect(second === undefined).toBe(text === "");
  if (second) {
    expect(first?.textContent).toContain(text);
    expect(first?.lastElementChild?.getBoundingClientRect().width).toBeLessThanOrEqual(100);
  }
  expect(getComputedStyle(input.element()).textAlign).toBe("end");
});

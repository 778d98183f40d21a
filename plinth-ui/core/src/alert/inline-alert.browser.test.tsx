/*
 * Tests the inline alert in a real browser, through the roles, names and positions that a person
 * meets. The first two tests cover its callbacks, the props passed to its elements, and the name
 * of its close button. The last measures where the action lies beside the text, which needs real
 * layout.
 */
import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { MessagesProvider } from "../messages/messages.tsx";
import { InlineAlert } from "./inline-alert.tsx";

/**
 * A locator searches anew each time it is used, so it can be made before anything is rendered.
 */
const alert = page.getByRole("alert");
const nothing = () => {};

test("says what happened, and offers to act on it or to close it", async () => {
  const [onAction, onClose] = [vi.fn(), vi.fn()];
  await render(
    <InlineAlert
      variant="error"
      title="Not saved"
      description="The disk is full."
      actionLabel="Try again"
      onAction={onAction}
      onClose={onClose}
      elementProps={{ root: { id: "mine" }, close: { "data-testid": "close" } as object }}
    />,
  );
  await expect.element(alert.getByRole("heading", { level: 3 })).toHaveTextContent("Not saved");
  await expect.element(alert).toHaveAttribute("id", "mine");
  await alert.getByRole("button", { name: "Try again" }).click();
  // Found by the test id from `elementProps`, which shows that those props reach the close button.
  await alert.getByTestId("close").click();
  // One call each also shows that neither button sets off the other's callback.
  expect([onAction.mock.calls.length, onClose.mock.calls.length]).toEqual([1, 1]);
});

test("names its close button in the person's language unless it is given another name", async () => {
  const messages = { de: { "plu.inlineAlert.close": "Schließen" } };
  const { rerender } = await render(<InlineAlert title="x" onClose={nothing} />);
  await expect.element(page.getByRole("button")).toHaveAccessibleName("Close");
  // Both alerts are in German, but the second has a `closeLabel`, which must win over the
  // translated message.
  await rerender(
    <MessagesProvider locale="de" messages={messages}>
      <InlineAlert title="x" onClose={nothing} />
      <InlineAlert title="x" onClose={nothing} closeLabel="Hide" />
    </MessagesProvider>,
  );
  await expect.element(page.getByRole("button", { name: "Schließen" })).toBeVisible();
  await expect.element(page.getByRole("button", { name: "Hide" })).toBeVisible();
});

// Each arrangement comes with its own rule. Beside the text, an action that starts at 210 px
// passes when the text ends at 200; in the compact one, the action may start exactly where the
// text ends, but no higher.
test.each([
  ["single", (action: DOMRect, text: DOMRect) => action.left > text.right],
  ["multi", (action: DOMRect, text: DOMRect) => action.left > text.right],
  ["compact", (action: DOMRect, text: DOMRect) => action.top >= text.bottom],
] as const)("the action has its place in the arrangement %s", async (arrangement, isInPlace) => {
  // There is no `onClose`, so the action is the one button that the query below can find.
  await render(
    <InlineAlert arrangement={arrangement} description="The disk is full." actionLabel="Retry" />,
  );
  // Both boxes are measured in one go, so they belong to the same layout.
  const [action, text] = [page.getByRole("button"), page.getByText("The disk is full.")].map(
    (each) => each.element().getBoundingClientRect(),
  ) as [DOMRect, DOMRect];
  expect(isInPlace(action, text)).toBe(true);
});

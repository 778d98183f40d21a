import type { ReactNode } from "react";
import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ActionButton } from "./action-button.tsx";
import { ActionIconButton } from "./action-icon-button.tsx";
import type { ButtonIcon } from "./button-icon.ts";
import { TabItem, Tabs } from "./tabs.tsx";
import { ToggleButton } from "./toggle-button.tsx";

/** Is drawn whenever what it stands in renders. */
function countingIcon() {
  return vi.fn<(props: object) => ReactNode>(() => null);
}

const itemsWith = (...icons: ButtonIcon[]) =>
  icons.map((icon, position) => (
    <TabItem key={String(position)} value={position} title={`Tab ${position}`} icon={icon}>
      {`Panel ${position}`}
    </TabItem>
  ));

// Away from where the last test left the pointer, which would change something.
const style = { position: "fixed", right: 0, bottom: 0 } as const;

test.each<[string, (icon: ButtonIcon) => () => ReactNode]>([
  ["ActionButton", (icon) => () => <ActionButton label="x" iconStart={icon} style={style} />],
  [
    "ActionIconButton",
    (icon) => () => <ActionIconButton aria-label="x" icon={icon} style={style} />,
  ],
  ["ToggleButton", (icon) => () => <ToggleButton label="x" iconStart={icon} style={style} />],
  [
    "Tabs",
    (icon) => {
      const items = itemsWith(icon);
      return () => (
        <Tabs aria-label="x" style={style}>
          {items}
        </Tabs>
      );
    },
  ],
])("%s stays as it is when what holds it renders again", async (_, create) => {
  const icon = countingIcon();
  const element = create(icon);
  const { rerender } = await render(element());
  const before = icon.mock.calls.length;
  expect(before).toBeGreaterThan(0);
  await rerender(element());
  expect(icon).toHaveBeenCalledTimes(before);
});

test("a tab stays as it is when others are selected", async () => {
  const icon = countingIcon();
  await render(<Tabs aria-label="x">{itemsWith(countingIcon(), countingIcon(), icon)}</Tabs>);
  const before = icon.mock.calls.length;
  await page.getByRole("tab", { name: "Tab 1" }).click();
  await expect.element(page.getByRole("tabpanel")).toHaveTextContent("Panel 1");
  expect(icon).toHaveBeenCalledTimes(before);
});

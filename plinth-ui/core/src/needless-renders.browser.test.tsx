/*
 * Checks that components leave their inner parts alone when nothing about those parts has changed.
 * A test hands a mock icon to a component, notes how often it was drawn once the first render is
 * done, then renders again or operates the page, and expects the same count afterwards. The table
 * covers components whose holder renders again; the two tests after it cover changes nearby, a
 * selection among tabs and a popover inside a modal.
 */
import { type ReactNode, useContext } from "react";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ActionButton } from "./buttons/action-button.tsx";
import { ActionIconButton } from "./buttons/action-icon-button.tsx";
import type { ButtonIcon } from "./buttons/button-icon.ts";
import { ToggleButton } from "./buttons/toggle-button.tsx";
import { AlertDialog } from "./dialogs/alert-dialog.tsx";
import { Dialog } from "./dialogs/dialog.tsx";
import { Modal, ModalContent } from "./dialogs/modal.tsx";
import { modalDialogContext } from "./overlays/modal-contexts.ts";
import { Popover, PopoverContent, PopoverTrigger } from "./popover/popover.tsx";
import { TabItem, Tabs } from "./tabs/tabs.tsx";
import { Tooltip } from "./tooltip/tooltip.tsx";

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

// The outer function runs once in a test, the inner one for each render. The second render thus
// gets new elements, while the icon and the style stay the same objects.
test.each<[string, (icon: ReturnType<typeof countingIcon>) => () => ReactNode]>([
  ["ActionButton", (icon) => () => <ActionButton label="x" iconStart={icon} style={style} />],
  [
    "ActionIconButton",
    (icon) => () => <ActionIconButton aria-label="x" icon={icon} style={style} />,
  ],
  ["ToggleButton", (icon) => () => <ToggleButton label="x" iconStart={icon} style={style} />],
  ["AlertDialog", (icon) => () => <AlertDialog title="x" icon={icon} style={style} />],
  [
    "The button of a Tooltip",
    (icon) => () => (
      <Tooltip text="y">
        <ActionButton label="x" iconStart={icon} style={style} />
      </Tooltip>
    ),
  ],
  [
    "The button of a Popover",
    (icon) => () => (
      <Popover type="dialog" onOpenChange={() => {}}>
        <PopoverTrigger>
          <ActionButton label="x" iconStart={icon} style={style} />
        </PopoverTrigger>
      </Popover>
    ),
  ],
  [
    "Tabs",
    (icon) => {
      // Made outside the returned function, so that both renders pass the same `TabItem` elements.
      // Made inside it, they would be new children each time.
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
  // An icon that was never drawn would pass the comparison below with 0 and 0.
  expect(before).toBeGreaterThan(0);
  await rerender(element());
  expect(icon).toHaveBeenCalledTimes(before);
});

test("a tab stays as it is when others are selected", async () => {
  const icon = countingIcon();
  // The watched icon is in the third tab while the selection goes from the first to the second, so
  // its own tab is neither selected nor left.
  await render(<Tabs aria-label="x">{itemsWith(countingIcon(), countingIcon(), icon)}</Tabs>);
  // Takes the pointer away from the last tab, should it have rested there.
  await page.getByRole("tab", { name: "Tab 0" }).click();
  const before = icon.mock.calls.length;
  await page.getByRole("tab", { name: "Tab 1" }).click();
  // The new panel shows that the selection has been drawn. Comparing sooner could miss a late
  // render.
  await expect.element(page.getByRole("tabpanel")).toHaveTextContent("Panel 1");
  expect(icon).toHaveBeenCalledTimes(before);
});

test("a modal stays as it is while a popover in it opens, moves and closes", async () => {
  const icon = countingIcon();
  // Takes no props but reads the modal's context, so a new context value shows up as another call.
  const Watched = vi.fn(() => {
    useContext(modalDialogContext);
    return <ActionButton label="x" iconStart={icon} />;
  });
  await render(
    <Modal isOpen onOpenChange={() => {}}>
      <ModalContent disableAnimation>
        <Dialog aria-label="Modal">
          <Watched />
          <Popover type="dialog">
            <PopoverTrigger>
              <ActionButton label="More" />
            </PopoverTrigger>
            <PopoverContent>
              <Dialog aria-label="Popover" />
            </PopoverContent>
          </Popover>
        </Dialog>
      </ModalContent>
    </Modal>,
  );
  const before = [Watched.mock.calls.length, icon.mock.calls.length];
  await page.getByRole("button", { name: "More" }).click();
  const popover = page.getByRole("dialog", { name: "Popover" });
  await expect.element(popover).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  // Waits until the popover is gone, so that renders caused by its closing count as well.
  await expect.element(popover).not.toBeInTheDocument();
  expect([Watched.mock.calls.length, icon.mock.calls.length]).toEqual(before);
});

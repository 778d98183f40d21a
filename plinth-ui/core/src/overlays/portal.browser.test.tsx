/*
 * Tests what a Portal carries to its new place in the document and how it treats focus. Content
 * rendered under a ThemeProvider must show the same theme on the portal's root, also after a
 * change. Opener and Contained make up a small overlay that is opened, tabbed through and closed
 * by keyboard.
 */
import { themes } from "@kyr/tokens/themes.ts";
import { useState } from "react";
import { UNSAFE_PortalProvider } from "react-aria/PortalProvider";
import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { useOverlayFocusContain } from "../utils/widget-internals.ts";
import { Portal } from "./portal.tsx";

/**
 * Asks for containment from within, since Opener doesn't set shouldContainFocus on its Portal.
 */
function Contained() {
  useOverlayFocusContain();
  return <button type="button">Second</button>;
}

function Opener() {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setIsOpen(true)}>
        Open
      </button>
      {isOpen && (
        <Portal>
          <button type="button" onClick={() => setIsOpen(false)}>
            First
          </button>
          <Contained />
        </Portal>
      )}
    </>
  );
}

test("carries the theme along, and follows its changes", async () => {
  const content = (theme: "light" | "dark") => (
    <ThemeProvider theme={theme} minTouchTargetSize={44}>
      <Portal className="mine" data-block-id="b1">
        <p>Floating</p>
      </Portal>
    </ThemeProvider>
  );
  const screen = await render(content("light"));
  const root = screen.getByText("Floating").element().parentElement as HTMLElement;
  expect(root.parentElement).toBe(document.body);
  expect(root.className).toMatch(/PlinthUI-Portal mine$/);
  expect(root.dataset).toMatchObject({ theme: "base-light", blockId: "b1" });
  // The root found before the rerender is checked again, so the theme has to change on the same
  // element; a remounted root would leave this one at "base-light".
  await screen.rerender(content("dark"));
  expect(root.dataset.theme).toBe("base-dark");
  const { color } = themes.base.dark;
  expect(root.style.getPropertyValue("--plu-color-text-primary")).toBe(color.text.primary);
  expect(root.style.getPropertyValue("--plinth-min-touch-target")).toBe("44px");
});

test("keeps focus inside when a part asks for it, and gives it back", async () => {
  const screen = await render(<Opener />);
  await screen.getByText("Open").click();
  await screen.getByText("First").element().focus();
  await userEvent.keyboard("{Tab}");
  await expect.element(screen.getByText("Second")).toHaveFocus();
  // Second is the last button in the portal, so Tab has to wrap round to First instead of leaving.
  await userEvent.keyboard("{Tab}");
  await expect.element(screen.getByText("First")).toHaveFocus();
  // Enter presses First, which unmounts the portal along with the focused button. Focus must then
  // go back to the button that opened it.
  await userEvent.keyboard("{Enter}");
  await expect.element(screen.getByText("Open")).toHaveFocus();
});

test("renders where the application says", async () => {
  const place = document.body.appendChild(document.createElement("aside"));
  // The Portal has no portalContainer of its own, so its place comes from the provider.
  await render(
    <UNSAFE_PortalProvider getContainer={() => place}>
      <Portal>Here</Portal>
    </UNSAFE_PortalProvider>,
  );
  expect(place.textContent).toBe("Here");
  place.remove();
});

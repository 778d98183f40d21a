import { Badge } from "@kyr/agent-ui/components/badge.tsx";
import { PLINTH_THEME_PROPERTIES } from "@kyr/agent-ui/plinth/tessary-theme.ts";
import { renderScreen } from "@kyr/agent-ui/testing/render-screen.tsx";
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { expect, onTestFinished, test } from "vitest";
import { cdp, page } from "vitest/browser";

const styleOf = (text: string) => getComputedStyle(page.getByText(text).element());

test("utility classes and the design system follow the dark class together", async () => {
  await renderScreen(
    <>
      <Badge>Badge</Badge>
      <ActionButton label="Button" />
    </>,
  );
  const fills = () => ["Badge", "Button"].map((text) => styleOf(text).backgroundColor);
  expect(fills()).toEqual(["rgb(26, 20, 20)", "rgb(26, 20, 20)"]);
  document.documentElement.classList.add("dark");
  onTestFinished(() => document.documentElement.classList.remove("dark"));
  await expect.poll(fills).toEqual(["rgb(240, 201, 102)", "rgb(240, 201, 102)"]);
  expect(styleOf("Button").fontFamily).toBe(styleOf("Badge").fontFamily);
  expect(
    PLINTH_THEME_PROPERTIES.filter((name) => styleOf("Button").getPropertyValue(name)),
  ).toHaveLength(174);
});

test("a component wins over the reset, a utility class over it, and the motion tokens over that", async () => {
  await renderScreen(
    <>
      <ActionButton label="Plain" />
      <ActionButton label="Styled" className="p-5 transition-colors duration-1000" />
    </>,
  );
  expect(styleOf("Plain").padding).toBe("8px");
  expect([styleOf("Styled").padding, styleOf("Styled").transitionDuration]).toEqual([
    "20px",
    "0.11s",
  ]);
});

test("what is chosen is seen in forced colours, too", async () => {
  const setMedia = async (value: string) => {
    await cdp().send("Emulation.setEmulatedMedia", {
      features: [{ name: "forced-colors", value }],
    });
  };
  await setMedia("active");
  onTestFinished(() => setMedia("none"));
  await renderScreen(
    <>
      <button type="button" aria-current="page" className="bg-muted">
        <span className="text-muted-foreground">Chosen</span>
      </button>
      <button type="button">
        <span className="text-muted-foreground">Other</span>
      </button>
      <mark style={{ background: "Highlight", color: "HighlightText" }}>System</mark>
    </>,
  );
  const look = (name: string) => {
    const { backgroundColor } = getComputedStyle(
      page.getByText(name).element().closest("button, mark")!,
    );
    return [backgroundColor, styleOf(name).color];
  };
  await expect.poll(() => look("Chosen")).toEqual(look("System"));
  expect(look("Other")).not.toEqual(look("System"));
});

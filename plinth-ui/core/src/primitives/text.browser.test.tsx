/*
 * Renders texts in a real browser and compares computed fonts and colours, which takes the theme's
 * properties on an element around the text. A second test checks which props a text takes from a
 * surrounding context.
 */
import { themeProperties } from "@kyr/tokens/theme-properties.ts";
import { themes } from "@kyr/tokens/themes.ts";
import { TextContext } from "react-aria-components/Text";
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { Text, type TextProps } from "./text.tsx";

// No props at all mean a title in md, 500 16px. The label in sm and the helper without a size have
// no typography of their own and show the 12px of the base.
test.each<[TextProps, string, string]>([
  [{}, "500 16px", "rgb(43, 46, 54)"],
  [{ type: "title", size: "sm" }, "500 14px", "rgb(43, 46, 54)"],
  [{ type: "subtitle", size: "sm" }, "600 12px", "rgb(43, 46, 54)"],
  [{ type: "body", size: "lg" }, "400 14px", "rgb(43, 46, 54)"],
  [{ type: "label", size: "sm" }, "500 12px", "rgb(77, 82, 93)"],
  [{ type: "value" }, "500 14px", "rgb(77, 82, 93)"],
  [{ type: "helper" }, "500 12px", "rgb(96, 102, 113)"],
  [{ type: "helper", size: "sm" }, "500 11px", "rgb(96, 102, 113)"],
])("the text %j is set in %s, %s", async (props, font, color) => {
  const { container } = await render(
    <div style={themeProperties(themes.base.light)}>
      <Text {...props}>Text</Text>
    </div>,
  );
  const text = container.querySelector("span");
  const style = getComputedStyle(text as Element);
  expect([`${style.fontWeight} ${style.fontSize}`, style.color]).toEqual([font, color]);
  // The space before the name demands that style classes come first; with no className given,
  // nothing may follow.
  expect(text?.className).toMatch(/ PlinthUI-Text$/);
});

test("a text takes the props of its slot, and none without one", async () => {
  // There is no default slot here, so a text that left its slot undefined instead of null would
  // make React Aria throw.
  const slots = { label: { id: "label" }, description: { id: "about", className: "theirs" } };
  const { container } = await render(
    <TextContext value={{ slots }}>
      <Text>Free</Text>
      <Text slot="description" className="mine">
        Slotted
      </Text>
    </TextContext>,
  );
  const [free, slotted] = container.querySelectorAll("span");
  expect(free?.id).toBe("");
  expect(slotted?.id).toBe("about");
  expect(slotted?.className).toContain("mine");
});

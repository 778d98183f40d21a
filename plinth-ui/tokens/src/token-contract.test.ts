/*
 * Pins the custom property names derived from the token tree, along with their number and order.
 * Renaming, adding or moving a token changes these expectations.
 */
import { expect, test } from "vitest";
import { propertyOf, themeTokenVars } from "./token-contract.ts";

// A hyphen goes between a digit and a letter and before a capital. `oninteractive` has neither, so
// it stays one word.
test("a token's property is its path in kebab case", () => {
  expect([
    themeTokenVars.spacing["2xl"],
    themeTokenVars.rounded["2xl"],
    themeTokenVars.typography.heading.h6.semibold.letterSpacing,
    themeTokenVars.color.text.oninteractive,
    themeTokenVars.color.border.positive.interactive.enabled,
  ]).toEqual([
    "var(--plu-spacing-2-xl)",
    "var(--plu-rounded-2-xl)",
    "var(--plu-typography-heading-h-6-semibold-letter-spacing)",
    "var(--plu-color-text-oninteractive)",
    "var(--plu-color-border-positive-interactive-enabled)",
  ]);
  expect(propertyOf(themeTokenVars.elevation.low)).toBe("--plu-elevation-low");
});

test("the text of the contract lists every property once, in order", () => {
  const found = JSON.stringify(themeTokenVars).matchAll(/var\((--[\w-]+)\)/g);
  const properties = Array.from(found, (match) => match[1]);
  expect(new Set(properties).size).toBe(properties.length);
  // 26 for elevation, opacity, rounded and spacing, 76 for colour and 72 for typography.
  expect(properties).toHaveLength(174);
  expect(properties[0]).toBe("--plu-elevation-low");
  expect(properties.at(-1)).toBe("--plu-typography-body-lg-semibold-letter-spacing");
  // In this group `interactive` precedes the three steps, whereas the positive background has it
  // after them.
  expect(properties.indexOf("--plu-color-border-positive-interactive-enabled")).toBeLessThan(
    properties.indexOf("--plu-color-border-positive-subtle"),
  );
});

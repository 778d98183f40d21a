import { expect, test } from "vitest";
import { figuresAt, figuresOnTheLine } from "./raised-figures.ts";

test.each([
  ["6", "⁶", "₆"],
  ["−3", "⁻³", "₋₃"],
  ["1)", "¹⁾", "₁₎"],
  ["1, 2", "¹, ²", "₁, ₂"],
  ["1a", "¹a", "₁a"],
  ["th", "th", "th"],
  ["(bis)", "(bis)", "(bis)"],
])(
  "the figures of a raised or lowered %j stand above or below the line",
  (text, raised, lowered) => {
    expect(figuresAt("superscript", text)).toBe(raised);
    expect(figuresAt("subscript", text)).toBe(lowered);
  },
);

test("figures are written back on the line, each character in its place", () => {
  const text = "10⁶ units of H₂O, 900¹ or 5 m², 10⁻³";
  expect(figuresOnTheLine(text)).toBe("106 units of H2O, 9001 or 5 m2, 10-3");
});

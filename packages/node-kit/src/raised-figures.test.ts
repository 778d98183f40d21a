import { expect, test } from "vitest";
import { figuresAt, withoutNoteNumbers } from "./raised-figures.ts";

test.each([
  ["6", "⁶", "₆"],
  ["−3", "⁻³", "₋₃"],
  ["(1)", "(¹)", "(₁)"],
  ["1, 2", "¹, ²", "₁, ₂"],
  ["1a", "¹a", "₁a"],
  ["th", "th", "th"],
])(
  "the figures of a raised or lowered %j stand above or below the line",
  (text, raised, lowered) => {
    expect(figuresAt("superscript", text)).toBe(raised);
    expect(figuresAt("subscript", text)).toBe(lowered);
  },
);

test.each([
  ["EUR 1,663.40¹ for 3⁴ months", "EUR 1,663.40 for 3 months"],
  ["Rossi¹ pays the “rent”²", "Rossi pays the “rent”"],
  ["120 m², 5¹/₂ years, CO₂", "120 m², 5 1/2 years, CO2"],
  ["10⁶ units, 10⁻³ m, 2¹⁵ bytes", "1000000 units, 0.001 m, 32768 bytes"],
  ["10¹ or 10² days", "10 or 10 2 days"],
])("%s reads %s without its notes", (text, plain) => {
  expect(withoutNoteNumbers(text)).toBe(plain);
});

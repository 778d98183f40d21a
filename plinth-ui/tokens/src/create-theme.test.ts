/*
 * Checks that a theme is validated, then merged with its overrides into a new object, and that the
 * ready-made themes meet the contract. Invalid values are cast to the expected types, since the
 * compiler would refuse them before the runtime checks could.
 */
import { expect, test } from "vitest";
import { createTheme } from "./create-theme.ts";
import { parseTheme, type Theme, type ThemeOverrides } from "./theme-schema.ts";
import { themes } from "./themes.ts";

const base = themes.base.light;

test("overrides change what they name and keep the rest", () => {
  // `full` is left out on purpose, so its 9999px must come from the base. The empty text colour
  // below counts as a value, because merging falls back only on null or undefined.
  const rounded = { xs: "0", sm: "1px", md: "2px", lg: "3px", xl: "4px", "2xl": "5px" };
  const before = structuredClone(base);
  const theme = createTheme(base, { name: "app", rounded, color: { text: { primary: "" } } });

  expect(theme.rounded).toEqual({ ...rounded, full: "9999px" });
  expect(theme.color.text).toEqual({ ...base.color.text, primary: "" });
  expect(theme.name).toBe("app");
  expect(theme.typography).toEqual(base.typography);
  expect(base).toEqual(before);
  expect(theme.typography.body).not.toBe(base.typography.body);
});

test("no override removes a value or a name", () => {
  const overrides = { name: undefined, opacity: { low: undefined } } as unknown as ThemeOverrides;
  expect(createTheme(base, overrides)).toEqual(base);
});

test("keys that no theme has are dropped, but a family that doesn't exist is refused", () => {
  // Copying follows the contract's keys, so strays in the base vanish silently, as does `brand`
  // within a known family. Only an unknown key at the top level of overrides throws.
  const stray = { ...base, colour: "red", opacity: { ...base.opacity, some: "1" } } as Theme;
  const overrides = { color: { brand: "red" } } as unknown as ThemeOverrides;
  expect(createTheme(stray, overrides)).toEqual(base);
  expect(() => createTheme(base, { colour: {} } as ThemeOverrides)).toThrow(
    /^Theme overrides are invalid/,
  );
});

test.each([
  ["a missing token", { ...base, opacity: { none: "0", low: "0", medium: "0" } }],
  ["a number for a text", { ...base, opacity: { ...base.opacity, low: 0.1 } }],
  ["a text for a group", { ...base, opacity: "0" }],
  ["no theme at all", null],
])("a theme with %s is refused before its overrides are looked at", (_, theme) => {
  // These overrides are invalid as well, so the error about the theme proves that the base is
  // parsed first.
  const overrides = { rounded: { xs: 1 } } as unknown as ThemeOverrides;
  expect(() => createTheme(theme as Theme, overrides)).toThrow(/^Theme is invalid/);
  expect(() => createTheme(base, overrides)).toThrow(/^Theme overrides are invalid/);
});

test.each(Object.values(themes).flatMap((family): Theme[] => Object.values(family)))(
  "$name is complete, and marks that lie on each other agree",
  (theme) => {
    expect(parseTheme(theme)).toEqual(theme);
    const { background, border, focused, icon, text } = theme.color;
    // A set of size 1 means that all four colours are the same string.
    expect(
      new Set([background.primary.subtle, focused.inset, text.inverse, icon.inverse]).size,
    ).toBe(1);
    expect(new Set([background.inverse.strong, text.primary, icon.primary]).size).toBe(1);
    expect(icon.oninteractive).toBe(text.oninteractive);
    expect(icon.secondary).toBe(text.helper);
    expect(icon.interactive).toEqual(text.interactive);
    // Blanking `disabled` on both sides lets that state differ while the other four must match.
    expect({ ...border.interactive, disabled: "" }).toEqual({ ...text.interactive, disabled: "" });
  },
);

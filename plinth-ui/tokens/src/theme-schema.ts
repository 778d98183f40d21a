import { type TokenValues, themeTokenVars } from "./token-contract.ts";

/**
 * Everything that decides how the design system looks. The name labels the provider's element and
 * has no effect of its own.
 */
export type Theme = { readonly name?: string } & TokenValues;

export type ThemeTypography = Theme["typography"];

type Partially<T> = { readonly [K in keyof T]?: T[K] extends string ? string : Partially<T[K]> };

/** The values of a theme that differ from the theme that it is based on. */
export type ThemeOverrides = Partially<Theme>;

/**
 * Validates a theme from outside and keeps its known keys. Throws when a token is missing or isn't
 * a string. The values aren't checked as CSS.
 */
export function parseTheme(value: unknown): Theme {
  return copyAs(THEME_TREE, value, "Theme is invalid: theme", (key) => key === "name") as Theme;
}

/** The same for overrides, in which everything may be left out. A family that doesn't exist is refused. */
export function parseThemeOverrides(value: unknown): ThemeOverrides {
  const place = "Theme overrides are invalid: overrides";
  const stray = Object.keys(Object(value)).find((key) => !Object.hasOwn(THEME_TREE, key));
  if (stray !== undefined) throw new Error(`${place}.${stray} is no part of a theme`);
  return copyAs(THEME_TREE, value, place, () => true) as ThemeOverrides;
}

type Tree = string | { readonly [key: string]: Tree };

/** Has a text where a theme has one. */
const THEME_TREE = { name: "", ...themeTokenVars };

/** Copies the keys of the tree from a value that has texts and groups in the same places. */
function copyAs(
  tree: Tree,
  value: unknown,
  place: string,
  mayLack: (key: string) => boolean,
): Tree {
  if (typeof value !== typeof tree || value === null || Array.isArray(value))
    throw new Error(`${place} is no ${typeof tree === "string" ? "text" : "group"}`);
  if (typeof tree === "string") return value as string;
  const group = value as Record<string, unknown>;
  const entries = Object.entries(tree)
    .filter(([key]) => group[key] !== undefined || !mayLack(key))
    .map(([key, below]) => [key, copyAs(below, group[key], `${place}.${key}`, mayLack)]);
  return Object.fromEntries(entries);
}

import { z } from "zod";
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
  return parse(THEME_SCHEMA, value, "Theme is invalid") as Theme;
}

/** The same for overrides, in which everything may be left out. A family that doesn't exist is refused. */
export function parseThemeOverrides(value: unknown): ThemeOverrides {
  return parse(OVERRIDES_SCHEMA, value, "Theme overrides are invalid") as ThemeOverrides;
}

type Shape = Record<string, z.ZodType>;

const THEME_SCHEMA = z.object({
  name: z.string().optional(),
  ...shapeOf(themeTokenVars, (schema) => schema),
});

const OVERRIDES_SCHEMA = z.strictObject({
  name: z.string().optional(),
  ...shapeOf(themeTokenVars, (schema) => schema.optional()),
});

function shapeOf(tree: object, presence: (schema: z.ZodType) => z.ZodType): Shape {
  const entries = Object.entries(tree).map(([key, below]) => {
    const schema = typeof below === "string" ? z.string() : z.object(shapeOf(below, presence));
    return [key, presence(schema)];
  });
  return Object.fromEntries(entries);
}

function parse(schema: z.ZodType, value: unknown, problem: string): unknown {
  // A page checks one theme, once: compiling the schema would take longer than it saves.
  const result = schema.safeParse(value, { jitless: true });
  if (result.success) return result.data;
  throw new Error(`${problem}: ${z.prettifyError(result.error)}`);
}

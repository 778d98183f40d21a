import type { TokenValues } from "./token-contract.ts";
import { propertyOf, themeTokenVars } from "./token-contract.ts";

/**
 * The custom properties that apply a theme to an element and its descendants, one for each token.
 */
export function themeProperties(theme: TokenValues): Record<string, string> {
  return Object.fromEntries(pairs(themeTokenVars, theme));
}

type Tree = { readonly [key: string]: string | Tree };

function pairs(references: Tree, values: Tree): [string, string][] {
  return Object.entries(references).flatMap(([key, reference]) => {
    const value = values[key];
    if (typeof reference === "string") return [[propertyOf(reference), value as string]];
    return pairs(reference, value as Tree);
  });
}

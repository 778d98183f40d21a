import type { ThemeOverrides } from "./theme-schema.ts";
import type { TokenValues } from "./token-contract.ts";

type Tree = { readonly [key: string]: string | Tree | undefined };

/** A new set with the values of `base`, except where `overrides` has one. Neither is changed. */
export function mergeTokens<T extends TokenValues>(base: T, overrides: ThemeOverrides): T {
  return mergeTrees(base, overrides) as T;
}

function mergeTrees(base: Tree, overrides: Tree): Tree {
  const merged: Record<string, string | Tree | undefined> = {};
  for (const key of new Set([...Object.keys(base), ...Object.keys(overrides)])) {
    const below = base[key];
    const value = overrides[key] ?? below;
    merged[key] =
      typeof value === "object" ? mergeTrees(typeof below === "object" ? below : {}, value) : value;
  }
  return merged;
}

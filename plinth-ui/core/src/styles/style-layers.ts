import type { AtomicLayer } from "./atomic-classes.ts";

/**
 * The cascade layers of the design system, from the weakest to the strongest. What lies in `top`
 * wins over every atomic class and every variant.
 */
export const STYLE_LAYERS = {
  reset: "plu.plu-reset",
  base: "plu.plu-base",
  variants: "plu.plu-variants",
  compoundVariants: "plu.plu-compound-variants",
  top: "plu",
} as const satisfies Record<AtomicLayer | "reset" | "top", string>;

export type StyleLayer = keyof typeof STYLE_LAYERS;

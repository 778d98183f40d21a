import { type StyleRule, style } from "@vanilla-extract/css";
import { addFunctionSerializer } from "@vanilla-extract/css/functionSerializer";
import { type AtomicLayer, type AtomicStyleProps, atomicClasses } from "./atomic-classes.ts";
import "./atomic-styles.css.ts";
import { joinClassNames } from "./join-class-names.ts";
import { STYLE_LAYERS, type StyleLayer } from "./style-layers.ts";
import { type StyleCondition, type StyleSelections, styleVariants } from "./style-variants.ts";

/** One look, made of ready atomic classes, of declarations of its own, or of both. */
export interface Look {
  /** Styles expressed with tokens. Prefer these: they add no CSS rule. */
  readonly atomic?: AtomicStyleProps;
  /** Takes the atomic classes from another cascade layer, to change their precedence. */
  readonly atomicLayer?: AtomicLayer;
  /** Everything else. An empty object makes a class without rules, which only marks the element. */
  readonly own?: StyleRule;
}

/** A look, the names of classes that exist already, or several of both. */
export type Looks = Look | string | readonly (Look | string)[];

interface VariantStyles<V> {
  readonly base?: Looks;
  /** By variant and value. Booleans stand under `true` and `false`. */
  readonly variants?: V;
  /** Looks of a combination: each applies when every value in `when` is given, exactly so. */
  readonly compoundVariants?: readonly {
    readonly when: StyleSelections<V>;
    readonly looks: Looks;
  }[];
}

/**
 * Declares the looks of one part of a component, in a `*-styles.css.ts` file. The component gets a
 * function from its state to class names. Combinations win over variants, and these over the base.
 */
export function variantStyles<const V extends Record<string, Record<string, Looks>>>(
  styles: VariantStyles<V>,
): (selections?: StyleSelections<V>) => string {
  const table = {
    defaultClassName: classesOf("base", styles.base ?? {}),
    variantClassNames: mapValues(styles.variants ?? {}, (values, variant) =>
      mapValues(values, (looks, value) => classesOf("variants", looks, `${variant}_${value}`)),
    ),
    defaultVariants: {},
    compoundVariants: (styles.compoundVariants ?? []).map(
      ({ when, looks }) =>
        [when as StyleCondition, classesOf("compoundVariants", looks, "compound")] as const,
    ),
  };
  return addFunctionSerializer(styleVariants(table), {
    importPath: "@kyr/core/styles/style-variants.ts",
    importName: "styleVariants",
    args: [table] as never,
  }) as (selections?: StyleSelections<V>) => string;
}

/**
 * The classes of a part that always looks the same. In the layer `top` its own declarations win
 * over every atomic class and every variant: for fixed sizes, pseudo-elements and states.
 */
export function fixedStyle(layer: StyleLayer, looks: Looks): string {
  return classesOf(layer, looks);
}

function classesOf(layer: StyleLayer, looks: Looks, debugId?: string): string {
  const parts = Array.isArray(looks) ? looks : [looks];
  return joinClassNames(
    parts.flatMap((part: Look | string) => {
      if (typeof part === "string") return part;
      const atomicLayer =
        part.atomicLayer ?? (layer === "reset" || layer === "top" ? "base" : layer);
      return [
        part.own && style({ "@layer": { [STYLE_LAYERS[layer]]: part.own } }, debugId),
        part.atomic && atomicClasses[atomicLayer](part.atomic),
      ];
    }),
  );
}

function mapValues<T, U>(
  record: Readonly<Record<string, T>>,
  map: (value: T, key: string) => U,
): Record<string, U> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value, key)]));
}

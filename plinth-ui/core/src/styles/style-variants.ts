import { createRuntimeFn } from "@vanilla-extract/recipes/createRuntimeFn";

type ClassesByValue = Readonly<Record<string, string>>;
type VariantClasses = Readonly<Record<string, ClassesByValue>>;

/** The classes of one part of a component, written by the build together with their rules. */
export interface StyleVariantTable<V extends VariantClasses = VariantClasses> {
  readonly defaultClassName: string;
  readonly variantClassNames: V;
  readonly defaultVariants: Readonly<Record<string, string | boolean>>;
  /** Classes that are added when every named variant has exactly the named value. */
  readonly compoundVariants: readonly (readonly [StyleCondition, string])[];
}

export type StyleCondition = Readonly<Record<string, string | boolean>>;

/**
 * The state that a component is in. `false` and "not given" differ: a combination that asks for
 * `false` only holds when `false` is given.
 */
export type StyleSelections<V> = {
  readonly [Name in keyof V]?: SelectionValue<keyof V[Name]> | null | undefined;
};

type SelectionValue<Key> = Key extends "true" | "false" ? boolean : Key;

/** Makes the function that turns a component's state into its classes. */
export function styleVariants<V extends VariantClasses>(
  table: StyleVariantTable<V>,
): (selections?: StyleSelections<V>) => string {
  return createRuntimeFn(table as never) as (selections?: object) => string;
}

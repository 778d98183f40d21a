import {
  ATOMIC_SCALES,
  type AtomicProperty,
  DEVICES,
  type Device,
  RESPONSIVE_PROPERTIES,
  type ResponsiveProperty,
  SHORTHANDS,
  type Shorthand,
} from "./atomic-vocabulary.ts";

type Unset = null | undefined;
type Value<P extends AtomicProperty> = OrNumber<(typeof ATOMIC_SCALES)[P][number]>;
type OrNumber<V extends string> = V | (V extends `${infer N extends number}` ? N : never);

/** One value for every device, a list in the order of {@link DEVICES}, or a value by device. */
type Responsive<V> =
  V | readonly [(V | Unset)?, (V | Unset)?, (V | Unset)?] | { readonly [D in Device]?: V | Unset };

type PropertyValue<P extends AtomicProperty> = P extends ResponsiveProperty
  ? Responsive<Value<P>>
  : Value<P>;

/** Looks that an element can be given without styles of its own. */
export type AtomicStyleProps = {
  readonly [P in AtomicProperty]?: PropertyValue<P> | Unset;
} & {
  readonly [S in Shorthand]?: PropertyValue<(typeof SHORTHANDS)[S][0]> | Unset;
};

interface ClassSet {
  /**
   * The class names that give an element these looks. Throws when a name or a value doesn't exist.
   */
  (props: AtomicStyleProps): string;
  /** Every name that the function takes, shorthands included. */
  readonly properties: ReadonlySet<string>;
}

/** Which layer of the stylesheet an atomic class lies in, and so which others it wins over. */
export type AtomicLayer = "base" | "variants" | "compoundVariants";

const CLASS_PREFIXES: Record<AtomicLayer, string> = {
  base: "plu-b",
  variants: "plu-v",
  compoundVariants: "plu-c",
};

const DEVICE_SUFFIXES: Record<Device, string> = { mobile: "", tablet: "-t", desktop: "-d" };

const PROPERTY_NAMES = Object.keys(ATOMIC_SCALES) as AtomicProperty[];
const SHORTHAND_ENTRIES = Object.entries(SHORTHANDS);
const RESPONSIVE: ReadonlySet<string> = new Set(RESPONSIVE_PROPERTIES);

/** A number for every value of every property, from which its class names are made. */
const VALUE_NUMBERS: ReadonlyMap<string, ReadonlyMap<string, number>> = numberValues();

/** The class of one value; the same name stands in the stylesheet. */
export function atomicClassName(
  layer: AtomicLayer,
  property: AtomicProperty,
  value: string,
  device: Device = "mobile",
): string {
  const number = VALUE_NUMBERS.get(property)?.get(value);
  if (number === undefined) throw valueError(property, value);
  return `${CLASS_PREFIXES[layer]}${number.toString(36)}${DEVICE_SUFFIXES[device]}`;
}

export function isResponsive(property: string): property is ResponsiveProperty {
  return RESPONSIVE.has(property);
}

/**
 * The atomic classes. Called as it is, it gives default looks; those of `variants` win over them on
 * the same element, and those of `compoundVariants` over both, whatever the order of their names.
 */
export const atomicClasses = joinSets(
  createClassSet("base"),
  createClassSet("variants"),
  createClassSet("compoundVariants"),
);

function joinSets(base: ClassSet, variants: ClassSet, compoundVariants: ClassSet) {
  const joined = Object.assign(base, { variants, compoundVariants });
  return Object.assign(joined, { base: joined });
}

function createClassSet(layer: AtomicLayer): ClassSet {
  const classesFor = (props: AtomicStyleProps) =>
    Object.entries(expandShorthands(props))
      .flatMap(([name, value]) => selectClasses(layer, name, value))
      .join(" ");
  return Object.assign(classesFor, {
    properties: new Set([...PROPERTY_NAMES, ...Object.keys(SHORTHANDS)]),
  });
}

/** Expands the shorthands. A property that is given directly wins over every shorthand. */
function expandShorthands(props: AtomicStyleProps): Record<string, unknown> {
  const given: Record<string, unknown> = { ...props };
  const expanded: Record<string, unknown> = {};
  for (const [shorthand, properties] of SHORTHAND_ENTRIES) {
    if (isUnset(given[shorthand])) continue;
    for (const property of properties) {
      expanded[property] = given[shorthand];
      if (isUnset(given[property])) delete given[property];
    }
    delete given[shorthand];
  }
  return { ...expanded, ...given };
}

function selectClasses(layer: AtomicLayer, name: string, value: unknown): string[] {
  if (isUnset(value)) return [];
  if (!isAtomicProperty(name)) throw new Error(`"${name}" is no atomic style property.`);
  if (typeof value !== "object") {
    const devices = isResponsive(name) ? DEVICES : (["mobile"] as const);
    return devices.map((device) => atomicClassName(layer, name, String(value), device));
  }
  const choices = Object.entries(value).filter(([, choice]) => !isUnset(choice));
  if (choices.length > 0 && !isResponsive(name))
    throw new Error(`"${name}" is the same on every device and takes one value.`);
  return choices.map(([key, choice]) =>
    atomicClassName(layer, name, String(choice), deviceOf(name, key, Array.isArray(value))),
  );
}

function deviceOf(property: string, key: string, isPosition: boolean): Device {
  const device = isPosition ? DEVICES[Number(key)] : DEVICES.find((name) => name === key);
  if (device) return device;
  throw new Error(`"${property}" has a value for "${key}"; the devices are ${DEVICES.join(", ")}.`);
}

function isUnset(value: unknown): value is Unset {
  return value === null || value === undefined;
}

function isAtomicProperty(name: string): name is AtomicProperty {
  return VALUE_NUMBERS.has(name);
}

function numberValues() {
  let count = 0;
  const entries = PROPERTY_NAMES.map(
    (property) =>
      [property, new Map(ATOMIC_SCALES[property].map((value) => [value, count++]))] as const,
  );
  return new Map<string, ReadonlyMap<string, number>>(entries);
}

function valueError(property: AtomicProperty, value: string): Error {
  return new Error(
    `"${value}" is no value of "${property}". It takes ${ATOMIC_SCALES[property].join(", ")}.`,
  );
}

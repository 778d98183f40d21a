/**
 * The attributes of the active states. Inactive ones are omitted, since an attribute selector would
 * also match the value "false".
 */
export function compactAttributes<Attributes extends object>(
  attributes: Attributes,
): Partial<Attributes> {
  const present = Object.entries(attributes).filter(([, value]) => value);
  return Object.fromEntries(present) as Partial<Attributes>;
}

/**
 * An option that can be switched on with its defaults, switched off, or given in part. Nothing given
 * means the defaults.
 */
export function resolveOptionWithDefaults<Option extends object>(
  option: boolean | Partial<Option> | undefined,
  defaults: Option,
): Option | undefined {
  if (option === false) return undefined;
  if (option === true || option === undefined) return { ...defaults };
  const given = Object.entries(option).filter(
    ([key, value]) => value !== undefined || !(key in defaults),
  );
  return { ...defaults, ...Object.fromEntries(given) };
}

/** The last segment of a path up to its first dot: `icons/close.svg` is `close`. */
export function moduleBaseName(path: string): string {
  const file = path.slice(path.lastIndexOf("/") + 1);
  return file.split(".", 1)[0] ?? "";
}

/** The same values under the base names of their paths. */
export function keyByBaseName<Value>(
  values: Readonly<Record<string, Value>>,
): Record<string, Value> {
  return Object.fromEntries(
    Object.entries(values).map(([path, value]) => [moduleBaseName(path), value]),
  );
}

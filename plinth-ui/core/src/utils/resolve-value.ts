/** A value itself, or what a function makes of the things that it depends on. */
export function resolveValue<Value, From extends readonly unknown[]>(
  value: Value | ((...from: From) => Value),
  ...from: From
): Value {
  return typeof value === "function" ? (value as (...from: From) => Value)(...from) : value;
}

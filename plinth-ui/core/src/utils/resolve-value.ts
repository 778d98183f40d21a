/** A value, or a function that computes it from the given arguments. */
export function resolveValue<Value, From extends readonly unknown[]>(
  value: Value | ((...from: From) => Value),
  ...from: From
): Value {
  return typeof value === "function" ? (value as (...from: From) => Value)(...from) : value;
}

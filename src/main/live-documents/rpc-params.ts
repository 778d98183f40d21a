/** The parameters of a socket request, as the peer sent them. */
export type RpcParams = Readonly<Record<string, unknown>>;

/** Serves one socket method. */
export type RpcHandler = (params: RpcParams) => unknown;

/** Names a value's type in an error message, such as "[object Null]". */
export function typeTagOf(value: unknown): string {
  return Object.prototype.toString.call(value);
}

/** The value of a field that is neither missing nor null. */
function requireField(params: RpcParams, method: string, field: string): unknown {
  const value = params[field];
  if (value !== undefined && value !== null) return value;
  throw new Error(`${method} needs "${field}", and the request carried none`);
}

/** The value of a required string field. */
export function requireString(params: RpcParams, method: string, field: string): string {
  const value = requireField(params, method, field);
  if (typeof value === "string") return value;
  throw new Error(`${method}'s "${field}" must be a string, not ${typeTagOf(value)}`);
}

/** The value of a string field that may be left out. Null is refused. */
export function optionalString(
  params: RpcParams,
  method: string,
  field: string,
): string | undefined {
  return params[field] === undefined ? undefined : requireString(params, method, field);
}

/** The value of a field with a list of strings; empty when it is left out. */
export function optionalStrings(params: RpcParams, method: string, field: string): string[] {
  const value = params[field] ?? [];
  if (Array.isArray(value) && value.every((item) => typeof item === "string")) return value;
  throw new Error(`${method}'s "${field}" must be a list of strings`);
}

/** The value of a number field that may be left out. Null is refused. */
export function optionalNumber(
  params: RpcParams,
  method: string,
  field: string,
): number | undefined {
  const value = params[field];
  if (value === undefined || typeof value === "number") return value;
  throw new Error(`${method}'s "${field}" must be a number, not ${typeTagOf(value)}`);
}

/**
 * Checks the JSON schema of a tool's arguments as a provider would, and gives the first fault as
 * text. The top level must be a plain object schema; a recursive walk then checks that same schema
 * and those nested in it. The rules are handed down unchanged, so they hold at each depth. A fault
 * from deep inside is returned as it is, without the path that leads to it.
 */
type Json = Record<string, unknown>;

const TYPES = new Set(["string", "number", "integer", "boolean", "object", "array", "null"]);
const NUMBERS = `minimum maximum exclusiveMinimum exclusiveMaximum multipleOf minLength maxLength
  minItems maxItems`.split(/\s+/);

/** How a provider judges the schemas of tools. */
export interface SchemaRules {
  /** What the names of arguments look like. */
  names?: RegExp;
  /** Whether arrays need a description of their items, and objects one of their properties. */
  needsParts?: boolean;
}

/** What a provider would say against the schema of a tool's arguments; undefined when it takes it. */
export function schemaFault(schema: Json, rules: SchemaRules): string | undefined {
  if (schema.type !== "object") return `schema must be of 'type: "object"'`;
  // The presence of a key counts, whatever its value. Deeper down, the walk accepts these keys.
  const forbidden = ["anyOf", "oneOf", "allOf", "enum", "not"].find((key) => key in schema);
  if (forbidden) return `schema must not have '${forbidden}' at the top level`;
  if (rules.needsParts && !schema.properties) return "object schema missing properties";
  return partFault(schema, rules);
}

function partFault(schema: unknown, rules: SchemaRules): string | undefined {
  // JSON Schema allows true and false as whole schemas, as in `additionalProperties: false`.
  if (typeof schema === "boolean") return undefined;
  if (typeof schema !== "object" || schema === null || Array.isArray(schema)) return "no schema";
  const part = schema as Json;
  // "string" becomes ["string"], and a missing type becomes []. The next check tells a missing
  // type, which is fine, from `type: []`, which is a fault.
  const types = [part.type ?? []].flat();
  const isKnown = types.every((type) => TYPES.has(type as string));
  if (!isKnown || ("type" in part && types.length === 0)) return `'${part.type}' is no type`;
  const number = NUMBERS.find((key) => key in part && typeof part[key] !== "number");
  if (number) return `'${number}' is no number`;
  if ("required" in part && !isList(part.required, "string"))
    return "'required' is no list of names";
  if ("enum" in part && (!Array.isArray(part.enum) || part.enum.length === 0)) return "bad 'enum'";
  if (rules.needsParts && types.includes("array") && !part.items) {
    return "array schema missing items";
  }
  const properties = Object.entries((part.properties ?? {}) as Json);
  const badName = properties.find(([name]) => rules.names && !rules.names.test(name));
  if (badName) return `Property keys should match pattern '${rules.names}': ${badName[0]}`;
  const lists = ["anyOf", "oneOf", "allOf", "prefixItems"].flatMap((key) => part[key] ?? []);
  // A key that is present with null still goes into the walk, which answers "no schema"; with `??`
  // it would be skipped.
  const single = ["items", "additionalProperties", "not"].flatMap((key) =>
    key in part ? [part[key]] : [],
  );
  // This comes before the walk, which would only say "no schema" about a list.
  if (Array.isArray(part.items)) return "'items' is a list";
  for (const inner of [...properties.map(([, value]) => value), ...lists, ...single]) {
    const fault = partFault(inner, rules);
    if (fault) return fault;
  }
  return undefined;
}

function isList(value: unknown, type: string): boolean {
  return Array.isArray(value) && value.every((item) => typeof item === type);
}

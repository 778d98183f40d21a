type Schema = Record<string, unknown>;

/** What is kept of a schema as it stands. */
const KEPT = new Set(
  `type title description enum const default examples required nullable minimum maximum
   exclusiveMinimum exclusiveMaximum multipleOf minLength maxLength minItems maxItems`.split(/\s+/),
);

/** The size of the largest schema that is used whole, in subschemas. */
const MAX_PARTS = 1000;

/**
 * The schema of an MCP server's tool, reduced to what can be checked quickly whatever the server wrote:
 * without patterns and formats, and with every reference replaced by the schema that it names. A
 * reference to itself, and what exceeds `MAX_PARTS`, allows any value; the server checks the arguments too.
 */
export function checkableSchema(root: Schema): Schema {
  let parts = 0;

  function simplify(schema: unknown, within: readonly string[]): unknown {
    if (!isSchema(schema)) return schema !== false;
    if (++parts > MAX_PARTS) return {};
    const { $ref: reference } = schema;
    if (typeof reference === "string") {
      return within.includes(reference) ? {} : simplify(named(reference), [...within, reference]);
    }
    const list = (schemas: unknown) =>
      Array.isArray(schemas) ? schemas.map((part) => simplify(part, within)) : [];
    const simple: Schema = {};
    for (const [key, value] of Object.entries(schema)) {
      if (KEPT.has(key)) simple[key] = value;
      else if (key === "items" && !Array.isArray(value)) simple.items = simplify(value, within);
      else if (key === "allOf" || key === "prefixItems") simple[key] = list(value);
      // Without their patterns, several of the choices may fit.
      else if (key === "anyOf" || key === "oneOf") simple.anyOf = list(value);
      else if (key === "properties" && isSchema(value)) {
        const properties = Object.entries(value);
        simple.properties = Object.fromEntries(
          properties.map(([name, property]) => [name, simplify(property, within)]),
        );
      } else if (key === "additionalProperties" && !schema.patternProperties) {
        simple.additionalProperties = simplify(value, within);
      }
    }
    return simple;
  }

  /** What a reference such as "#/$defs/place" names. */
  function named(reference: string): unknown {
    const steps = reference.split("/").slice(1);
    return steps.reduce<unknown>((schema, step) => {
      const name = step.replaceAll("~1", "/").replaceAll("~0", "~");
      return isSchema(schema) && Object.hasOwn(schema, name) ? schema[name] : {};
    }, root);
  }

  return simplify(root, []) as Schema;
}

function isSchema(value: unknown): value is Schema {
  return typeof value === "object" && value !== null;
}

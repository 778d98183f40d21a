type Schema = Record<string, unknown>;

/** The size of the largest schema that is used whole, in subschemas. */
const MAX_PARTS = 1000;
const MAX_NAME_LENGTH = 64;
const PLAIN_NAME = /^[\w.-]{1,64}$/;

const TYPES = new Set(["string", "number", "integer", "boolean", "object", "array", "null"]);

const isText = (value: unknown) => typeof value === "string";
const isNumber = (value: unknown) => typeof value === "number";
const isCount = (value: unknown) => Number.isInteger(value) && (value as number) >= 0;

/** What is kept of a schema as it stands, if it has the form that the standard wants. */
const KEPT = new Map<string, (value: unknown) => boolean>(
  Object.entries({
    title: isText,
    description: isText,
    enum: (value) => Array.isArray(value) && value.length > 0,
    const: () => true,
    default: () => true,
    minimum: isNumber,
    maximum: isNumber,
    exclusiveMinimum: isNumber,
    exclusiveMaximum: isNumber,
    multipleOf: (value) => isNumber(value) && (value as number) > 0,
    minLength: isCount,
    maxLength: isCount,
    minItems: isCount,
    maxItems: isCount,
  }),
);

/** The arguments of an MCP server's tool, as the model gives them. */
export interface ServerArguments {
  schema: Schema;
  /** The arguments under the names that the server gave them. */
  forServer(args: Schema): Schema;
}

/**
 * The schema of an MCP server's tool in a form that every provider takes, and that can be checked
 * quickly whatever the server wrote: without patterns and formats, with every reference replaced by the
 * schema that it names, and with plain names for the arguments. A reference to itself, and what exceeds
 * `MAX_PARTS`, allows any value; the server checks the arguments too.
 */
export function serverArguments(root: Schema): ServerArguments {
  let parts = 0;
  /** By the schema of each argument, the name that the server gave it. */
  const givenNames = new Map<unknown, string>();

  function simplify(schema: unknown, within: readonly string[]): Schema {
    if (!isSchema(schema) || ++parts > MAX_PARTS) return {};
    const { $ref: reference } = schema;
    if (typeof reference === "string") {
      return within.includes(reference) ? {} : simplify(named(reference), [...within, reference]);
    }
    const list = (schemas: unknown) =>
      Array.isArray(schemas) ? schemas.map((part) => simplify(part, within)) : [];
    const simple: Schema = {};
    for (const [key, value] of Object.entries(schema))
      if (KEPT.get(key)?.(value)) simple[key] = value;
    const types = [schema.type].flat().filter((type) => TYPES.has(type as string));
    if (types.length > 0) simple.type = types.length === 1 ? types[0] : [...new Set(types)];

    // Without their patterns, several of the choices may fit.
    const choices = [...list(schema.anyOf), ...list(schema.oneOf)];
    if (choices.length > 0) simple.anyOf = choices;
    const joined = list(schema.allOf);
    if (joined.length > 0) simple.allOf = joined;

    const places = list(Array.isArray(schema.items) ? schema.items : schema.prefixItems);
    if (places.length > 0) simple.items = { anyOf: places };
    else if (isSchema(schema.items)) simple.items = simplify(schema.items, within);
    else if (types.includes("array")) simple.items = {};

    if (isSchema(schema.properties)) {
      const names = plainNames(Object.keys(schema.properties));
      simple.properties = Object.fromEntries(
        Object.entries(schema.properties).map(([name, given]) => {
          const property = simplify(given, within);
          givenNames.set(property, name);
          return [names.get(name)!, property];
        }),
      );
      const required = [schema.required].flat().flatMap((name) => names.get(name as string) ?? []);
      if (required.length > 0) simple.required = [...new Set(required)];
    }
    const { additionalProperties: others } = schema;
    if (others !== undefined && !schema.patternProperties) {
      simple.additionalProperties = isSchema(others) ? simplify(others, within) : others !== false;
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

  /** Each part of the value is described by some of the schemas. */
  function withGivenNames(value: unknown, schemas: readonly Schema[]): unknown {
    if (Array.isArray(value)) {
      const items = schemas.flatMap((schema) => choicesOf(schema.items));
      return value.map((item) => withGivenNames(item, items));
    }
    if (!isSchema(value)) return value;
    const parts = Object.entries(value).map(([name, part]) => {
      const properties = schemas.flatMap((schema) =>
        isSchema(schema.properties) && Object.hasOwn(schema.properties, name)
          ? schema.properties[name]
          : [],
      );
      const others = schemas.flatMap(({ additionalProperties }) => additionalProperties ?? []);
      const inner = (properties.length > 0 ? properties : others).flatMap(choicesOf);
      const givenName = inner
        .map((schema) => givenNames.get(schema))
        .find((given) => given !== undefined);
      return [givenName ?? name, withGivenNames(part, inner)];
    });
    return Object.fromEntries(parts);
  }

  const schema = objectSchema(simplify(root, []));
  return {
    schema,
    forServer: (args) => withGivenNames(args, [schema]) as Schema,
  };
}

/**
 * Providers want an object at the top, and no choice there. What only some of the choices need is then
 * optional, and the server checks it.
 */
function objectSchema({ anyOf, allOf, title, description, ...own }: Schema): Schema {
  const joined = schemasIn(allOf).map(objectSchema);
  const parts = [...schemasIn(anyOf).map(objectSchema), ...joined];
  const properties = Map.groupBy(
    [...parts, own].flatMap((part) => Object.entries(part.properties ?? {})),
    ([name]) => name,
  );
  const required = [...joined, own].flatMap((part) => (part.required as string[]) ?? []);
  return {
    ...(title !== undefined && { title }),
    ...(description !== undefined && { description }),
    type: "object",
    properties: Object.fromEntries(
      Array.from(properties, ([name, [first, ...others]]) => [
        name,
        // Each choice may want another value here, such as its own kind.
        others.length > 0 ? { anyOf: [first!, ...others].map(([, schema]) => schema) } : first![1],
      ]),
    ),
    ...(required.length > 0 && { required: [...new Set(required)] }),
    ...(parts.length === 0 &&
      own.additionalProperties !== undefined && { additionalProperties: own.additionalProperties }),
  };
}

/** A schema with all that it names as a choice or as a part of itself. */
function choicesOf(schema: unknown): Schema[] {
  if (!isSchema(schema)) return [];
  const { anyOf, allOf } = schema;
  return [schema, ...[...schemasIn(anyOf), ...schemasIn(allOf)].flatMap(choicesOf)];
}

function schemasIn(list: unknown): Schema[] {
  return Array.isArray(list) ? list : [];
}

/** A name for each argument that all providers take, by the name that the server gave it. */
function plainNames(names: readonly string[]): Map<string, string> {
  const taken = new Set(names.filter((name) => PLAIN_NAME.test(name)));
  let last = 1;
  return new Map(
    names.map((name) => {
      if (taken.has(name)) return [name, name];
      const stem = name.replace(/[^\w.-]+/g, "_").slice(0, MAX_NAME_LENGTH - 8) || "argument";
      let plain = stem;
      // The count goes on from one name to the next, because a server may have very many of them.
      while (taken.has(plain)) plain = `${stem}_${++last}`;
      taken.add(plain);
      return [name, plain];
    }),
  );
}

function isSchema(value: unknown): value is Schema {
  return typeof value === "object" && value !== null;
}

/*
 * Checks both directions of the translation between a server's schema and the one that a model
 * sees. Going out, a schema is cut down, its references are filled in and its argument names are
 * made plain; coming back, the model's arguments regain the server's names. The two belong
 * together, since `forServer` relies on names noted while the same call built the schema.
 */
import { expect, test } from "vitest";
import { schemaFault } from "../testing/schema-rules.ts";
import { serverArguments } from "./mcp-schema.ts";

test("keeps what a model needs of a schema, with its references filled in", () => {
  const place = { type: "object", properties: { name: { type: "string" } }, required: ["name"] };
  // The tree refers to itself. The first reference is followed, and the one met inside it becomes
  // `{}`, which allows any value and ends the recursion.
  const tree = { type: "object", properties: { children: { items: { $ref: "#/$defs/tree" } } } };
  // `pattern` is both an argument's name, which stays, and a keyword, which goes. `lost` points at
  // nothing and so allows any value.
  const schema = {
    type: "object",
    $defs: { place, tree },
    properties: {
      pattern: { type: "string", pattern: "^a+$", description: "What to look for." },
      from: { $ref: "#/$defs/place" },
      tree: { $ref: "#/$defs/tree" },
      size: { oneOf: [{ type: "integer", minimum: 1 }, { enum: ["all"] }] },
      lost: { $ref: "#/$defs/gone" },
    },
    additionalProperties: false,
  };
  expect(serverArguments(schema).schema).toEqual({
    type: "object",
    properties: {
      pattern: { type: "string", description: "What to look for." },
      from: place,
      tree: { type: "object", properties: { children: { items: {} } } },
      size: { anyOf: [{ type: "integer", minimum: 1 }, { enum: ["all"] }] },
      lost: {},
    },
    additionalProperties: false,
  });
});

/** Schemas that servers offer, and some provider refuses. */
const REFUSED: Record<string, object> = {
  "no arguments": { type: "object" },
  "a list of anything": { type: "object", properties: { all: { type: "array" } } },
  "a pair, as it was written once": {
    type: "object",
    properties: { at: { type: "array", items: [{ type: "number" }, { type: "number" }] } },
  },
  "a pair, as it is written now": {
    type: "object",
    properties: { at: { type: "array", prefixItems: [{ type: "number" }, { type: "string" }] } },
  },
  "one of two": {
    type: "object",
    properties: { a: { type: "string" }, b: { type: "string" } },
    anyOf: [{ required: ["a"] }, { required: ["b"] }],
  },
  "a choice of objects": {
    oneOf: [{ type: "object", properties: { a: {} }, required: ["a"] }, { type: "null" }],
  },
  malformed: {
    type: "object",
    properties: {
      size: { type: "number", minimum: 0, exclusiveMinimum: true, minLength: "2" },
      any: { type: "any", enum: [], required: true, description: 7 },
      yes: true,
    },
    required: ["size", "size"],
  },
  "names that objects have by themselves": JSON.parse(
    '{"type":"object","__proto__":1,"constructor":1,"properties":{"__proto__":{},"toString":{}}}',
  ),
  "names with signs": { type: "object", properties: { $top: {}, "Due date": {}, "": {}, ü: {} } },
};

// Malformed keywords are left out one by one, and the rest of the schema stays: `exclusiveMinimum:
// true` goes because it is no number, while `minimum: 0` is kept. An empty name becomes
// `argument`.
test.each(Object.entries(REFUSED))("every provider takes the schema of %s", (_, given) => {
  const { schema } = serverArguments(given as Record<string, unknown>);
  expect(
    schemaFault(schema, { needsParts: true, names: /^[a-zA-Z0-9_.-]{1,64}$/ }),
  ).toBeUndefined();
});

test("of a choice of objects, each can be given", () => {
  const choice = (kind: string) => ({ properties: { "the kind": { const: kind } } });
  const { schema, forServer } = serverArguments({ oneOf: [choice("file"), choice("url")] });
  // Both choices call their argument `the_kind`, so the two schemas are joined under `anyOf` in
  // one property, and nothing is required.
  expect(schema.properties).toEqual({ the_kind: { anyOf: [{ const: "file" }, { const: "url" }] } });
  // The joined property has no given name of its own; the name is found through the choices inside
  // it.
  expect(forServer({ the_kind: "file" })).toEqual({ "the kind": "file" });
});

// Names are looked up by the schema that describes each part of the value, not by spelling, so the
// same plain name can be turned back in one place and left alone in another.
test("the server gets its own names back, wherever they stand", () => {
  const filter = { type: "object", properties: { "Due date": { type: "string" } } };
  const { schema, forServer } = serverArguments({
    type: "object",
    properties: {
      $top: { type: "integer" },
      _top: { type: "integer" },
      filters: { type: "array", items: { anyOf: [{ type: "string" }, filter] } },
      free: { type: "object", additionalProperties: true },
    },
    required: ["$top"],
  });
  // `_top` is already plain and is reserved before any renaming. `$top` would become `_top` as
  // well, so it gets the count 2, although it comes first.
  expect(Object.keys(schema.properties as object)).toEqual(["_top_2", "_top", "filters", "free"]);
  expect(schema.required).toEqual(["_top_2"]);
  // `Due_date` stands twice on purpose: within `filters` a schema describes it, reached through
  // the items and their choices, but `free` accepts any key, so there it is the model's own name
  // and must stay.
  const args = { _top_2: 1, _top: 2, filters: ["a", { Due_date: "b" }], free: { Due_date: "c" } };
  expect(forServer(args)).toEqual({
    ...{ $top: 1, _top: 2, filters: ["a", { "Due date": "b" }], free: { Due_date: "c" } },
  });
});

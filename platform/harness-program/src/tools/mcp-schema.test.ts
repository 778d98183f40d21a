import { expect, test } from "vitest";
import { checkableSchema } from "./mcp-schema.ts";

test("keeps what a model needs of a schema, with its references filled in", () => {
  const place = { type: "object", properties: { name: { type: "string" } }, required: ["name"] };
  const tree = { type: "object", properties: { children: { items: { $ref: "#/$defs/tree" } } } };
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
  expect(checkableSchema(schema)).toEqual({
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

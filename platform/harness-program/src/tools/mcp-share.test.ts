/*
 * Checks which server tools fit a model's context window, and that the note names left-out tools
 * exactly when some are missing.
 */
import { expect, test } from "vitest";
import { scriptedModels } from "../testing/scripted-model.ts";
import { fittingServerTools } from "./mcp-share.ts";
import { obj } from "./parameters.ts";
import { defineTool } from "./tool.ts";

/**
 * The length is part of the name because two batches can be joined: `tool0_90000` and `tool0_100`
 * stay apart when the note is searched for names.
 */
const tools = (count: number, length: number) =>
  Array.from({ length: count }, (_, at) =>
    defineTool({
      name: `mcp__server__tool${at}_${length}`,
      description: "x".repeat(length),
      parameters: obj({}),
      run: async () => "",
    }),
  );

test.each([
  ["as many as providers take", tools(200, 10), 128_000, 90],
  [
    "the small ones, in place of a large one",
    [...tools(1, 90_000), ...tools(40, 100)],
    128_000,
    40,
  ],
  ["no more than their part of a small context", tools(80, 1000), 16_000, 7],
  ["all, where there is room", tools(80, 1000), 200_000, 80],
])("a model gets of the servers' tools %s", async (_, offered, contextWindow, count) => {
  const { model } = await scriptedModels({ contextWindow }).resolve({});
  const fitting = fittingServerTools(offered, model);
  // The count may be off by one either way, as names and schemas take room beside the
  // descriptions.
  expect(Math.abs(fitting.tools.length - count)).toBeLessThan(2);
  const named = offered.filter(({ name }) => fitting.note.includes(name)).length;
  expect(named > 0).toBe(fitting.tools.length < offered.length);
});

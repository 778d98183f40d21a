/*
 * Exercises the gateway's two model endpoints over HTTP, against services started for each test.
 * The first test goes through the streaming functions of a model library, which shows that a real
 * client can parse the events; the others post plain JSON and compare the replies. Each test
 * starts its services, gets an access token from their origin and sends it as the API key or
 * bearer header. Where a test needs an account in a certain state, it edits the saved state
 * between two runs on one data folder.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { stream as streamChat } from "@earendil-works/pi-ai/api/openai-completions";
import { stream as streamResponses } from "@earendil-works/pi-ai/api/openai-responses";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { startTestServices } from "../testing/services.ts";
import { tokensOf } from "../testing/visitor.ts";

/**
 * Written flat so that both request forms can use it: the responses form spreads it beside `type`,
 * while the chat form nests it under `function`.
 */
const TOOL = {
  name: "search_documents",
  description: "Searches the documents.",
  parameters: { type: "object", properties: { query: { type: "string" } }, required: ["query"] },
};
/**
 * A tool result with a count line, then a source and its text parted by a tab. The streamed answer
 * must quote the text behind the tab and link to the source before it, so changes here must be
 * repeated in that expectation.
 */
const FOUND =
  "1 passage\ncontracts/lease.pdf#page=3&block=1a2b3c4d\tThe rent is due on the first day of each month.";

/** The model as the app describes it to its model library. */
const modelAt = (origin: string, api: string, compat: object) => ({
  ...{ id: "veltrane-m", name: "veltrane-m", provider: "veltrane-gateway", api, compat },
  ...{ baseUrl: `${origin}/ai/v1`, reasoning: false, input: ["text"] },
  ...{ contextWindow: 200_000, maxTokens: 16_000 },
  cost: { input: 0.05, output: 0.2, cacheRead: 0.05, cacheWrite: 0.05 },
});

// Each row pairs an API name with its streaming function and the compatibility settings its client
// needs. `as const` keeps the rows as tuples, so the test's parameters get their own types.
test.each([
  ["openai-responses", streamResponses, { supportsStrictMode: true }],
  [
    "openai-completions",
    streamChat,
    {
      supportsDeveloperRole: false,
      supportsStore: false,
      supportsReasoningEffort: false,
      maxTokensField: "max_completion_tokens",
    },
  ],
] as const)(
  "the model library runs a tool call and a streamed answer over %s",
  async (api, stream, compat) => {
    const { origin } = await startTestServices();
    const { access_token: apiKey } = await tokensOf(origin);
    // Shared by both turns: `ask` reads the list when it is called, so what is pushed between the
    // calls becomes part of the second request.
    const messages: unknown[] = [
      { role: "system", content: "Answer questions.", toolsAdded: [TOOL], timestamp: 1 },
      { role: "user", content: "When is the rent due?", timestamp: 2 },
    ];
    const ask = async () => {
      // The two functions expect differently typed models and options. The casts let one call
      // serve both.
      const events = (stream as typeof streamChat)(
        modelAt(origin, api, compat) as never,
        { messages } as never,
        { apiKey },
      );
      const deltas: string[] = [];
      // The deltas are collected apart from the final message, to tell an answer that came in
      // pieces from one that came at once.
      for await (const event of events) if (event.type === "text_delta") deltas.push(event.delta);
      return { deltas, message: await events.result() };
    };

    const { message: first } = await ask();
    expect(first).toMatchObject({
      stopReason: "toolUse",
      content: [{ type: "toolCall", name: "search_documents", arguments: { query: "rent due" } }],
    });
    // The call's id is needed below, since a tool result refers to its call by that id.
    const [call] = first.content as { id: string }[];
    // The model's own message goes back before the result, so the conversation holds the call that
    // the result answers.
    messages.push(first, {
      ...{ role: "toolResult", toolCallId: call!.id, toolName: TOOL.name, isError: false },
      ...{ content: [{ type: "text", text: FOUND }], timestamp: 3 },
    });

    const { message, deltas } = await ask();
    expect(message.stopReason).toBe("stop");
    // One or two large deltas would also join to the right text, so their number is checked too.
    expect(deltas.length).toBeGreaterThan(5);
    expect(deltas.join("")).toContain(
      "“The rent is due on the first day of each month.” [1](contracts/lease.pdf#page=3&block=1a2b3c4d)",
    );
    // The second request repeats the first and adds the call and its result, so it must count more
    // input tokens.
    expect(message.usage.input).toBeGreaterThan(first.usage.input);
  },
);

/** Starts the services, and returns a function that asks their model and reads the whole reply. */
async function startPoster() {
  const { origin } = await startTestServices();
  const { access_token } = await tokensOf(origin);
  return async (path: string, body: object) => {
    const headers = { authorization: `Bearer ${access_token}` };
    // `body` is spread behind the default model, so a caller can name another one, as the test
    // with the model "other" does.
    const init = {
      method: "POST",
      headers,
      body: JSON.stringify({ model: "veltrane-m", ...body }),
    };
    // The status isn't checked here, so refusals come back as JSON just like answers.
    return (await fetch(origin + path, init)).json();
  };
}

test("a request's tool choice, token limit and earlier response are honoured or refused", async () => {
  const post = await startPoster();
  const content = "When is the rent due?";
  const responses = (more: object) =>
    post("/ai/v1/responses", { input: content, tools: [{ type: "function", ...TOOL }], ...more });
  const chat = (more: object) =>
    post("/ai/v1/chat/completions", {
      ...{ messages: [{ role: "user", content }], tools: [{ function: TOOL }] },
      ...more,
    });
  // Matches a refusal whose message names the field, whatever else it says.
  const refusal = (field: string) => ({ error: { message: expect.stringContaining(field) } });

  expect(await responses({ tool_choice: "auto" })).toMatchObject({
    output: [{ type: "function_call" }],
  });
  expect(await responses({ tool_choice: "none", max_output_tokens: 2 })).toMatchObject({
    status: "incomplete",
    incomplete_details: { reason: "max_output_tokens" },
    output: [{ content: [{ text: "I answer" }] }],
    usage: { output_tokens: 2 },
  });
  // Both names of the limit must work. The model would call the tool here, and 2 tokens are too
  // few for a call, so neither text nor call is left. `toEqual` would also fail on an additional
  // list of calls.
  for (const limit of ["max_tokens", "max_completion_tokens"]) {
    const { choices } = await chat({ [limit]: 2 });
    expect(choices).toEqual([
      { index: 0, message: { role: "assistant", content: null }, finish_reason: "length" },
    ]);
  }
  expect(await chat({ tool_choice: "required" })).toMatchObject(refusal("tool_choice"));
  expect(await responses({ tool_choice: { type: "function", name: TOOL.name } })).toMatchObject(
    refusal("tool_choice"),
  );
  // The schema takes null or no value for this field, so an id is refused rather than ignored.
  expect(await responses({ previous_response_id: "resp_1" })).toMatchObject(
    refusal("previous_response_id"),
  );
});

test("an answer comes whole when it is not to be streamed", async () => {
  const post = await startPoster();
  const text = expect.stringContaining("Hello!");
  expect(await post("/ai/v1/responses", { input: "Hi" })).toMatchObject({
    status: "completed",
    output: [{ type: "message", content: [{ type: "output_text", text }] }],
  });
  // The chat request gives its content as a list of parts, the other one above as a plain string.
  const messages = [{ role: "user", content: [{ type: "text", text: "Hi" }] }];
  expect(await post("/ai/v1/chat/completions", { messages })).toMatchObject({
    choices: [{ message: { role: "assistant", content: text }, finish_reason: "stop" }],
  });
  expect(await post("/ai/v1/responses", { model: "other", input: "Hi" })).toMatchObject({
    error: { message: 'There is no model "other".', code: "model_not_found" },
  });
});

test("refusals come in the form that model clients read, a spent allowance with its reason", async () => {
  const dataFolder = temporaryFolder();
  // The first run creates the account and its token. It is closed before the state is read, so
  // that the edit below isn't made beside running services.
  const first = await startTestServices({ dataFolder });
  const { access_token } = await tokensOf(first.origin);
  await first.close();
  const path = join(dataFolder, "state.json");
  const state = JSON.parse(readFileSync(path, "utf8"));
  // The first seven characters of an ISO date are its year and month in UTC, such as "2026-03".
  const month = new Date().toISOString().slice(0, 7);
  Object.assign(state.accounts[0].usage, { month, fromAllowance: 5_000_000 });
  writeFileSync(path, JSON.stringify(state));

  // Starts from the edited folder. The token of the first run must still be accepted, or the reply
  // would be 401 instead of 402.
  const { origin } = await startTestServices({ dataFolder });
  const ask = async (token: string) => {
    const headers = { authorization: `Bearer ${token}` };
    const body = JSON.stringify({ model: "veltrane-m", input: "Hi" });
    const reply = await fetch(`${origin}/ai/v1/responses`, { method: "POST", headers, body });
    return [reply.status, await reply.json()];
  };
  // The code for a spent allowance stands beside `error`, whereas that for a bad token below
  // stands inside it.
  expect(await ask(access_token)).toMatchObject([
    402,
    { code: "allowance_used", error: { message: expect.stringContaining("allowance") } },
  ]);
  expect(await ask("x")).toMatchObject([401, { error: { code: "invalid_token" } }]);
});

/*
 * Sends tool-call and chat requests through `modelProviders` to a scripted HTTP server, and checks
 * both what goes over the wire and what comes back as a reply. `connectAll` writes an auth file
 * with the connection files beside it, `resolveModel` turns an id into a model description, and
 * `ask` runs that description and waits for the finished reply. The gateway's sign-in is the
 * exception to this file-based setup: it is state of the process, which a test sets for itself and
 * which is cleared after each one.
 */
import { join } from "node:path";
import type { Api, Model, ToolCall } from "@earendil-works/pi-ai";
import { writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, expect, test } from "vitest";
import { type AiGatewayChatModel, setAiGatewaySession } from "./ai-gateway.ts";
import { fileCredentialStore } from "./credential-store.ts";
import { modelProviders } from "./model-providers.ts";
import { resolveModel } from "./models.ts";
import { startServer } from "./testing/http-server.ts";

// The session would otherwise outlive its test, and the last test needs to start without one.
afterEach(() => setAiGatewaySession(undefined));

/**
 * All three event lists are built from this call and the reply is compared with it, so a change
 * here keeps both sides in step.
 */
const CALL = { id: "call_1", name: "search", arguments: { query: "rent" } };
/**
 * The APIs stream arguments as JSON text, here `{"query":"rent"}`, while the reply holds them
 * parsed.
 */
const CALL_ARGUMENTS = JSON.stringify(CALL.arguments);

/** The same tool call as each of the model APIs streams it. */
const COMPLETION_EVENTS = [
  {
    choices: [
      {
        index: 0,
        delta: {
          role: "assistant",
          tool_calls: [{ index: 0, id: CALL.id, function: { name: CALL.name, arguments: "" } }],
        },
      },
    ],
  },
  {
    choices: [
      { index: 0, delta: { tool_calls: [{ index: 0, function: { arguments: CALL_ARGUMENTS } }] } },
    ],
  },
  { choices: [{ index: 0, delta: {}, finish_reason: "tool_calls" }] },
].map((chunk) => ({ id: "c", object: "chat.completion.chunk", model: "m", ...chunk }));

/**
 * `id` names the output item, which the delta event refers to as `item_id`; `call_id` names the
 * tool call itself.
 */
const callItem = { type: "function_call", id: "fc_1", call_id: CALL.id, name: CALL.name };
/**
 * The arguments start empty, arrive in the delta and are repeated whole in the finished item. The
 * final status is just "completed", so the expected "toolUse" has to follow from the call in the
 * output.
 */
const RESPONSE_EVENTS = [
  { type: "response.created", response: { id: "r" } },
  { type: "response.output_item.added", output_index: 0, item: { ...callItem, arguments: "" } },
  {
    type: "response.function_call_arguments.delta",
    item_id: "fc_1",
    output_index: 0,
    delta: CALL_ARGUMENTS,
  },
  {
    type: "response.output_item.done",
    output_index: 0,
    item: { ...callItem, arguments: CALL_ARGUMENTS },
  },
  {
    type: "response.completed",
    response: {
      id: "r",
      status: "completed",
      usage: { input_tokens: 1, output_tokens: 1, total_tokens: 2 },
    },
  },
];

/**
 * The block opens with an empty `input`; the arguments come afterwards as partial JSON and are
 * complete once the block stops.
 */
const MESSAGE_EVENTS = [
  { type: "message_start", message: { id: "m", usage: { input_tokens: 1, output_tokens: 0 } } },
  {
    type: "content_block_start",
    index: 0,
    content_block: { type: "tool_use", id: CALL.id, name: CALL.name, input: {} },
  },
  {
    type: "content_block_delta",
    index: 0,
    delta: { type: "input_json_delta", partial_json: CALL_ARGUMENTS },
  },
  { type: "content_block_stop", index: 0 },
  { type: "message_delta", delta: { stop_reason: "tool_use" }, usage: { output_tokens: 1 } },
  { type: "message_stop" },
];

const gatewayModel = (id: string, api: AiGatewayChatModel["api"]): AiGatewayChatModel => ({
  id,
  api,
  reasoningEfforts: null,
  inputModalities: null,
  maxOutputTokens: 1000,
  contextWindow: 8000,
  usdPerMillionTokens: { input: 1, cachedInput: 1, output: 1, cacheWrite: 1 },
});

/** An auth file with every provider connected to the one server. */
async function connectAll(url: string): Promise<string> {
  const folder = temporaryFolder();
  const authFile = join(folder, "auth.json");
  const claims = { "https://api.openai.com/auth": { chatgpt_account_id: "account" } };
  // The token has the three parts of a JWT, but only the middle one carries data: the claim with
  // the account id.
  const access = `h.${btoa(JSON.stringify(claims))}.s`;
  // Expires an hour from now (3,600,000 ms), so that no renewal is due during a test.
  const oauth = { type: "oauth", access, refresh: "r", expires: Date.now() + 3_600_000 } as const;
  const store = fileCredentialStore(authFile);
  await store.modify("anthropic", async () => ({ type: "api_key", key: "anthropic-key" }));
  await store.modify("openai", async () => ({ type: "api_key", key: "openai-key" }));
  await store.modify("openai-codex", async () => oauth);
  // Has to lie in the same folder as the auth file, because the connections are looked up from
  // that file's path.
  writeSecretJson(join(folder, "ollama.json"), {
    endpoint: url,
    models: [{ id: "local", contextWindow: 8000, vision: false }],
  });
  writeSecretJson(join(folder, "ai-gateway.json"), {
    enabled: true,
    endpoint: url,
    chatModels: [gatewayModel("m1", "responses"), gatewayModel("m2", "chat_completions")],
    systemOneModels: [],
  });
  return authFile;
}

/**
 * Failures don't reject here: they arrive as a reply with the stop reason "error", which the
 * failure tests rely on. Without retries, the first failed answer is the one reported.
 */
async function ask(authFile: string, model: Model<Api>) {
  const stream = modelProviders(authFile).streamSimple(
    model,
    {
      messages: [{ role: "user", content: "What is the rent?", timestamp: 0 }],
      tools: [
        {
          name: "search",
          description: "Searches.",
          parameters: { type: "object", properties: { query: { type: "string" } } },
        },
      ],
    },
    { transport: "sse", maxRetries: 0 },
  );
  return stream.result();
}

// The columns are model, provider, expected request line and expected credential. The provider is
// named in the request because `gpt-6-sol` belongs to two of them.
test.each([
  ["claude-sonnet-5", "anthropic", "POST /v1/messages", "anthropic-key"],
  ["gpt-6-sol", "openai", "POST /responses", "Bearer openai-key"],
  ["gpt-6-sol", "openai-codex", "POST /codex/responses", /^Bearer h\..*\.s$/],
  ["m1", "veltrane-gateway", "POST /ai/v1/responses", "Bearer sign-in 1"],
  ["m2", "veltrane-gateway", "POST /ai/v1/chat/completions", "Bearer sign-in 1"],
] as const)("%s of %s streams a tool call", async (modelId, provider, line, credential) => {
  const { url, requests } = await startServer(({ line }) => {
    // The path decides which API's events are played: `/responses` covers OpenAI, Codex and `m1`,
    // and what remains is the chat completion of `m2`.
    if (line.includes("/messages")) return { events: MESSAGE_EVENTS };
    return { events: line.includes("/responses") ? RESPONSE_EVENTS : COMPLETION_EVENTS };
  });
  // Each token gets a new number, so "sign-in 1" also shows that no token was fetched before the
  // one for this request.
  let tokens = 0;
  setAiGatewaySession({ endpoint: url, token: () => `sign-in ${++tokens}` });
  const authFile = await connectAll(url);
  const { model } = resolveModel({
    requestedModel: modelId,
    provider,
    authFile,
    environment: {},
    caller: "test",
  });
  // Library models carry the address of the real service, which is replaced with the test
  // server's. The gateway's models get theirs from the endpoint in `ai-gateway.json`.
  const isListed = ["anthropic", "openai", "openai-codex"].includes(provider);
  const reply = await ask(authFile, isListed ? { ...model, baseUrl: url } : model);

  expect(reply.errorMessage).toBeUndefined();
  expect(reply.stopReason).toBe("toolUse");
  expect(reply.content).toMatchObject([
    { type: "toolCall", name: CALL.name, arguments: CALL.arguments },
  ]);
  const [request] = requests;
  expect(request?.line.replace(/\?.*/, "")).toBe(line);
  // Anthropic's key travels in `x-api-key`, the other credentials in the authorization header.
  expect(request?.authorization ?? request?.headers["x-api-key"]).toMatch(credential);
});

test("a local model gets its context, and two calls of one reply stay apart", async () => {
  // The server gives both calls the same index, and neither an id.
  const calls = ["a.txt", "b.txt"].map((path) => ({
    function: { index: 0, name: "read", arguments: { path } },
  }));
  // The last piece says "stop" even though tools were called; the reply must still end with
  // "toolUse".
  const pieces = [
    { message: { role: "assistant", content: "", thinking: "Hm." }, done: false },
    ...calls.map((call) => ({ message: { content: "", tool_calls: [call] }, done: false })),
    { message: { content: "" }, done: true, done_reason: "stop", prompt_eval_count: 7 },
  ];
  // Ollama streams one JSON object per line.
  const text = pieces.map((piece) => `${JSON.stringify(piece)}\n`).join("");
  const { url, requests } = await startServer(() => ({ text }));
  const authFile = await connectAll(url);
  // No provider is named, so the id alone has to lead to Ollama.
  const wanted = { requestedModel: "local", authFile, environment: {}, caller: "test" };
  const reply = await ask(authFile, resolveModel(wanted).model);
  // `num_ctx` is the context window saved in `ollama.json`.
  expect(requests).toMatchObject([
    { line: "POST /api/chat", body: { model: "local", options: { num_ctx: 8000 } } },
  ]);
  expect(reply).toMatchObject({ stopReason: "toolUse", usage: { input: 7 } });
  const [thoughts, first, second] = reply.content;
  expect([thoughts, first, second]).toMatchObject([
    { thinking: "Hm." },
    { name: "read", arguments: { path: "a.txt" } },
    { name: "read", arguments: { path: "b.txt" } },
  ]);
  // Tool results are matched to calls by id, so equal ids would mix up the two files.
  expect((first as ToolCall).id).not.toBe((second as ToolCall).id);
});

// The failures are an HTTP error, a stream that stops before a piece with `done: true`, and two
// errors reported inside the stream, of which the one about length is reworded.
test.each([
  [{ status: 404, json: { error: "model 'local' not found" } }, "Ollama has no model “local”."],
  [{ text: '{"message":{"content":"Half"},"done":false}\n' }, "ended without its last part"],
  [{ text: '{"error":"error parsing tool call"}\n' }, '500: {"error":"error parsing tool call"}'],
  [{ text: '{"error":"the input length exceeds the context length"}\n' }, "prompt is too long"],
])("a local model that fails says why: %j", async (answer, message) => {
  const { url } = await startServer(() => answer);
  const authFile = await connectAll(url);
  const wanted = { requestedModel: "local", authFile, environment: {}, caller: "test" };
  const reply = await ask(authFile, resolveModel(wanted).model);
  expect(reply).toMatchObject({
    stopReason: "error",
    errorMessage: expect.stringContaining(message),
  });
});

// Both statuses require the method and body to be kept. The server answers only `POST /moved`, so
// a follow-up sent as GET would just be redirected again.
test.each([307, 308])(
  "a local model is asked where its server has moved to (%i)",
  async (status) => {
    const done = { message: { content: "Here." }, done: true };
    const { url } = await startServer(({ line }) =>
      line === "POST /moved"
        ? { text: `${JSON.stringify(done)}\n` }
        : { status, headers: { location: "/moved" }, text: "" },
    );
    const authFile = await connectAll(url);
    const wanted = { requestedModel: "local", authFile, environment: {}, caller: "test" };
    const reply = await ask(authFile, resolveModel(wanted).model);
    expect(reply.content).toMatchObject([{ text: "Here." }]);
  },
);

test("a gateway without a sign-in says so in the reply", async () => {
  const { url, requests } = await startServer(() => ({ events: [] }));
  const authFile = await connectAll(url);
  // Resolving succeeds without a sign-in, since the gateway counts as configured by its file. The
  // token is first needed in `ask`, where its failure becomes the reply's error before anything is
  // sent.
  const { model } = resolveModel({
    requestedModel: "m1",
    authFile,
    environment: {},
    caller: "test",
  });
  const reply = await ask(authFile, model);
  expect(reply.stopReason).toBe("error");
  expect(reply.errorMessage).toContain("Sign in to Veltrane Tavri first.");
  expect(requests).toEqual([]);
});

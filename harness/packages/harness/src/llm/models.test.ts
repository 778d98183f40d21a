/*
 * Checks which provider and model a request resolves to, which message a failed one gives, and
 * what the costs and the list of options say. Each case describes a harness home in a few words;
 * `homeWith` writes it as real files in a temporary folder, and the code under test finds
 * everything from the path of the auth file. No model is run. Ids shared between providers recur
 * throughout, because the order of preference shows only there.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, test } from "vitest";
import type { AiGatewayChatModel } from "./ai-gateway.ts";
import { lookupModelCost } from "./model-costs.ts";
import { catalogueFor, isDatedAliasOf, listModelOptions } from "./model-options.ts";
import { harnessModel, type ModelRequest, resolveModel } from "./models.ts";
import type { OllamaModel } from "./ollama.ts";
import { credentialStatus, modelAuthFile } from "./provider-status.ts";

const anthropic = { anthropic: { type: "api_key", key: "sk" } };
/**
 * Already expired, and still counted as configured: the status test expects that of a stored
 * sign-in.
 */
const codex = { "openai-codex": { type: "oauth", access: "a", refresh: "r", expires: 0 } };
const openai = { openai: { type: "api_key", key: "sk" } };

/**
 * A connection that is left out gets no file. An Ollama model given as a string gets a context
 * window of 8192 and no vision.
 */
interface Home {
  auth?: object;
  /**
   * `unsynced` lists models that the gateway knows without a context window; they can't be run and
   * have an error message of their own.
   */
  gateway?: { models?: string[]; unsynced?: string[]; enabled?: boolean };
  ollama?: (string | OllamaModel)[];
}

/** A harness home with these credentials and connections; gives its auth file. */
function homeWith({ auth = {}, gateway, ollama }: Home): string {
  const authFile = modelAuthFile({ VELTRANE_HARNESS_HOME: temporaryFolder() });
  // The auth file's folder may not exist yet in a new home.
  mkdirSync(dirname(authFile), { recursive: true });
  const write = (name: string, value: object) =>
    writeFileSync(join(dirname(authFile), name), JSON.stringify(value));
  write("auth.json", auth);
  if (gateway) {
    // Without `unsynced`, the key is undefined and `JSON.stringify` drops it from the file.
    write("ai-gateway.json", {
      enabled: gateway.enabled ?? true,
      endpoint: "https://gateway.example",
      chatModels: (gateway.models ?? []).map(gatewayModel),
      unsyncedChatModels: gateway.unsynced,
      systemOneModels: ["veltrane-systemone"],
    });
  }
  if (ollama) {
    const models = ollama.map((m) =>
      typeof m === "string" ? { id: m, contextWindow: 8192, vision: false } : m,
    );
    write("ollama.json", { endpoint: "http://localhost:11434", models });
  }
  return authFile;
}

/**
 * These prices differ from those of `claude-sonnet-5` at Anthropic (2 and 8 against 3 and 15), so
 * a cost shows which provider it came from.
 */
const gatewayModel = (id: string): AiGatewayChatModel => ({
  id,
  api: "responses",
  reasoningEfforts: ["none", "low", "high"],
  inputModalities: ["text", "image"],
  maxOutputTokens: 64_000,
  contextWindow: 200_000,
  usdPerMillionTokens: { input: 2, cachedInput: 0.5, output: 8, cacheWrite: 2 },
});

/**
 * The request is spread last, so a case can replace the empty environment.
 */
const resolve = (home: Home, request: Partial<ModelRequest> = {}) => {
  const all = { authFile: homeWith(home), environment: {}, caller: "run", ...request };
  const { provider, modelId, model } = resolveModel(all);
  // The description that is run must agree with the provider and id reported next to it.
  expect(model).toMatchObject({ provider, id: modelId });
  return `${provider} ${modelId}`;
};

describe("the model of a task", () => {
  const named = (model: string) => ({ environment: { VELTRANE_HARNESS_MODEL: model } });
  const both = { auth: { ...anthropic, ...openai } };
  // Both providers have `claude-sonnet-5`, so the outcome depends on whether the request names
  // one.
  const shared = { auth: anthropic, gateway: { models: ["claude-sonnet-5", "veltrane-m"] } };

  // Each row has a title, a home, a request and the expected provider and model. Names are
  // trimmed, so " b " finds "b". A blank request is not nullish, so `??` keeps it and never
  // reaches the environment's "b"; trimmed to nothing, it then falls through to the default.
  test.each<[string, Home, Partial<ModelRequest>, string]>([
    [
      "the gateway's own",
      { ...both, gateway: { models: ["x", "veltrane-m"] } },
      {},
      "veltrane-gateway veltrane-m",
    ],
    [
      "the next provider's when the gateway lacks its own",
      { ...both, gateway: { models: ["x"] } },
      {},
      "anthropic claude-sonnet-5",
    ],
    ["Codex before an OpenAI key", { auth: { ...openai, ...codex } }, {}, "openai-codex gpt-6-sol"],
    ["the first of Ollama", { ollama: ["b", "a"] }, {}, "ollama b"],
    ["the one in the environment", { ...both, ollama: ["b"] }, named(" b "), "ollama b"],
    [
      "the one asked for, before the environment's",
      both,
      { ...named("b"), requestedModel: "claude-haiku-4-5" },
      "anthropic claude-haiku-4-5",
    ],
    [
      "the default for a blank request, whatever the environment says",
      both,
      { ...named("b"), requestedModel: " " },
      "anthropic claude-sonnet-5",
    ],
    [
      "the OpenAI key's of a name that ChatGPT has too, which is not signed in",
      { auth: openai },
      { requestedModel: "gpt-6-sol" },
      "openai gpt-6-sol",
    ],
    ["the named provider's default", both, { provider: "openai" }, "openai gpt-6-sol"],
    [
      "the named provider's, also when the gateway has one of that name",
      shared,
      { provider: "anthropic", requestedModel: "claude-sonnet-5" },
      "anthropic claude-sonnet-5",
    ],
    [
      "the gateway's of a shared name when no provider is named",
      shared,
      { requestedModel: "claude-sonnet-5" },
      "veltrane-gateway claude-sonnet-5",
    ],
  ])("is %s", (_, home, request, expected) => {
    expect(resolve(home, request)).toBe(expected);
  });

  // Messages start with "run", the caller that `resolve` passes, or with "llm/models" when a
  // lookup by id fails. For `openai`, the catalog is checked before the credential. For `ollama`,
  // the credential comes first, so that row connects Ollama to get as far as the missing model.
  // `toThrow` looks for a part of the message, so the advice at its end may be left out.
  test.each<[Home, Partial<ModelRequest>, string]>([
    [{}, {}, "run: no model credential is configured — run `veltrane-harness login anthropic`"],
    [
      { gateway: { models: ["x"] } },
      {},
      'run: the AI Gateway does not list its default model "veltrane-m"',
    ],
    [
      { gateway: { models: ["x"], unsynced: ["veltrane-m"] } },
      {},
      'run: the AI Gateway reports no context window for "veltrane-m"',
    ],
    [
      { gateway: { models: ["x"], unsynced: ["b"] } },
      { requestedModel: "b" },
      'llm/models: the AI Gateway reports no context window for "b"',
    ],
    [{}, { requestedModel: "unknown" }, 'llm/models: no registered cost for model "unknown"'],
    [
      {},
      { requestedModel: "claude-sonnet-5" },
      'run: model "claude-sonnet-5" needs an Anthropic credential',
    ],
    [{}, { requestedModel: "gpt-6-sol" }, 'run: model "gpt-6-sol" needs an OpenAI Codex sign-in'],
    [
      { auth: openai },
      { requestedModel: "claude-sonnet-5", provider: "openai" },
      'llm/models: "claude-sonnet-5" is not in the openai catalog',
    ],
    [
      { auth: anthropic, ollama: ["b"] },
      { requestedModel: "claude-sonnet-5", provider: "ollama" },
      'llm/models: "claude-sonnet-5" is not in the ollama catalog',
    ],
    [
      { gateway: { models: ["veltrane-m"], enabled: false } },
      { provider: "veltrane-gateway" },
      "run: turn on AI Gateway routing in Settings › Advanced",
    ],
    [
      {},
      { provider: "ollama" },
      "run: connect Ollama in Model providers, under Settings › Advanced",
    ],
  ])("%j with %j fails: %s", (home, request, message) => {
    expect(() => resolve(home, request)).toThrow(message);
  });
});

// A blank key, a key entry without a key and an Ollama without models all count as not configured.
// A gateway that is turned off is left out of the list altogether, where the others are listed as
// not configured.
test("says which providers are configured, and with what", () => {
  const auth = {
    anthropic: { type: "api_key", key: " " },
    ...codex,
    openai: { type: "api_key", env: {} },
  };
  const gateway = { models: ["x"], enabled: false };
  expect(credentialStatus(homeWith({ auth, gateway, ollama: [] }))).toEqual([
    { provider: "anthropic", configured: false },
    { provider: "openai-codex", configured: true, source: "ChatGPT sign-in" },
    { provider: "openai", configured: false },
    { provider: "ollama", configured: false },
  ]);
});

test("a measured cost holds over the library's, and a connected model over both", () => {
  // Costs need no credential: this home is empty.
  expect(lookupModelCost("claude-sonnet-5", homeWith({}))).toEqual({
    provider: "anthropic",
    cost: { input: 3, output: 15, cacheRead: 0.3, cacheWrite: 3.75 },
    rateSource: "poc-passthrough",
  });
  expect(harnessModel("claude-sonnet-5", homeWith({})).cost.input).toBe(3);
  // `m` is on both servers, and Ollama comes before the gateway for it.
  const everywhere = homeWith({ gateway: { models: ["claude-sonnet-5", "m"] }, ollama: ["m"] });
  expect(lookupModelCost("claude-sonnet-5", everywhere)).toMatchObject({
    provider: "veltrane-gateway",
    cost: { input: 2, output: 8, cacheRead: 0.5, cacheWrite: 2 },
    rateSource: "ai-gateway-usd",
  });
  expect(lookupModelCost("m", everywhere).rateSource).toBe("ollama-local-unmetered");
  // The model that is run comes from the same provider as the cost above.
  expect(harnessModel("m", everywhere).baseUrl).toBe("http://localhost:11434/v1");
});

test("offers the models of every configured provider with their own prices and levels", () => {
  const thinking = (id: string, style: OllamaModel["thinking"]) =>
    ({ id, contextWindow: 8192, vision: false, thinking: style }) as const;
  // `m`, `claude-sonnet-5` and `gpt-6-sol` each belong to two of these providers.
  const authFile = homeWith({
    auth: { ...anthropic, ...codex, ...openai },
    gateway: { models: ["g", "m", "claude-sonnet-5"] },
    ollama: [thinking("switched", "toggle"), thinking("m", "effort"), thinking("own", "default")],
  });
  const options = listModelOptions(authFile);
  // A set keeps the order of insertion, so this also checks the order of preference.
  expect([...new Set(options.map((option) => option.provider))]).toEqual([
    "veltrane-gateway",
    "anthropic",
    "openai-codex",
    "openai",
    "ollama",
  ]);
  // The effort "none" gives no level to pick. `g` isn't the default, as the gateway's default is
  // `veltrane-m`, which this home doesn't list.
  expect(options[0]).toEqual({
    id: "g",
    provider: "veltrane-gateway",
    name: "g",
    shortName: "g",
    contextWindow: 200_000,
    cost: { input: 2, output: 8, cacheRead: 0.5, cacheWrite: 2 },
    rateSource: "ai-gateway-usd",
    thinkingLevels: ["low", "high"],
    isProviderDefault: false,
  });
  const haiku = options.filter((option) => option.id.startsWith("claude-haiku-4-5"));
  // An array must match in length too, so a dated name of the same model would fail here.
  expect(haiku).toMatchObject([{ name: "Claude Haiku 4.5", shortName: "Haiku 4.5" }]);
  const providersOf = (id: string) => options.filter((o) => o.id === id).map((o) => o.provider);
  expect(["gpt-6-sol", "claude-sonnet-5", "m"].map(providersOf)).toEqual([
    ["openai-codex"],
    ["veltrane-gateway"],
    ["ollama"],
  ]);
  // Asked for one provider, the catalogue doesn't drop ids that others share. The styles "toggle"
  // and "default" are passed on as `thinkingControl`, while "effort" leaves it undefined. The
  // first model is the default.
  expect(
    catalogueFor("ollama", authFile).map((o) => [
      o.id,
      o.thinkingControl,
      o.thinkingLevels,
      o.isProviderDefault,
    ]),
  ).toEqual([
    ["switched", "toggle", ["minimal", "medium"], true],
    ["m", undefined, ["low", "medium", "high"], false],
    ["own", "default", [], false],
  ]);
});

// A choice carries only an id, so resolving that id without a provider has to lead back to the one
// that offered it.
test.each([{ auth: openai }, { auth: anthropic }, { auth: { ...openai, ...codex } }])(
  "with %j, each model that is offered runs on the provider that offers it",
  (home) => {
    const authFile = homeWith(home);
    const options = listModelOptions(authFile);
    // Also makes sure that the list isn't empty, in which case the loop below would check nothing.
    expect(options.some(({ isProviderDefault }) => isProviderDefault)).toBe(true);
    const request = { environment: {}, authFile, caller: "run" };
    for (const { id, provider } of options) {
      expect(resolveModel({ ...request, requestedModel: id }).provider).toBe(provider);
    }
  },
);

test("only a date of eight digits makes an alias", () => {
  // The others fail by having seven digits, nine digits, no hyphen, or nothing after the name.
  const ids = ["m-20250101", "m-2025010", "m-202501011", "m20250101", "m"];
  expect(ids.filter((id) => isDatedAliasOf(id, "m"))).toEqual(["m-20250101"]);
});

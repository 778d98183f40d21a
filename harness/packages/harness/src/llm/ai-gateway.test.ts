/*
 * Exercises the gateway's whole life against a local HTTP server and a temporary auth file:
 * connecting fetches the model list and saves it beside the auth file, and later readers work from
 * that saved file. Requests carry either a saved key or a token from the session, which is set for
 * the whole process. The judge's client is built on top: it goes through the gateway when one is
 * connected, otherwise straight to the server named in the environment.
 */
import { existsSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, describe, expect, test } from "vitest";
import {
  activeAiGateway,
  aiGatewayModels,
  bearerOf,
  connectAiGateway,
  normalizeAiGatewayEndpoint,
  readAiGatewayConfig,
  readSavedAiGateway,
  setAiGatewaySession,
} from "./ai-gateway.ts";
import { startServer } from "./testing/http-server.ts";
import { vudFor } from "./vud-client.ts";

// The session outlives a test because it belongs to the module; left in place, it would supply a
// token where the next test expects none.
afterEach(() => setAiGatewaySession(undefined));

/**
 * `changes` replaces members of `veltrane`, not of the entry itself. A member set to `undefined`
 * disappears in JSON, while `null` is sent, and the tests below rely on that difference.
 */
const listed = (id: string, changes: object = {}) => ({
  id,
  veltrane: {
    api: "responses",
    reasoning_efforts: ["none", "low", "xhigh"],
    input_modalities: ["text", "image"],
    max_output_tokens: 64_000,
    context_window: 200_000,
    usd_per_million_tokens: { input: "3", cached_input: "0.3", output: "15.5" },
    ...changes,
  },
});
const embeddings = { id: "e", veltrane: { api: "embeddings" } };
const systemOne = [{ name: "veltrane-systemone" }];

/** A gateway that answers with this model list, and an auth file that knows nothing of it yet. */
async function gatewayWith(reply: unknown, status = 200) {
  // The judge's path gets an empty answer, whatever the model list is. A string reply is also
  // handed over as `text`, to stand for a body that isn't JSON; for other replies the spread of
  // `false` adds nothing.
  const { url, requests } = await startServer(({ line }) =>
    line.endsWith("/systemone")
      ? { json: { answers: {} } }
      : { status, json: reply, ...(typeof reply === "string" && { text: reply }) },
  );
  // The `secrets` folder is only named here, not made, so connecting has to create it before it
  // can save.
  const authFile = join(temporaryFolder(), "secrets", "auth.json");
  return { url, requests, authFile, file: join(authFile, "..", "ai-gateway.json") };
}

describe("connecting", () => {
  test("saves the usable models and remembers the others", async () => {
    // One entry for each outcome: `embeddings` is no chat model and is left out altogether, `a` is
    // complete, `b` has no context window and is only remembered by id, and `c` has the fewest
    // details that still make a usable model.
    const data = [
      embeddings,
      listed("a"),
      listed("b", { context_window: null }),
      listed("c", {
        api: undefined,
        reasoning_efforts: null,
        input_modalities: null,
        max_output_tokens: 1000,
        usd_per_million_tokens: { input: "1", cached_input: "0", output: "2", cache_write: "4" },
      }),
    ];
    const { url, requests, authFile, file } = await gatewayWith({ data, models: systemOne });
    // The blanks, the final slash and the `/ai/v1` are all taken off before saving, so the file
    // holds the bare server address and the path is added again for each use.
    const config = await connectAiGateway(authFile, ` ${url}/ai/v1/ `, " key ");

    expect(requests).toMatchObject([{ line: "GET /ai/v1/models", authorization: "Bearer key" }]);
    expect(config).toMatchObject({ endpoint: url, apiKey: "key", unsyncedChatModels: ["b"] });
    expect(readAiGatewayConfig(authFile)).toEqual(config);
    expect(readFileSync(file, "utf8")).toBe(`${JSON.stringify(config, null, 2)}\n`);
    // The mask leaves only the permission bits of the mode. The file contains the API key, so
    // nobody but its owner may read it.
    expect(statSync(file).mode & 0o777).toBe(0o600);
    // Prices arrive as strings and become numbers. Without a `cache_write` price, `a` takes its
    // input price, 3, while `c` keeps its own 4. The output limit of 64,000 becomes 32,000, but
    // 1000 stays. Efforts that the gateway doesn't list map to null, and its `none` is the level
    // `off`.
    expect(aiGatewayModels(authFile)).toEqual([
      {
        id: "a",
        name: "a",
        provider: "veltrane-gateway",
        api: "openai-responses",
        baseUrl: `${url}/ai/v1`,
        reasoning: true,
        thinkingLevelMap: {
          off: "none",
          minimal: null,
          low: "low",
          medium: null,
          high: null,
          xhigh: "xhigh",
          max: null,
        },
        input: ["text", "image"],
        cost: { input: 3, output: 15.5, cacheRead: 0.3, cacheWrite: 3 },
        contextWindow: 200_000,
        maxTokens: 32_000,
        compat: { supportsStrictMode: true },
      },
      expect.objectContaining({
        id: "c",
        api: "openai-completions",
        reasoning: false,
        input: ["text"],
        cost: { input: 1, output: 2, cacheRead: 0, cacheWrite: 4 },
        maxTokens: 1000,
        compat: {
          supportsDeveloperRole: false,
          supportsStore: false,
          supportsReasoningEffort: false,
          maxTokensField: "max_completion_tokens",
        },
      }),
    ]);
  });

  // `undefined` removes `reasoning_efforts` from the reply, which is refused, whereas the `null`
  // of model `c` above means a model without reasoning. The last case lists a usable chat model
  // and fails only because `models` is absent.
  test.each([
    ["a refusal", { data: [] }, 403, "AI Gateway models request failed (403)."],
    ["a page", "<html>", 200, "is not valid JSON"],
    ["no chat models", { data: [embeddings] }, 200, "The AI Gateway lists no chat models."],
    [
      "a model without its limits",
      { data: [listed("a", { reasoning_efforts: undefined })], models: systemOne },
      200,
      "this gateway needs updating",
    ],
    [
      "only models that are not synced",
      { data: ["a", "b"].map((id) => listed(id, { context_window: null })), models: systemOne },
      200,
      "no context window for any chat model (a, b)",
    ],
    [
      "no judge model",
      { data: [listed("a")] },
      200,
      'does not list the SystemOne model "veltrane-systemone"',
    ],
  ])("to a server that answers %s fails and saves nothing", async (_, reply, status, message) => {
    const { url, authFile, file } = await gatewayWith(reply, status);
    await expect(connectAiGateway(authFile, url, "key")).rejects.toThrow(message);
    expect(existsSync(file)).toBe(false);
  });

  test("refuses a blank key before it asks", async () => {
    const { url, requests, authFile } = await gatewayWith({});
    await expect(connectAiGateway(authFile, url, "  ")).rejects.toThrow("Enter the Tavri API key");
    // An empty list shows that the key was checked before any request went out.
    expect(requests).toEqual([]);
  });
});

// Port 80 is the default for HTTP, so URL parsing drops it. Only the `/ai` or `/ai/v1` at the end
// is cut; a prefix such as `/sub` belongs to the server's address and stays.
test.each([
  ["https://h.example/", "https://h.example"],
  [" https://h.example/ai ", "https://h.example"],
  ["http://h.example:80/ai/v1//", "http://h.example"],
  ["https://h.example/sub/ai/v1", "https://h.example/sub"],
])("the endpoint %j is kept as %s", (text, endpoint) => {
  expect(normalizeAiGatewayEndpoint(text)).toBe(endpoint);
});

// For a lone `?` the `search` of a parsed URL is empty, so a check of that property alone would
// let the third case through.
test.each([
  "ftp://h.example",
  "https://user@h.example",
  "https://h.example/?",
  "https://h.example#a",
])("the endpoint %s is refused", (text) => {
  expect(() => normalizeAiGatewayEndpoint(text)).toThrow(
    "Enter an HTTP or HTTPS AI Gateway endpoint without credentials, a query, or a fragment.",
  );
});

test("the sign-in's token only goes to its own server", async () => {
  const gateway = { endpoint: "https://a.example" };
  await expect(bearerOf(gateway)).rejects.toThrow("this process has none");
  // The session's address is normalized too: its `/ai` is gone in the message below, and the final
  // slash further down doesn't prevent a match.
  setAiGatewaySession({ endpoint: "https://b.example/ai", token: () => "t" });
  await expect(bearerOf(gateway)).rejects.toThrow(
    "is only sent to https://b.example, not to the AI Gateway at https://a.example",
  );
  // The session still belongs to the other server here; a key of the gateway's own is used without
  // looking at it.
  expect(await bearerOf({ ...gateway, apiKey: "key" })).toBe("key");
  setAiGatewaySession({ endpoint: "https://a.example/", token: () => "t" });
  expect(await bearerOf(gateway)).toBe("t");
});

test("a file of an earlier version still shows, but has to be refreshed to be used", () => {
  const folder = temporaryFolder();
  const authFile = join(folder, "auth.json");
  expect(readSavedAiGateway(authFile)).toBeUndefined();
  expect(readAiGatewayConfig(authFile)).toBeUndefined();

  const endpoint = "https://a.example";
  // This form has bare model ids and no `unsyncedChatModels`, which is read as an empty list.
  const save = (enabled: boolean) =>
    writeSecretJson(join(folder, "ai-gateway.json"), {
      enabled,
      endpoint,
      chatModels: ["a"],
      systemOneModels: [],
    });
  save(true);
  expect(readSavedAiGateway(authFile)).toMatchObject({ chatModels: ["a"], unsyncedChatModels: [] });
  // `vudFor` is called while the list is built, outside `expect`, so it must not throw itself; the
  // error may only come when the client is asked for.
  for (const use of [readAiGatewayConfig, activeAiGateway, vudFor({}, authFile)]) {
    expect(() => use(authFile)).toThrow("Saved AI Gateway models need refreshing.");
  }
  // A gateway that is switched off counts as none, so its outdated models are no reason to throw.
  save(false);
  expect(activeAiGateway(authFile)).toBeUndefined();
});

describe("the judge", () => {
  const request = { state: {}, questions: {} };

  test("is asked through a connected gateway, with a fresh token each time", async () => {
    const { url, requests, authFile } = await gatewayWith({
      data: [listed("a")],
      models: systemOne,
    });
    // Connecting uses up `t1` for the model list, which is why the two questions carry `t2` and
    // `t3`. The client stays the same object throughout, so the token has to be fetched per
    // request.
    let count = 0;
    setAiGatewaySession({ endpoint: url, token: () => `t${++count}` });
    await connectAiGateway(authFile, url);
    // The key in the environment must lose to the connected gateway.
    const client = vudFor({ ZADUVODO_API_KEY: "own key" }, authFile);
    await client()?.systemOne(request);
    await client()?.systemOne(request);
    expect(client()).toBe(client());
    expect(requests.slice(1)).toMatchObject(
      ["Bearer t2", "Bearer t3"].map((authorization) => ({
        line: "POST /ai/v1/systemone",
        authorization,
        body: { model: "veltrane-systemone" },
      })),
    );
  });

  test("is asked directly with the person's key, whatever it is at the time", async () => {
    const { url, requests, authFile } = await gatewayWith({});
    // This object is changed after the client function was made, so the key has to be read at each
    // call. A key of blanks counts as none.
    const environment = { ZADUVODO_API_KEY: "  ", ZADUVODO_BASE_URL: url };
    const client = vudFor(environment, authFile);
    expect(client()).toBeUndefined();
    environment.ZADUVODO_API_KEY = " k1 ";
    const first = client();
    expect(client()).toBe(first);
    await first?.systemOne(request);
    environment.ZADUVODO_API_KEY = "k2";
    // A client is reused only as long as the key is the same. The one for `k2` is never asked
    // anything, so a single request arrives, with `k1` trimmed.
    expect(client()).not.toBe(first);
    expect(requests).toMatchObject([{ line: "POST /v1/systemone", authorization: "Bearer k1" }]);
  });
});

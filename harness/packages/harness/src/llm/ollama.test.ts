/*
 * Runs the Ollama connection code against small local HTTP servers and real files in temporary
 * folders. Each server answers the tags request with model names and the show requests with
 * details, so connecting goes through fetching, parsing, filtering and saving. The tests then read
 * the saved file back, or check that a failed attempt left it as it was.
 */
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import {
  connectOllama,
  disconnectOllama,
  normalizeOllamaEndpoint,
  ollamaModels,
  readOllamaConfig,
} from "./ollama.ts";
import { startServer } from "./testing/http-server.ts";

/**
 * Only builds a path: the "secrets" folder is not created here, so its presence later shows that
 * something was written.
 */
const newAuthFile = () => join(temporaryFolder(), "secrets", "auth.json");

/** An Ollama server with these models: what each can do, and what else it says of itself. */
const startOllama = (
  models: Record<string, { capabilities?: string[]; [more: string]: unknown }>,
) =>
  startServer(({ line, body }) => {
    if (line === "GET /api/tags")
      return { json: { models: Object.keys(models).map((name) => ({ name })) } };
    // Every other request is taken as a "show" call, which names its model in the body.
    return { json: models[(body as { model: string }).model] };
  });

test("keeps the models that can call tools, with what they can do", async () => {
  // The text value "many" must be skipped, as only positive numbers count as context lengths. The
  // smallest of them and 32,768 wins: 8192 stays, while 131,072 is cut to 32,768.
  const info = (architecture: string, length: number) => ({
    "general.architecture": architecture,
    [`${architecture}.context_length`]: length,
    "other.context_length": "many",
  });
  const tools = ["tools", "thinking"];
  // "claude-sonnet-5" has a cloud model's name but no "tools", so it is dropped before the name
  // check could reject it. "old" reports nothing, which counts as no capabilities.
  const { url } = await startOllama({
    "toggle:8b": { capabilities: [...tools, "vision"], model_info: info("qwen3", 8192) },
    "claude-sonnet-5": { capabilities: ["completion"] },
    effort: { capabilities: tools, details: { family: "gptoss" } },
    plain: { capabilities: ["tools"], model_info: info("llama", 131_072) },
    old: {},
    own: { capabilities: tools },
  });
  const authFile = newAuthFile();
  const config = await connectOllama(authFile, `${url}/v1/`);
  expect(config).toEqual({
    endpoint: url,
    models: [
      { id: "toggle:8b", contextWindow: 8192, vision: true, thinking: "toggle" },
      { id: "effort", contextWindow: 32_768, vision: false, thinking: "effort" },
      { id: "plain", contextWindow: 32_768, vision: false, thinking: "none" },
      { id: "own", contextWindow: 32_768, vision: false, thinking: "default" },
    ],
  });
  expect(readOllamaConfig(authFile)).toEqual(config);
  const [toggled, ...others] = ollamaModels(authFile);
  expect(toggled).toMatchObject({
    baseUrl: `${url}/v1`,
    reasoning: true,
    thinkingLevelMap: { off: null, minimal: "none", medium: "medium", high: null },
    input: ["text", "image"],
    maxTokens: 4096,
    compat: { supportsReasoningEffort: true, maxTokensField: "max_tokens" },
  });
  // "own" can think, but its "default" mode can't be adjusted, so it counts as not reasoning.
  expect(others.map((model) => model.reasoning)).toEqual([true, false, false]);

  disconnectOllama(authFile);
  // A second disconnect finds no file and must not throw.
  disconnectOllama(authFile);
  expect(readOllamaConfig(authFile)).toBeUndefined();
});

test("a connection that fails leaves the saved one", async () => {
  const authFile = newAuthFile();
  const good = await startOllama({ m: { capabilities: ["tools"] } });
  const saved = await connectOllama(authFile, good.url);

  const clashing = await startOllama({ "claude-sonnet-5": { capabilities: ["tools"] } });
  const useless = await startOllama({ m: {} });
  const broken = await startServer(() => ({ status: 500 }));
  // This reply is valid JSON with status 200, so only the schema rejects it, with an error that
  // names the absent "models".
  const foreign = await startServer(() => ({ json: { data: [] } }));
  for (const [{ url }, message] of [
    [clashing, 'Ollama model "claude-sonnet-5" conflicts with a cloud model.'],
    [useless, "No tool-capable Ollama models found."],
    [broken, "Ollama tags failed (500)."],
    [foreign, "models"],
  ] as const) {
    await expect(connectOllama(authFile, url)).rejects.toThrow(message);
  }
  expect(readOllamaConfig(authFile)).toEqual(saved);
});

test("one time limit covers all requests of a connection", async () => {
  const clock = new AbortController();
  const limit = vi.spyOn(AbortSignal, "timeout").mockReturnValue(clock.signal);
  const { url, requests } = await startServer(({ line }) => {
    if (line === "GET /api/tags") return { json: { models: [{ name: "slow" }] } };
    // Returning nothing leaves the "show" request open, so only the aborted signal can end it.
    clock.abort(new Error("time is up"));
  });
  const authFile = newAuthFile();
  await expect(connectOllama(authFile, url)).rejects.toThrow("time is up");
  // A limit made per request would call this twice.
  expect(limit).toHaveBeenCalledExactlyOnceWith(15_000);
  expect(requests).toHaveLength(2);
  expect(existsSync(dirname(authFile))).toBe(false);
  limit.mockRestore();
});

test("refuses an endpoint with a query, in its own words", () => {
  expect(() => normalizeOllamaEndpoint("http://localhost:11434/?a")).toThrow(
    "Enter an HTTP or HTTPS Ollama endpoint without credentials, a query, or a fragment.",
  );
});

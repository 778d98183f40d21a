/*
 * Points the models of several providers at one server URL, so that tests run the providers' own
 * request code against it. The credentials and settings are written to a temporary folder first,
 * and the model lookup is then given the path of the auth file there. Gateway and local models
 * take the URL from the settings files beside that file; the others get it when they are resolved.
 * The gateway session is set through a module function rather than in the folder.
 */
import { dirname, join } from "node:path";
import { type AiGatewayChatModel, setAiGatewaySession } from "@kyr/harness/llm/ai-gateway.ts";
import { fileCredentialStore } from "@kyr/harness/llm/credential-store.ts";
import { modelProviders } from "@kyr/harness/llm/model-providers.ts";
import { resolveModel } from "@kyr/harness/llm/models.ts";
import { writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import type { ModelSource } from "../model/models.ts";

/** A model of each provider, and of each API that a provider has. */
export const PROVIDER_MODELS = [
  { provider: "anthropic", modelId: "claude-sonnet-5" },
  { provider: "openai", modelId: "gpt-6-sol" },
  { provider: "openai-codex", modelId: "gpt-6-sol" },
  { provider: "veltrane-gateway", modelId: "cloud-1" },
  { provider: "veltrane-gateway", modelId: "cloud-2" },
  { provider: "ollama", modelId: "local" },
] as const;

/**
 * Providers without a settings file below: `resolve` overwrites the base URL of their models.
 */
const LISTED: readonly string[] = ["anthropic", "openai", "openai-codex"];

/** The models of all providers, which one server of this machine stands in for. */
export async function providerModels(
  url: string,
  contextWindow: number,
  transport: "sse" | "auto" = "sse",
): Promise<ModelSource> {
  const authFile = join(temporaryFolder(), "auth.json");
  const claims = { "https://api.openai.com/auth": { chatgpt_account_id: "account" } };
  // Shaped like a JWT, whose claims are base64 JSON in the middle of three parts joined by dots.
  // The account id is found there.
  const access = `h.${btoa(JSON.stringify(claims))}.s`;
  const store = fileCredentialStore(authFile);
  await store.modify("anthropic", async () => ({ type: "api_key", key: "key" }));
  await store.modify("openai", async () => ({ type: "api_key", key: "key" }));
  // The token expires an hour from now, so it is still current while a test runs.
  await store.modify("openai-codex", async () => ({
    ...{ type: "oauth", access, refresh: "r", expires: Date.now() + 3_600_000 },
  }));
  writeSecretJson(join(dirname(authFile), "ollama.json"), {
    endpoint: url,
    models: [{ id: "local", contextWindow, vision: true, thinking: "toggle" }],
  });
  // The two chat models differ only in id and API, so one provider covers both request formats.
  writeSecretJson(join(dirname(authFile), "ai-gateway.json"), {
    enabled: true,
    endpoint: url,
    chatModels: [gatewayModel("cloud-1", "responses"), gatewayModel("cloud-2", "chat_completions")],
    systemOneModels: [],
  });
  setAiGatewaySession({ endpoint: url, token: () => "token" });
  const models = modelProviders(authFile);
  return {
    async resolve({ provider = "anthropic", modelId = "claude-sonnet-5" }) {
      const { model } = resolveModel({
        requestedModel: modelId,
        provider: provider as (typeof PROVIDER_MODELS)[number]["provider"],
        authFile,
        environment: {},
        caller: "test",
      });
      const isListed = LISTED.includes(provider);
      // The order matters: the window and the URL come after the model's own fields and replace
      // them.
      return {
        choice: { provider, modelId },
        model: { ...model, contextWindow, ...(isListed && { baseUrl: url }) },
        // Transport and retries come after the caller's options and override them. Without
        // retries, a failing answer reaches the test at the first request.
        stream: (asked, context, options) =>
          models.streamSimple(asked, context, { ...options, transport, maxRetries: 0 }),
      };
    },
  };

  function gatewayModel(id: string, api: AiGatewayChatModel["api"]): AiGatewayChatModel {
    return {
      id,
      api,
      reasoningEfforts: null,
      inputModalities: ["text", "image"],
      maxOutputTokens: 4000,
      contextWindow,
      usdPerMillionTokens: { input: 1, cachedInput: 1, output: 1, cacheWrite: 1 },
    };
  }
}

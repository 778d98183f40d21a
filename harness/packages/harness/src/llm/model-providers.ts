import { lazyStream, type ProviderStreams } from "@earendil-works/pi-ai";
import { openAICompletionsApi } from "@earendil-works/pi-ai/api/openai-completions.lazy";
import { openAIResponsesApi } from "@earendil-works/pi-ai/api/openai-responses.lazy";
import { registerLazyOAuthFlows } from "@earendil-works/pi-ai/lazy-oauth";
import { createModels, createProvider, type Models } from "@earendil-works/pi-ai/models";
import { anthropicProvider } from "@earendil-works/pi-ai/providers/anthropic";
import { openaiProvider } from "@earendil-works/pi-ai/providers/openai";
import { openaiCodexProvider } from "@earendil-works/pi-ai/providers/openai-codex";
import { AI_GATEWAY_PROVIDER, activeAiGateway, bearerOf } from "./ai-gateway.ts";
import { fileCredentialStore } from "./credential-store.ts";
import { OLLAMA_PROVIDER } from "./ollama.ts";
import { ollamaChat } from "./ollama-chat.ts";

registerLazyOAuthFlows();

/**
 * Every provider of models with the credentials of an auth file. It runs the descriptions that
 * `resolveModel` gives, signs in and out, and renews sign-ins before they run out.
 */
export function modelProviders(authFile: string): Models {
  const models = createModels({ credentials: fileCredentialStore(authFile) });
  models.setProvider(anthropicProvider());
  models.setProvider(openaiProvider());
  models.setProvider(openaiCodexProvider());
  models.setProvider(gatewayProvider(authFile));
  models.setProvider(ollamaProvider());
  return models;
}

function gatewayProvider(authFile: string) {
  const bearer = async () => {
    const gateway = activeAiGateway(authFile);
    if (!gateway) throw new Error("The AI Gateway is not connected.");
    return bearerOf(gateway);
  };
  return createProvider({
    id: AI_GATEWAY_PROVIDER,
    models: [],
    auth: keyless("AI Gateway"),
    api: {
      "openai-responses": withBearer(openAIResponsesApi(), bearer),
      "openai-completions": withBearer(openAICompletionsApi(), bearer),
    },
  });
}

function ollamaProvider() {
  return createProvider({
    id: OLLAMA_PROVIDER,
    models: [],
    auth: keyless("Ollama"),
    api: ollamaChat,
  });
}

/** The library wants a key for each request, also where none is needed. */
function keyless(name: string) {
  return { apiKey: { name, resolve: async () => ({ auth: { apiKey: "none" } }) } };
}

/** Fetches the bearer token for each request; a failure to get one becomes that request's error. */
function withBearer(streams: ProviderStreams, bearer: () => Promise<string>): ProviderStreams {
  return {
    stream: (model, context, options) =>
      lazyStream(model, async () =>
        streams.stream(model, context, { ...options, apiKey: await bearer() }),
      ),
    streamSimple: (model, context, options) =>
      lazyStream(model, async () =>
        streams.streamSimple(model, context, { ...options, apiKey: await bearer() }),
      ),
  };
}

import type { AuthInteraction } from "@earendil-works/pi-ai";
import { registerLazyOAuthFlows } from "@earendil-works/pi-ai/lazy-oauth";
import { createModels, type Models, ModelsError } from "@earendil-works/pi-ai/models";
import { anthropicProvider } from "@earendil-works/pi-ai/providers/anthropic";
import { openaiProvider } from "@earendil-works/pi-ai/providers/openai";
import { openaiCodexProvider } from "@earendil-works/pi-ai/providers/openai-codex";
import { fileCredentialStore } from "./credential-store.ts";

registerLazyOAuthFlows();

/** The key is blank, so nothing was stored. */
export class EmptyAnthropicKeyError extends Error {
  constructor() {
    super("storeAnthropicApiKey: the key is empty");
    this.name = "EmptyAnthropicKeyError";
  }
}

/** Signs in to ChatGPT and stores the tokens in the auth file. */
export async function loginOpenAiCodex(options: {
  authFile: string;
  interaction: AuthInteraction;
}): Promise<void> {
  const providers = catalogueProviders(options.authFile);
  await providers.login("openai-codex", "oauth", options.interaction).catch(throwStoreError);
}

export async function logoutOpenAiCodex({ authFile }: { authFile: string }): Promise<void> {
  await catalogueProviders(authFile).logout("openai-codex").catch(throwStoreError);
}

/** Stores an Anthropic API key, without the blanks around it. */
export async function storeAnthropicApiKey(options: {
  authFile: string;
  apiKey: string;
}): Promise<void> {
  const key = options.apiKey.trim();
  if (key === "") throw new EmptyAnthropicKeyError();
  const interaction = { prompt: async () => key, notify: () => {} };
  const providers = catalogueProviders(options.authFile);
  await providers.login("anthropic", "api_key", interaction).catch(throwStoreError);
}

export async function clearAnthropicApiKey({ authFile }: { authFile: string }): Promise<void> {
  await catalogueProviders(authFile).logout("anthropic").catch(throwStoreError);
}

/** The library hides why the auth file could not be changed behind an error of its own. */
function throwStoreError(error: unknown): never {
  throw error instanceof ModelsError && error.cause ? error.cause : error;
}

/** The providers whose models the library lists, with the credentials of the auth file. */
function catalogueProviders(authFile: string): Models {
  const models = createModels({ credentials: fileCredentialStore(authFile) });
  models.setProvider(anthropicProvider());
  models.setProvider(openaiProvider());
  models.setProvider(openaiCodexProvider());
  return models;
}

import type { AuthEvent, AuthInteraction, AuthPrompt } from "@earendil-works/pi-ai";
import { ModelsError } from "@earendil-works/pi-ai/models";
import { modelProviders } from "./model-providers.ts";

/** The model library's types for the prompts and progress events of a sign-in. */
export type { AuthEvent, AuthInteraction, AuthPrompt };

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
  const providers = modelProviders(options.authFile);
  await providers.login("openai-codex", "oauth", options.interaction).catch(throwStoreError);
}

export async function logoutOpenAiCodex({ authFile }: { authFile: string }): Promise<void> {
  await modelProviders(authFile).logout("openai-codex").catch(throwStoreError);
}

/** Stores an Anthropic API key, without the blanks around it. */
export async function storeAnthropicApiKey(options: {
  authFile: string;
  apiKey: string;
}): Promise<void> {
  const key = options.apiKey.trim();
  if (key === "") throw new EmptyAnthropicKeyError();
  const interaction = { prompt: async () => key, notify: () => {} };
  const providers = modelProviders(options.authFile);
  await providers.login("anthropic", "api_key", interaction).catch(throwStoreError);
}

export async function clearAnthropicApiKey({ authFile }: { authFile: string }): Promise<void> {
  await modelProviders(authFile).logout("anthropic").catch(throwStoreError);
}

/**
 * Throws the real reason why the auth file could not be changed, which the library wraps in its own
 * error.
 */
function throwStoreError(error: unknown): never {
  throw error instanceof ModelsError && error.cause ? error.cause : error;
}

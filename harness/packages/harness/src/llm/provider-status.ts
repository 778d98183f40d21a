import type { ModelProviderId } from "@kyr/desktop-protocol/records.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { activeAiGateway } from "./ai-gateway.ts";
import { readCredential } from "./credential-store.ts";
import { readOllamaConfig } from "./ollama.ts";

/** Which model providers can be used is read afresh from their files on every call. */

/** The order in which configured providers are tried. */
const PROVIDER_PRECEDENCE = [
  "veltrane-gateway",
  "anthropic",
  "openai-codex",
  "openai",
  "ollama",
] as const satisfies readonly ModelProviderId[];

/** The file of model credentials in the harness home that the environment names. */
export function modelAuthFile(environment: Environment): string {
  return resolveHarnessPaths(environment).config.authFile;
}

export function anthropicCredentialStored(authFile: string): boolean {
  const credential = readCredential(authFile, "anthropic");
  return credential?.type === "oauth" || hasKey(credential);
}

function codexCredentialStored(authFile: string): boolean {
  return readCredential(authFile, "openai-codex")?.type === "oauth";
}

function openaiCredentialStored(authFile: string): boolean {
  return hasKey(readCredential(authFile, "openai"));
}

function hasKey(credential: ReturnType<typeof readCredential>): boolean {
  return credential?.type === "api_key" && Boolean(credential.key?.trim());
}

export interface ProviderStatus {
  provider: ModelProviderId;
  configured: boolean;
  /** Where the provider's credential comes from; set only when it is configured. */
  source?: string;
}

/** Which providers can be used. Ollama and the gateway are listed only once they are connected. */
export function credentialStatus(authFile: string): ProviderStatus[] {
  const statuses = [
    statusOf("anthropic", anthropicCredentialStored(authFile), "stored Anthropic key"),
    statusOf("openai-codex", codexCredentialStored(authFile), "ChatGPT sign-in"),
    statusOf("openai", openaiCredentialStored(authFile), "stored OpenAI key"),
  ];
  const ollama = readOllamaConfig(authFile);
  if (ollama) statuses.push(statusOf("ollama", ollama.models.length > 0, ollama.endpoint));
  const gateway = activeAiGateway(authFile);
  if (gateway) {
    statuses.push(statusOf("veltrane-gateway", gateway.chatModels.length > 0, gateway.endpoint));
  }
  return statuses;
}

function statusOf(provider: ModelProviderId, configured: boolean, source: string): ProviderStatus {
  return configured ? { provider, configured, source } : { provider, configured };
}

/** The providers that can be used, the preferred one first. */
export function configuredProviders(authFile: string): ModelProviderId[] {
  const statuses = credentialStatus(authFile);
  return PROVIDER_PRECEDENCE.filter((provider) =>
    statuses.some((status) => status.provider === provider && status.configured),
  );
}

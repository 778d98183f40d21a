import type { Api, Model } from "@earendil-works/pi-ai";
import { ADVANCED_SETTINGS_PATH } from "@kyr/agent-protocol/errors.ts";
import type { ModelProviderId } from "@kyr/desktop-protocol/records.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { AI_GATEWAY_AGENT_MODEL, activeAiGateway, aiGatewayUnsyncedReason } from "./ai-gateway.ts";
import {
  type CostEntry,
  catalogProviderOf,
  connectedModels,
  LIBRARY_MODELS,
  lookupModelCost,
  lookupModelCostForProvider,
  notInCatalog,
  providerForModel,
} from "./model-costs.ts";
import { readOllamaConfig } from "./ollama.ts";
import { configuredProviders } from "./provider-status.ts";

/**
 * Which model a job runs on. It is read afresh from the provider files on every call, by the app and the harness
 * processes alike.
 */

/** Names the model of new jobs, unless the person picks one. */
const MODEL_ENV_VAR = "VELTRANE_HARNESS_MODEL";

/** The default of Ollama is the first of its models. */
const DEFAULT_MODEL_BY_PROVIDER = {
  "veltrane-gateway": AI_GATEWAY_AGENT_MODEL,
  anthropic: "claude-sonnet-5",
  "openai-codex": "gpt-6-sol",
  openai: "gpt-6-sol",
} as const satisfies Record<Exclude<ModelProviderId, "ollama">, string>;

export interface ResolvedModel {
  modelId: string;
  provider: ModelProviderId;
  /** What the model library runs. */
  model: Model<Api>;
}

export interface ModelRequest {
  /** The model that was asked for. A blank one means the default, whatever the environment says. */
  requestedModel?: string;
  provider?: ModelProviderId;
  environment: Environment;
  authFile: string;
  /** The prefix of every error message. */
  caller: string;
}

/** The model of a job: the one asked for, else the one the environment names, else the default. */
export function resolveModel(request: ModelRequest): ResolvedModel {
  const { authFile, caller } = request;
  const named = (request.requestedModel ?? request.environment[MODEL_ENV_VAR])?.trim();
  const catalog = request.provider && catalogProviderOf(request.provider);
  if (named && catalog) lookupModelCostForProvider(named, catalog);
  const provider =
    request.provider ??
    (named ? providerForModel(named, authFile) : preferredProvider(authFile, caller));
  const modelId = named || defaultModelOf(provider, authFile);
  assertProviderCredential({ authFile, provider, modelId, caller });
  return { modelId, provider, model: harnessModel(modelId, authFile, provider) };
}

export function defaultModelOf(provider: ModelProviderId, authFile: string): string {
  if (provider !== "ollama") return DEFAULT_MODEL_BY_PROVIDER[provider];
  return readOllamaConfig(authFile)?.models[0]?.id ?? "";
}

/** The first configured provider; a gateway without its default model gives way to the second. */
function preferredProvider(authFile: string, caller: string): ModelProviderId {
  const [first, second] = configuredProviders(authFile);
  if (!first) {
    throw new Error(
      `${caller}: no model credential is configured — run \`veltrane-harness login anthropic\` or \`veltrane-harness login openai-codex\``,
    );
  }
  if (first !== "veltrane-gateway") return first;
  const models = activeAiGateway(authFile)?.chatModels ?? [];
  if (models.some((model) => model.id === AI_GATEWAY_AGENT_MODEL)) return first;
  if (second) return second;
  const reason =
    aiGatewayUnsyncedReason(AI_GATEWAY_AGENT_MODEL, authFile) ??
    `the AI Gateway does not list its default model "${AI_GATEWAY_AGENT_MODEL}" — name a gateway model instead`;
  throw new Error(`${caller}: ${reason}`);
}

/** Throws with what the person has to do when the provider of a model can't be used yet. */
function assertProviderCredential(request: {
  authFile: string;
  provider: ModelProviderId;
  modelId: string;
  caller: string;
}): void {
  const { authFile, provider, modelId, caller } = request;
  if (configuredProviders(authFile).includes(provider)) return;
  throw new Error(`${caller}: ${missingCredential(provider, modelId)}`);
}

function missingCredential(provider: ModelProviderId, modelId: string): string {
  switch (provider) {
    case "ollama":
      return `connect Ollama in Model providers, under ${ADVANCED_SETTINGS_PATH}, first.`;
    case "veltrane-gateway":
      return `turn on AI Gateway routing in ${ADVANCED_SETTINGS_PATH} first.`;
    case "anthropic":
      return `model "${modelId}" needs an Anthropic credential — run \`veltrane-harness login anthropic\``;
    case "openai":
      return `model "${modelId}" needs an OpenAI API key — run \`veltrane-harness login openai\``;
    case "openai-codex":
      return `model "${modelId}" needs an OpenAI Codex sign-in — run \`veltrane-harness login openai-codex\``;
  }
}

/**
 * What the model library needs to run a model. Several providers may have a model of one id: a
 * named provider gives its own; without one, the connected servers come first, as in the costs.
 */
export function harnessModel(
  modelId: string,
  authFile?: string,
  provider?: ModelProviderId,
): Model<Api> {
  const catalog = provider && catalogProviderOf(provider);
  if (catalog) return libraryModel(modelId, lookupModelCostForProvider(modelId, catalog));
  const connected = connectedModels(authFile).find(
    (model) => model.id === modelId && (!provider || model.provider === provider),
  );
  if (connected) return connected;
  const entry = lookupModelCost(modelId, authFile);
  return libraryModel(modelId, provider ? { ...entry, provider } : entry);
}

function libraryModel(modelId: string, { provider, cost }: CostEntry): Model<Api> {
  const catalog = catalogProviderOf(provider);
  const model = catalog && LIBRARY_MODELS[catalog].get(modelId);
  if (!model) throw notInCatalog(modelId, provider);
  return { ...model, cost };
}

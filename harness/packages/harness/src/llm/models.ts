import type { Api, Model } from "@earendil-works/pi-ai";
import { getSupportedThinkingLevels } from "@earendil-works/pi-ai/models";
import { ANTHROPIC_MODELS } from "@earendil-works/pi-ai/providers/anthropic.models";
import { OPENAI_MODELS } from "@earendil-works/pi-ai/providers/openai.models";
import { OPENAI_CODEX_MODELS } from "@earendil-works/pi-ai/providers/openai-codex.models";
import { ADVANCED_SETTINGS_PATH } from "@kyr/agent-protocol/errors.ts";
import type { ModelProviderId } from "@kyr/desktop-protocol/records.ts";
import type { ModelCost, ModelOption } from "@kyr/desktop-protocol/results.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import {
  AI_GATEWAY_AGENT_MODEL,
  activeAiGateway,
  aiGatewayModels,
  aiGatewayUnsyncedReason,
} from "./ai-gateway.ts";
import { readCredential } from "./credential-store.ts";
import { OLLAMA_COST, ollamaModels, readOllamaConfig } from "./ollama.ts";

/**
 * Which model a job runs on, whose it is, what it costs, and which models can be picked. All of it
 * is read afresh from the provider files on every call, by the app and the harness processes alike.
 */

/** Names the model of new jobs, unless the person picks one. */
const MODEL_ENV_VAR = "VELTRANE_HARNESS_MODEL";

/** The order in which configured providers are tried. */
const PROVIDER_PRECEDENCE = [
  "veltrane-gateway",
  "anthropic",
  "openai-codex",
  "openai",
  "ollama",
] as const satisfies readonly ModelProviderId[];

/** Providers whose models the model library lists. The others are asked when they are connected. */
export type CatalogProviderId = "anthropic" | "openai-codex" | "openai";

/** The default of Ollama is the first of its models. */
const DEFAULT_MODEL_BY_PROVIDER = {
  "veltrane-gateway": AI_GATEWAY_AGENT_MODEL,
  anthropic: "claude-sonnet-5",
  "openai-codex": "gpt-6-sol",
  openai: "gpt-6-sol",
} as const satisfies Record<Exclude<ModelProviderId, "ollama">, string>;

export interface CostEntry {
  provider: ModelProviderId;
  /** May hold more than the four prices: others for long contexts. */
  cost: Model<Api>["cost"];
  /** Where the cost is from. */
  rateSource:
    | `${CatalogProviderId}-catalog`
    | "poc-passthrough"
    | "ai-gateway-usd"
    | "ollama-local-unmetered";
}

/** Measured costs, which override those of the library. */
const MEASURED_COSTS: Readonly<Record<string, ModelCost>> = {
  "claude-sonnet-5": { input: 3, output: 15, cacheRead: 0.3, cacheWrite: 3.75 },
  "claude-haiku-4-5": { input: 1, output: 5, cacheRead: 0.1, cacheWrite: 1.25 },
};

const LIBRARY_MODELS: Record<CatalogProviderId, ReadonlyMap<string, Model<Api>>> = {
  anthropic: byId(ANTHROPIC_MODELS),
  "openai-codex": byId(OPENAI_CODEX_MODELS),
  openai: byId(OPENAI_MODELS),
};

function byId(models: Record<string, Model<Api>>): ReadonlyMap<string, Model<Api>> {
  return new Map(Object.values(models).map((model) => [model.id, model]));
}

/** The cost entry of every model that the library lists, by provider and id. */
const CATALOG_BY_PROVIDER: Record<CatalogProviderId, ReadonlyMap<string, CostEntry>> = {
  anthropic: costsOf("anthropic"),
  "openai-codex": costsOf("openai-codex"),
  openai: costsOf("openai"),
};

function costsOf(provider: CatalogProviderId): ReadonlyMap<string, CostEntry> {
  return new Map(
    [...LIBRARY_MODELS[provider].values()].map(({ id, cost }): [string, CostEntry] => {
      const measured = MEASURED_COSTS[id];
      return measured
        ? [id, { provider, cost: measured, rateSource: "poc-passthrough" }]
        : [id, { provider, cost, rateSource: `${provider}-catalog` }];
    }),
  );
}

/** The catalogue of a provider, which is named like it; undefined when it has none. */
function catalogProviderOf(provider: ModelProviderId): CatalogProviderId | undefined {
  return provider === "ollama" || provider === "veltrane-gateway" ? undefined : provider;
}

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
function configuredProviders(authFile: string): ModelProviderId[] {
  const statuses = credentialStatus(authFile);
  return PROVIDER_PRECEDENCE.filter((provider) =>
    statuses.some((status) => status.provider === provider && status.configured),
  );
}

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

function defaultModelOf(provider: ModelProviderId, authFile: string): string {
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

/** The cost of a model. The connected servers are searched for its id first. */
export function lookupModelCost(modelId: string, authFile?: string): CostEntry {
  const connected = connectedModels(authFile).find((model) => model.id === modelId);
  const entry = connected ? costOfConnected(connected) : catalogueEntry(modelId, authFile);
  if (entry) return entry;
  const reason =
    aiGatewayUnsyncedReason(modelId, authFile) ?? `no registered cost for model "${modelId}"`;
  throw new Error(`llm/models: ${reason}`);
}

/** An id that several catalogues list belongs to the first of their providers that is configured. */
function catalogueEntry(modelId: string, authFile?: string): CostEntry | undefined {
  const entries = Object.values(CATALOG_BY_PROVIDER).flatMap((costs) => costs.get(modelId) ?? []);
  if (entries.length < 2) return entries[0];
  const configured = configuredProviders(authFile ?? modelAuthFile(process.env));
  return entries.find(({ provider }) => configured.includes(provider)) ?? entries[0];
}

function connectedModels(authFile?: string): Model<Api>[] {
  return [...ollamaModels(authFile), ...aiGatewayModels(authFile)];
}

function costOfConnected({ provider, cost }: Model<Api>): CostEntry {
  return provider === "ollama"
    ? { provider, cost: OLLAMA_COST, rateSource: "ollama-local-unmetered" }
    : { provider: "veltrane-gateway", cost, rateSource: "ai-gateway-usd" };
}

export function providerForModel(modelId: string, authFile?: string): ModelProviderId {
  return lookupModelCost(modelId, authFile).provider;
}

function lookupModelCostForProvider(modelId: string, provider: CatalogProviderId): CostEntry {
  const entry = CATALOG_BY_PROVIDER[provider].get(modelId);
  if (!entry) throw notInCatalog(modelId, provider);
  return entry;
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

function notInCatalog(modelId: string, provider: ModelProviderId): Error {
  return new Error(`llm/models: "${modelId}" is not in the ${provider} catalog`);
}

/**
 * The models of all configured providers, those of the preferred one first. A choice names only the
 * model's id, so an id of several providers is offered by the one that it resolves to.
 */
export function listModelOptions(authFile: string): ModelOption[] {
  const options = configuredProviders(authFile).flatMap((each) => catalogueFor(each, authFile));
  const sameId = Map.groupBy(options, ({ id }) => id);
  return options.filter(({ id, provider }) => {
    const offers = sameId.get(id) ?? [];
    return offers.length === 1 || provider === providerForModel(id, authFile);
  });
}

/** The models of one provider, without the dated names of models that are listed anyway. */
export function catalogueFor(provider: ModelProviderId, authFile: string): ModelOption[] {
  const models = modelsOf(provider, authFile);
  const defaultModel = defaultModelOf(provider, authFile);
  const saved = provider === "ollama" ? readOllamaConfig(authFile) : undefined;
  const thinkingStyles = new Map(saved?.models.map((model) => [model.id, model.thinking]));
  return models
    .filter((model) => !models.some((other) => isDatedAliasOf(model.id, other.id)))
    .map((model) => {
      const style = thinkingStyles.get(model.id);
      const isAdjustable = style !== "toggle" && style !== "default";
      return {
        ...optionOf(model, provider),
        ...(!isAdjustable && { thinkingControl: style }),
        isProviderDefault: model.id === defaultModel,
      };
    });
}

function optionOf(model: Model<Api>, provider: ModelProviderId) {
  const catalog = catalogProviderOf(provider);
  const entry = catalog ? lookupModelCostForProvider(model.id, catalog) : costOfConnected(model);
  const name = model.name.replace(/(?<!\s)\s*\(latest\)$/, "");
  return {
    id: model.id,
    provider,
    name,
    shortName: name.replace(/^Claude\s+/, ""),
    contextWindow: model.contextWindow,
    cost: pricesOf(entry.cost),
    rateSource: entry.rateSource,
    thinkingLevels: getSupportedThinkingLevels(model).filter((level) => level !== "off"),
  };
}

function modelsOf(provider: ModelProviderId, authFile: string): Model<Api>[] {
  if (provider === "ollama") return ollamaModels(authFile);
  if (provider === "veltrane-gateway") return aiGatewayModels(authFile);
  return [...LIBRARY_MODELS[provider].values()];
}

function pricesOf({ input, output, cacheRead, cacheWrite }: CostEntry["cost"]): ModelCost {
  return { input, output, cacheRead, cacheWrite };
}

/** Whether an id is another one with a date of eight digits after it. */
export function isDatedAliasOf(id: string, other: string): boolean {
  return id.startsWith(`${other}-`) && /^\d{8}$/.test(id.slice(other.length + 1));
}

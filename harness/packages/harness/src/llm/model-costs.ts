import type { Api, Model } from "@earendil-works/pi-ai";
import { ANTHROPIC_MODELS } from "@earendil-works/pi-ai/providers/anthropic.models";
import { OPENAI_MODELS } from "@earendil-works/pi-ai/providers/openai.models";
import { OPENAI_CODEX_MODELS } from "@earendil-works/pi-ai/providers/openai-codex.models";
import type { ModelProviderId } from "@kyr/desktop-protocol/records.ts";
import type { ModelCost } from "@kyr/desktop-protocol/results.ts";
import { aiGatewayModels, aiGatewayUnsyncedReason } from "./ai-gateway.ts";
import { OLLAMA_COST, ollamaModels } from "./ollama.ts";
import { configuredProviders, modelAuthFile } from "./provider-status.ts";

/** Whose a model is, and what it costs. The connected servers are asked afresh on every call. */

/** Providers whose models the model library lists. The others are asked when they are connected. */
export type CatalogProviderId = "anthropic" | "openai-codex" | "openai";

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

export const LIBRARY_MODELS: Record<CatalogProviderId, ReadonlyMap<string, Model<Api>>> = {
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
export function catalogProviderOf(provider: ModelProviderId): CatalogProviderId | undefined {
  return provider === "ollama" || provider === "veltrane-gateway" ? undefined : provider;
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

export function connectedModels(authFile?: string): Model<Api>[] {
  return [...ollamaModels(authFile), ...aiGatewayModels(authFile)];
}

export function costOfConnected({ provider, cost }: Model<Api>): CostEntry {
  return provider === "ollama"
    ? { provider, cost: OLLAMA_COST, rateSource: "ollama-local-unmetered" }
    : { provider: "veltrane-gateway", cost, rateSource: "ai-gateway-usd" };
}

export function providerForModel(modelId: string, authFile?: string): ModelProviderId {
  return lookupModelCost(modelId, authFile).provider;
}

export function lookupModelCostForProvider(
  modelId: string,
  provider: CatalogProviderId,
): CostEntry {
  const entry = CATALOG_BY_PROVIDER[provider].get(modelId);
  if (!entry) throw notInCatalog(modelId, provider);
  return entry;
}

export function notInCatalog(modelId: string, provider: ModelProviderId): Error {
  return new Error(`llm/models: "${modelId}" is not in the ${provider} catalog`);
}

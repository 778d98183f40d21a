import type { Api, Model } from "@earendil-works/pi-ai";
import { getSupportedThinkingLevels } from "@earendil-works/pi-ai/models";
import type { ModelProviderId } from "@kyr/desktop-protocol/records.ts";
import type { ModelCost, ModelOption } from "@kyr/desktop-protocol/results.ts";
import { aiGatewayModels } from "./ai-gateway.ts";
import {
  type CostEntry,
  catalogProviderOf,
  costOfConnected,
  LIBRARY_MODELS,
  lookupModelCostForProvider,
  providerForModel,
} from "./model-costs.ts";
import { defaultModelOf } from "./models.ts";
import { ollamaModels, readOllamaConfig } from "./ollama.ts";
import { configuredProviders } from "./provider-status.ts";

/** The models that a person can pick. */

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

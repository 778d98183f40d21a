import { rmSync } from "node:fs";
import type { Api, Model, ModelThinkingLevel } from "@earendil-works/pi-ai";
import { unreachable } from "@kyr/agent-protocol/errors.ts";
import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import type { JudgeClientOptions } from "@kyr/judge-client/judge-client.ts";
import { readSecretJson, writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";
import { normalizeEndpoint, providerFile, readProviderFile } from "./provider-settings.ts";

export const AI_GATEWAY_PROVIDER = "veltrane-gateway";
/** The model that a job gets on the gateway when none is named. */
export const AI_GATEWAY_AGENT_MODEL = "veltrane-m";
/** The judge model, which every gateway must list. */
const AI_GATEWAY_VUD_MODEL = "veltrane-systemone";
/** The endpoint shown while none is saved. */
export const DEFAULT_AI_GATEWAY_ENDPOINT = SERVICE_ADDRESSES.cloudApi;
/** The most output tokens of one model turn. */
const MAX_TURN_OUTPUT_TOKENS = 32_000;

const CONNECT_TIMEOUT_MS = 15_000;
const EFFORT_LEVELS = ["minimal", "low", "medium", "high", "xhigh"] as const;

const nameSchema = z.string().min(1);
const priceSchema = z.number().nonnegative();
const apiSchema = z.enum(["responses", "chat_completions"]).default("chat_completions");

const chatModelSchema = z.object({
  id: nameSchema,
  api: apiSchema,
  reasoningEfforts: z.array(nameSchema).nullable(),
  inputModalities: z.array(nameSchema).nullable(),
  maxOutputTokens: z.int().positive(),
  contextWindow: z.int().positive(),
  usdPerMillionTokens: z.object({
    input: priceSchema,
    cachedInput: priceSchema,
    output: priceSchema,
    cacheWrite: priceSchema,
  }),
});

const configSchema = z.object({
  enabled: z.boolean(),
  endpoint: z.url(),
  apiKey: nameSchema.optional(),
  chatModels: z.array(chatModelSchema),
  unsyncedChatModels: z.array(nameSchema).default([]),
  systemOneModels: z.array(nameSchema),
});

/** Also accepts the files of earlier versions, which store only the id of each model. */
const savedSchema = configSchema.extend({
  chatModels: z.array(z.union([nameSchema, chatModelSchema.transform((model) => model.id)])),
});

/** A chat model with the limits, capabilities and prices that the gateway reported. */
export type AiGatewayChatModel = z.infer<typeof chatModelSchema>;
/** The saved connection to a gateway; without a key it uses the cloud sign-in. */
export type AiGatewayConfig = z.infer<typeof configSchema>;
/** The fields that a saved connection has in every version of its file. */
export type SavedAiGateway = z.infer<typeof savedSchema>;

const decimalSchema = z
  .string()
  .regex(/^\d+(\.\d+)?$/)
  .transform(Number);

const listedModelSchema = z.object({
  id: nameSchema,
  veltrane: z.object({
    api: apiSchema,
    reasoning_efforts: z.array(nameSchema).nullable(),
    input_modalities: z.array(nameSchema).nullable(),
    max_output_tokens: z.int().positive(),
    context_window: z.int().positive().nullable(),
    usd_per_million_tokens: z.object({
      input: decimalSchema,
      cached_input: decimalSchema,
      output: decimalSchema,
      cache_write: decimalSchema.optional(),
    }),
  }),
});
type ListedModel = z.infer<typeof listedModelSchema>;

const embeddingModelSchema = z.object({ veltrane: z.object({ api: z.literal("embeddings") }) });
const modelListSchema = z.object({
  data: z
    .array(z.unknown())
    .transform((models) => models.filter((model) => !embeddingModelSchema.safeParse(model).success))
    .pipe(z.array(listedModelSchema)),
  models: z.array(z.object({ name: nameSchema })).default([]),
});

/** The cloud sign-in of this process, for the gateway of the same server. */
export interface AiGatewaySession {
  endpoint: string;
  /** The sign-in's current access token. */
  token(): string | Promise<string>;
}

let session: AiGatewaySession | undefined;

/** Sets or clears the sign-in that gateways without a key are reached with. */
export function setAiGatewaySession(next: AiGatewaySession | undefined): void {
  session = next && {
    endpoint: normalizeAiGatewayEndpoint(next.endpoint),
    token: () => next.token(),
  };
}

/**
 * The endpoint without "/ai" or "/ai/v1", so that all spellings of a server's address are equal.
 */
export function normalizeAiGatewayEndpoint(text: string): string {
  return normalizeEndpoint(text, "AI Gateway", /\/ai(\/v1)?$/);
}

/** The bearer token for a gateway. The sign-in's token only goes to the server that issued it. */
export async function bearerOf(
  gateway: Pick<AiGatewayConfig, "endpoint" | "apiKey">,
): Promise<string> {
  if (gateway.apiKey) return gateway.apiKey;
  if (!session) {
    throw new Error(
      `The AI Gateway at ${gateway.endpoint} uses the Veltrane sign-in, and this process has none. Sign in to Veltrane Tavri first.`,
    );
  }
  if (session.endpoint !== gateway.endpoint) {
    throw new Error(
      `The Veltrane sign-in is only sent to ${session.endpoint}, not to the AI Gateway at ${gateway.endpoint}. Save a Tavri API key for that gateway instead.`,
    );
  }
  return session.token();
}

/** Asks a gateway for its models and saves the connection. A failure leaves the saved one as it was. */
export async function connectAiGateway(
  authFile: string | undefined,
  endpointText: string,
  apiKeyText?: string,
): Promise<AiGatewayConfig> {
  const endpoint = normalizeAiGatewayEndpoint(endpointText);
  const apiKey = apiKeyText?.trim();
  if (apiKey === "") throw new Error("Enter the Tavri API key the AI Gateway accepts.");

  const list = await fetchModelList({ endpoint, apiKey });
  const [chatModels, unsyncedChatModels] = splitBySync(list.data);
  const config: AiGatewayConfig = {
    enabled: true,
    endpoint,
    ...(apiKey && { apiKey }),
    chatModels,
    unsyncedChatModels,
    systemOneModels: list.models.map((model) => model.name),
  };
  assertSystemOneListed(config);
  writeSecretJson(gatewayFile(authFile), config);
  return config;
}

async function fetchModelList(gateway: { endpoint: string; apiKey?: string }) {
  const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
  const url = `${gateway.endpoint}/ai/v1/models`;
  const headers = { Authorization: `Bearer ${await bearerOf(gateway)}` };
  const response = await fetch(url, { headers, signal }).catch((error) => {
    throw unreachable(url, error);
  });
  if (!response.ok) throw new Error(`AI Gateway models request failed (${response.status}).`);
  const list = modelListSchema.safeParse(await response.json());
  if (!list.success) {
    throw new Error(
      "The AI Gateway's model list does not describe each chat model's limits and capabilities; this gateway needs updating.",
    );
  }
  return list.data;
}

/** The usable models, and the ids of those whose context window the gateway does not know yet. */
function splitBySync(listed: ListedModel[]): [AiGatewayChatModel[], string[]] {
  if (listed.length === 0) throw new Error("The AI Gateway lists no chat models.");
  const chatModels = listed.flatMap(chatModelOf);
  const unsynced = listed.filter((m) => m.veltrane.context_window === null).map((m) => m.id);
  if (chatModels.length === 0) {
    throw new Error(
      `The AI Gateway reports no context window for any chat model (${unsynced.join(", ")}), so none can be used; sync the models in the gateway first.`,
    );
  }
  return [chatModels, unsynced];
}

function chatModelOf({ id, veltrane }: ListedModel): AiGatewayChatModel[] {
  const { context_window: contextWindow, usd_per_million_tokens: price } = veltrane;
  if (contextWindow === null) return [];
  return [
    {
      id,
      api: veltrane.api,
      reasoningEfforts: veltrane.reasoning_efforts,
      inputModalities: veltrane.input_modalities,
      maxOutputTokens: veltrane.max_output_tokens,
      contextWindow,
      usdPerMillionTokens: {
        input: price.input,
        cachedInput: price.cached_input,
        output: price.output,
        cacheWrite: price.cache_write ?? price.input,
      },
    },
  ];
}

function assertSystemOneListed({ endpoint, systemOneModels }: AiGatewayConfig): void {
  if (systemOneModels.includes(AI_GATEWAY_VUD_MODEL)) return;
  throw new Error(
    `The AI Gateway at ${endpoint} does not list the SystemOne model "${AI_GATEWAY_VUD_MODEL}".`,
  );
}

/** The saved connection with the ids of its chat models; undefined when none is saved. */
export function readSavedAiGateway(authFile?: string): SavedAiGateway | undefined {
  return readProviderFile(gatewayFile(authFile), savedSchema);
}

/** The saved connection with all that is known of its models; undefined when none is saved. */
export function readAiGatewayConfig(authFile?: string): AiGatewayConfig | undefined {
  const config = configSchema.safeParse(readSecretJson(gatewayFile(authFile)));
  if (config.success) return config.data;
  if (readSavedAiGateway(authFile) === undefined) return undefined;
  throw new Error(
    "Saved AI Gateway models need refreshing. Sign in to Veltrane Tavri again, or delete ai-gateway.json beside auth.json and reconnect.",
  );
}

/** The gateway that models and judgements go through, if one is connected and enabled. */
export function activeAiGateway(authFile?: string): AiGatewayConfig | undefined {
  return readSavedAiGateway(authFile)?.enabled ? readAiGatewayConfig(authFile) : undefined;
}

/** Why a model that the gateway knows can't be chosen; undefined for any other model. */
export function aiGatewayUnsyncedReason(modelId: string, authFile?: string): string | undefined {
  if (!activeAiGateway(authFile)?.unsyncedChatModels.includes(modelId)) return undefined;
  return `the AI Gateway reports no context window for "${modelId}", so it is not offered — sync the model in the gateway and reconnect, or choose another gateway model`;
}

/**
 * Puts a saved connection out of the way of the other model providers when the sign-in's gateway at
 * `endpoint` could not be connected. One with the person's own key is never deleted.
 */
export function retireAiGateway(authFile: string | undefined, endpoint: string): void {
  const file = gatewayFile(authFile);
  const saved = unlessMalformed(() => readSavedAiGateway(authFile));
  const isCurrent = unlessMalformed(() => readAiGatewayConfig(authFile)) !== undefined;
  if (saved?.apiKey) {
    // An enabled file of an earlier version is an error for every provider.
    if (!isCurrent) writeSecretJson(file, { ...saved, enabled: false });
    return;
  }
  // Without a key, a connection works only with the sign-in to the same server.
  const isUsable = saved?.endpoint === normalizeAiGatewayEndpoint(endpoint);
  if (!isCurrent || !isUsable) rmSync(file, { force: true });
}

function unlessMalformed<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** The active gateway's chat models, ready to run. */
export function aiGatewayModels(authFile?: string): Model<Api>[] {
  const gateway = activeAiGateway(authFile);
  return gateway?.chatModels.map((model) => describeModel(gateway.endpoint, model)) ?? [];
}

function describeModel(endpoint: string, model: AiGatewayChatModel): Model<Api> {
  const efforts = model.reasoningEfforts ?? [];
  const reasoning = EFFORT_LEVELS.some((level) => efforts.includes(level));
  const price = model.usdPerMillionTokens;
  const description = {
    id: model.id,
    name: model.id,
    provider: AI_GATEWAY_PROVIDER,
    baseUrl: `${endpoint}/ai/v1`,
    reasoning,
    thinkingLevelMap: thinkingLevels(efforts),
    input: model.inputModalities?.includes("image") ? ["text", "image"] : ["text"],
    cost: {
      input: price.input,
      output: price.output,
      cacheRead: price.cachedInput,
      cacheWrite: price.cacheWrite,
    },
    contextWindow: model.contextWindow,
    maxTokens: Math.min(model.maxOutputTokens, MAX_TURN_OUTPUT_TOKENS),
  } satisfies Omit<Model<Api>, "api">;
  if (model.api === "responses") {
    const responses: Model<"openai-responses"> = {
      ...description,
      api: "openai-responses",
      compat: { supportsStrictMode: true },
    };
    return responses;
  }
  const completions: Model<"openai-completions"> = {
    ...description,
    api: "openai-completions",
    compat: {
      supportsDeveloperRole: false,
      supportsStore: false,
      supportsReasoningEffort: reasoning,
      maxTokensField: "max_completion_tokens",
    },
  };
  return completions;
}

function thinkingLevels(efforts: string[]): Record<ModelThinkingLevel, string | null> {
  const effort = (name: string) => (efforts.includes(name) ? name : null);
  return {
    off: effort("none"),
    minimal: effort("minimal"),
    low: effort("low"),
    medium: effort("medium"),
    high: effort("high"),
    xhigh: effort("xhigh"),
    max: null,
  };
}

/** How the judge is asked through a gateway: with its key, or with the sign-in's current token. */
export function aiGatewayVudClientOptions(config: AiGatewayConfig): JudgeClientOptions {
  assertSystemOneListed(config);
  const options = { baseUrl: `${config.endpoint}/ai`, defaultModel: AI_GATEWAY_VUD_MODEL };
  if (config.apiKey) return { ...options, apiKey: config.apiKey };
  return {
    ...options,
    // A placeholder that satisfies the client; each request carries the sign-in's token instead.
    apiKey: "quill-gate-token",
    async request(url, init) {
      const headers = new Headers(init.headers);
      headers.set("Authorization", `Bearer ${await bearerOf(config)}`);
      return fetch(url, { ...init, headers });
    },
  };
}

function gatewayFile(authFile?: string): string {
  return providerFile("ai-gateway.json", authFile);
}

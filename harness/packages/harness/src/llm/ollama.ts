import { rmSync } from "node:fs";
import type { Model, ModelThinkingLevel } from "@earendil-works/pi-ai";
import { ANTHROPIC_MODELS } from "@earendil-works/pi-ai/providers/anthropic.models";
import { OPENAI_CODEX_MODELS } from "@earendil-works/pi-ai/providers/openai-codex.models";
import { writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";
import { normalizeEndpoint, providerFile, readProviderFile } from "./provider-settings.ts";

export const OLLAMA_PROVIDER = "ollama";
/** A model on one's own machine costs nothing. */
export const OLLAMA_COST = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };

const CONNECT_TIMEOUT_MS = 15_000;
/** Longer contexts than this cost a local machine too much memory. */
const MAX_CONTEXT_WINDOW = 32_768;
const MAX_OUTPUT_TOKENS = 4096;
/** Model families whose thinking can only be switched on and off. */
const TOGGLE_FAMILIES = ["qwen3", "qwen3moe", "qwen35", "qwen35moe", "qwen3next"];

const modelSchema = z.object({
  id: z.string().min(1),
  contextWindow: z.number().positive(),
  vision: z.boolean(),
  /**
   * How the model thinks: not at all, switched on or off, with a reasoning effort, or at its own
   * default, which can't be adjusted.
   */
  thinking: z.enum(["none", "toggle", "effort", "default"]).default("none"),
});
const configSchema = z.object({ endpoint: z.url(), models: z.array(modelSchema) });

export type OllamaModel = z.infer<typeof modelSchema>;
/** The saved connection: the server's models that can call tools, in its order. */
export type OllamaConfig = z.infer<typeof configSchema>;

const tagsSchema = z.object({ models: z.array(z.object({ name: z.string().min(1) })) });
const detailsSchema = z.object({
  capabilities: z.array(z.string()).default([]),
  model_info: z.record(z.string(), z.unknown()).default({}),
  details: z.object({ family: z.string().optional() }).optional(),
});
type ModelDetails = z.infer<typeof detailsSchema>;

/** The endpoint without "/v1", so that all spellings of a server's address are equal. */
export function normalizeOllamaEndpoint(text: string): string {
  return normalizeEndpoint(text, "Ollama", /\/v1$/);
}

/** Asks a server for its models and saves the connection. A failure leaves the saved one as it was. */
export async function connectOllama(
  authFile: string | undefined,
  endpointText: string,
): Promise<OllamaConfig> {
  const endpoint = normalizeOllamaEndpoint(endpointText);
  const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
  const tags = tagsSchema.parse(await ask(endpoint, "tags", { signal }));
  const models: OllamaModel[] = [];
  for (const { name } of tags.models) {
    const reply = await ask(endpoint, "show", {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ model: name }),
      signal,
    });
    const details = detailsSchema.parse(reply);
    if (!details.capabilities.includes("tools")) continue;
    assertNoCloudModel(name);
    models.push(modelOf(name, details));
  }
  if (models.length === 0) {
    throw new Error(
      "No tool-capable Ollama models found. Pull a model that supports tools, then connect again.",
    );
  }
  const config = { endpoint, models };
  writeSecretJson(ollamaFile(authFile), config);
  return config;
}

async function ask(endpoint: string, operation: "tags" | "show", init: RequestInit) {
  // The HTTP client's own messages, such as "fetch failed", say nothing to the person.
  const failWith = (message: string) => (cause: unknown) => {
    throw init.signal?.aborted ? cause : new Error(message, { cause });
  };
  const response = await fetch(`${endpoint}/api/${operation}`, init).catch(
    failWith(
      `Ollama could not be reached at ${endpoint}. Check the address, and that it is running.`,
    ),
  );
  if (!response.ok) throw new Error(`Ollama ${operation} failed (${response.status}).`);
  return response.json().catch(failWith(`The server at ${endpoint} does not answer like Ollama.`));
}

function assertNoCloudModel(name: string): void {
  if (!Object.hasOwn(ANTHROPIC_MODELS, name) && !Object.hasOwn(OPENAI_CODEX_MODELS, name)) return;
  throw new Error(
    `Ollama model "${name}" conflicts with a cloud model. Rename it in Ollama first.`,
  );
}

function modelOf(
  id: string,
  { capabilities, model_info: info, details }: ModelDetails,
): OllamaModel {
  const contextLengths = Object.entries(info)
    .filter(([key]) => key.endsWith(".context_length"))
    .map(([, length]) => length)
    .filter((length): length is number => typeof length === "number" && length > 0);
  return {
    id,
    contextWindow: Math.min(MAX_CONTEXT_WINDOW, ...contextLengths),
    vision: capabilities.includes("vision"),
    thinking: capabilities.includes("thinking")
      ? thinkingOf(info["general.architecture"] ?? details?.family)
      : "none",
  };
}

function thinkingOf(family: unknown): OllamaModel["thinking"] {
  if (family === "gptoss") return "effort";
  return TOGGLE_FAMILIES.some((toggled) => toggled === family) ? "toggle" : "default";
}

/** The saved connection; undefined when there is none. */
export function readOllamaConfig(authFile?: string): OllamaConfig | undefined {
  return readProviderFile(ollamaFile(authFile), configSchema);
}

export function disconnectOllama(authFile?: string): void {
  rmSync(ollamaFile(authFile), { force: true });
}

/** The saved models, ready to run. */
export function ollamaModels(authFile?: string): Model<"openai-completions">[] {
  const config = readOllamaConfig(authFile);
  return config?.models.map((model) => describeModel(config.endpoint, model)) ?? [];
}

function describeModel(endpoint: string, model: OllamaModel): Model<"openai-completions"> {
  const reasoning = model.thinking === "toggle" || model.thinking === "effort";
  return {
    id: model.id,
    name: model.id,
    provider: OLLAMA_PROVIDER,
    api: "openai-completions",
    baseUrl: `${endpoint}/v1`,
    reasoning,
    thinkingLevelMap: model.thinking === "toggle" ? TOGGLED_THINKING : ADJUSTED_THINKING,
    input: model.vision ? ["text", "image"] : ["text"],
    cost: OLLAMA_COST,
    contextWindow: model.contextWindow,
    maxTokens: Math.min(MAX_OUTPUT_TOKENS, model.contextWindow),
    compat: {
      supportsDeveloperRole: false,
      supportsStore: false,
      supportsReasoningEffort: reasoning,
      maxTokensField: "max_tokens",
    },
  };
}

const NO_THINKING: Record<ModelThinkingLevel, null> = {
  off: null,
  minimal: null,
  low: null,
  medium: null,
  high: null,
  xhigh: null,
  max: null,
};
const TOGGLED_THINKING = { ...NO_THINKING, minimal: "none", medium: "medium" };
const ADJUSTED_THINKING = { ...NO_THINKING, low: "low", medium: "medium", high: "high" };

function ollamaFile(authFile?: string): string {
  return providerFile("ollama.json", authFile);
}

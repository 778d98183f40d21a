import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import {
  JudgeClient,
  type JudgeClientOptions,
  type JudgeQuestion,
  JudgeRateLimitError,
} from "@kyr/judge-client/judge-client.ts";
import { activeAiGateway, aiGatewayVudClientOptions } from "./ai-gateway.ts";

/** Holds the person's key for the citation judge. */
export const ZADUVODO_API_KEY_ENV = "ZADUVODO_API_KEY";

/** The part of the judge client that grading uses. */
export type VudClient = Pick<JudgeClient, "systemOne">;
export type { JudgeQuestion };

/** Whether the judge has had too many requests; `retryAfterMs` then says when to come back. */
export function isVudRateLimit(error: unknown): error is JudgeRateLimitError {
  return error instanceof JudgeRateLimitError;
}

/** What the judge client is made from; read anew for every judgement. */
export interface VudEnvironment {
  readonly ZADUVODO_API_KEY?: string | undefined;
  /** Another address of the judge than the built-in one. */
  readonly ZADUVODO_BASE_URL?: string | undefined;
}

export function hasVudKey(environment: VudEnvironment = process.env): boolean {
  return Boolean(environment[ZADUVODO_API_KEY_ENV]?.trim());
}

/**
 * Returns the client to ask for the next judgement: through the AI gateway while one is connected,
 * else with the person's key. Undefined when there is neither. Throws when the saved gateway can't
 * be used.
 */
export function vudFor(environment: VudEnvironment, authFile: string): () => VudClient | undefined {
  const clients = new Map<string, JudgeClient>();
  return () => {
    const options = clientOptions(environment, authFile);
    if (!options) return undefined;
    const key = JSON.stringify(options);
    const client = clients.get(key) ?? new JudgeClient(options);
    clients.set(key, client);
    return client;
  };
}

function clientOptions(
  environment: VudEnvironment,
  authFile: string,
): JudgeClientOptions | undefined {
  const gateway = activeAiGateway(authFile);
  if (gateway) return aiGatewayVudClientOptions(gateway);
  const apiKey = environment[ZADUVODO_API_KEY_ENV]?.trim();
  if (!apiKey) return undefined;
  return { apiKey, baseUrl: environment.ZADUVODO_BASE_URL || SERVICE_ADDRESSES.judge };
}

import { ValidationError } from "./errors.ts";
import type { ExtractCache } from "./extract-cache.ts";
import type { AttemptInfo, AttemptOutcome, ClientProduct, MeterInfo } from "./request.ts";

/** A key, or a function that returns one, which is called at every attempt. */
export type ApiKey = string | (() => Promise<string>);

/** A client's credentials and hooks. It needs `apiKey` or `credentialProvider`. */
export interface ClientOptions {
  apiKey?: ApiKey;
  /** Takes the place of `apiKey` for data extraction. */
  extractApiKey?: ApiKey;
  /** The alternative to keys. */
  credentialProvider?: CredentialProvider;
  /** By default the cloud service's own address. */
  baseUrl?: string;
  /** How many milliseconds the service may let an attempt wait without any progress. Default: 2 minutes. */
  timeout?: number;
  /** Called with every attempt, before its caller is. It must not fail. */
  requestLog?: (info: AttemptInfo, outcome: AttemptOutcome) => void;
  /** Awaited once before each request; when it fails, nothing is sent. */
  meter?: (info: MeterInfo) => Promise<void>;
  /** Awaited when the service wants payment, with the service's code for the reason if it gave one. */
  onPaymentRequired?: (product: ClientProduct, reason: string | undefined) => Promise<void>;
  /** Keeps the results of parsing and field extraction of local files. */
  extractCache?: ExtractCache;
}

/** Supplies tokens and refreshes them. Requests that overlap may call it for the same product. */
export interface CredentialProvider {
  token(product: ClientProduct): Promise<string>;
  /** Drops the token last given, so that the next one is fresh. */
  invalidate(product: ClientProduct): Promise<void>;
  /** Whether there can be another token after a refused one. */
  canRefresh(): boolean;
}

/** Refuses options that no client can work with. */
export function validateOptions(options: ClientOptions | undefined): void {
  const problem = options ? problemOf(options) : "Client options are required";
  if (problem) throw new ValidationError(problem);
}

function problemOf(options: ClientOptions): string | undefined {
  const { apiKey, extractApiKey, credentialProvider, baseUrl } = options;
  const hasBadBaseUrl = baseUrl !== undefined && typeof baseUrl !== "string";
  if (credentialProvider) {
    if (apiKey !== undefined || extractApiKey !== undefined) {
      return "credentialProvider is mutually exclusive with apiKey/extractApiKey";
    }
    return hasBadBaseUrl ? "Base URL must be a string" : undefined;
  }
  if (apiKey === undefined || apiKey === null || apiKey === "") return "API key is required";
  if (!isKeyOrFunction(apiKey)) {
    return "API key must be a string or a function that returns a Promise<string>";
  }
  if (hasBadBaseUrl) return "Base URL must be a string";
  if (extractApiKey === undefined) return undefined;
  if (!isKeyOrFunction(extractApiKey)) {
    return "Extract API key must be a string or a function that returns a Promise<string>";
  }
  return extractApiKey === "" ? "Extract API key must not be an empty string" : undefined;
}

function isKeyOrFunction(value: unknown): boolean {
  return typeof value === "string" || typeof value === "function";
}

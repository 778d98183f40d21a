import { type Members, whenPresent } from "./members.ts";

/** How thoroughly the service reads a document. */
export type ParseMode = "text" | "structure" | "understand" | "agentic";

export interface ParseOptions {
  /** Default: "agentic". */
  mode?: ParseMode;
  output?: { format: "markdown" | "spatial"; includeWords?: boolean };
  language?: string | readonly string[];
  /** Sent as a header; it is no part of the cache's key. */
  apiVersion?: string;
}

export interface ExtractFieldsOptions extends Omit<ParseOptions, "output"> {
  /** The JSON schema of the fields. */
  schema: Members;
  instructions?: string;
  includeCitations?: boolean;
  strict?: boolean;
  multimodal?: boolean;
}

/** Everything that an extraction's result depends on. */
export interface ExtractCacheKeyInput {
  documentBytes: Uint8Array;
  tool: "parse" | "extract";
  extractorId: Members;
  params: Members;
}

export interface ExtractCacheEntry {
  /** The service's reply. */
  response: unknown;
  requestId?: string | undefined;
  pagesProcessed?: number | undefined;
}

/** The caller's store of extraction results. Keys, places and expiry are the caller's to choose. */
export interface ExtractCache {
  key(input: ExtractCacheKeyInput): string;
  get(key: string): Awaitable<ExtractCacheEntry | undefined>;
  /** Returns the entry as it was stored, which is what the operation then returns. */
  store(
    key: string,
    input: ExtractCacheKeyInput,
    entry: ExtractCacheEntry,
  ): Awaitable<ExtractCacheEntry>;
}

type Awaitable<T> = T | Promise<T>;

export function parseCacheKeyInput(
  documentBytes: Uint8Array,
  { mode, output, language }: ParseOptions,
): ExtractCacheKeyInput {
  const { format: outputFormat, includeWords } = output ?? {};
  const extractorId = whenPresent({ mode, outputFormat, includeWords, language });
  return { documentBytes, tool: "parse", extractorId, params: {} };
}

export function extractFieldsCacheKeyInput(
  documentBytes: Uint8Array,
  options: ExtractFieldsOptions,
): ExtractCacheKeyInput {
  const { schema, instructions, mode, language, includeCitations, strict, multimodal } = options;
  return {
    documentBytes,
    tool: "extract",
    extractorId: whenPresent({ schema, instructions }),
    params: whenPresent({ mode, language, includeCitations, strict, multimodal }),
  };
}

/**
 * Returns the cached entry, or makes the call and stores its reply. Concurrent calls are not
 * merged.
 */
export async function throughExtractCache<Reply>(
  cache: ExtractCache,
  keyInput: ExtractCacheKeyInput,
  call: () => Promise<Reply>,
  meta: (reply: Reply) => Omit<ExtractCacheEntry, "response">,
): Promise<ExtractCacheEntry & { cacheHit: boolean }> {
  const key = cache.key(keyInput);
  const storeReply = (reply: Reply) =>
    cache.store(key, keyInput, { response: reply, ...meta(reply) });
  const cached = await cache.get(key);
  const { response, requestId, pagesProcessed } = cached ?? (await storeReply(await call()));
  return { response, cacheHit: Boolean(cached), requestId, pagesProcessed };
}

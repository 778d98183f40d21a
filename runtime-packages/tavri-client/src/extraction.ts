/*
 * Sends documents to the service's two extraction endpoints and returns the replies. The two
 * public operations fill in the mode and describe their call as an Extraction: endpoint,
 * instructions, cache key and reply details. The shared extract function then chooses the API key
 * and the route: a URL is posted as it is, and a local file is uploaded directly or through the
 * caller's cache.
 */
import type { ClientOptions } from "./client-options.ts";
import { ValidationError, VeltraneError } from "./errors.ts";
import {
  type ExtractCacheEntry,
  type ExtractCacheKeyInput,
  type ExtractFieldsOptions,
  extractFieldsCacheKeyInput,
  type ParseOptions,
  parseCacheKeyInput,
  throughExtractCache,
} from "./extract-cache.ts";
import {
  type FileInput,
  getRemoteUrl,
  processFileInput,
  processReadInput,
  readInputBytes,
} from "./file-input.ts";
import { sendRequest } from "./http.ts";
import { type Members, whenPresent, whenSet } from "./members.ts";

/** The members of an extraction's reply that the client reads. The others are passed on unchanged. */
export type ExtractionReply = Members & {
  output?: { markdown?: string; elements?: unknown[] };
  configuration?: { outputFormat?: string };
  requestId?: string;
  metrics?: { pagesProcessed?: number };
};

/**
 * What differs between the two operations. The functions keyInput and meta are used only when a
 * local file goes through a cache.
 */
interface Extraction {
  endpoint: string;
  instructions: Members;
  apiVersion: string | undefined;
  keyInput(documentBytes: Uint8Array): ExtractCacheKeyInput;
  /** The reply may be empty or null, whatever its type says. */
  meta(reply: ExtractionReply | undefined): Omit<ExtractCacheEntry, "response">;
}

/** Has the service read a document into Markdown or into elements with their places. */
export async function parse(
  client: ClientOptions,
  input: FileInput,
  requested: ParseOptions = {},
): Promise<ExtractionReply> {
  // The default is set before both the request and the cache key are built, so leaving the mode
  // out and asking for "agentic" share one entry.
  const options = { ...requested, mode: requested.mode ?? "agentic" };
  const { mode, output, language, apiVersion } = options;
  // Only an explicit request for spatial output is refused; text mode without an output format
  // goes to the service.
  if (mode === "text" && output?.format === "spatial") {
    throw new ValidationError(
      "mode='text' is not supported with output.format='spatial'. Use output.format='markdown', or switch to mode='structure' / 'understand' / 'agentic' for spatial elements.",
    );
  }
  return extract(client, input, {
    endpoint: "/extraction/parse",
    instructions: { mode, ...whenPresent({ output }), ...optionsOf(whenSet({ language })) },
    apiVersion,
    keyInput: (bytes) => parseCacheKeyInput(bytes, options),
    meta: (reply) => ({
      requestId: reply?.requestId,
      pagesProcessed: reply?.metrics?.pagesProcessed,
    }),
  });
}

/** Has the service fill the fields of a schema from a document. */
export async function extractFields(
  client: ClientOptions,
  input: FileInput,
  requested: ExtractFieldsOptions,
): Promise<ExtractionReply> {
  const options = { ...requested, mode: requested.mode ?? "agentic" };
  const { schema, instructions, mode, language, includeCitations, strict, multimodal } = options;
  // The language belongs to the parsing step and goes under parseConfig, while strict and its
  // neighbours form the options at the top. A value of false is still sent.
  return extract(client, input, {
    endpoint: "/extraction/extract",
    instructions: {
      schema,
      parseConfig: { mode, ...optionsOf(whenSet({ language })) },
      ...whenPresent({ instructions }),
      ...optionsOf(whenPresent({ includeCitations, strict, multimodal })),
    },
    apiVersion: options.apiVersion,
    keyInput: (bytes) => extractFieldsCacheKeyInput(bytes, options),
    // No page count is recorded for this operation, unlike for parse.
    meta: (reply) => ({ requestId: reply?.requestId }),
  });
}

/** The error for a reply that lacks the output which an operation asked for. */
export function outputMismatch(
  operation: string,
  expected: "markdown" | "spatial",
  reply: ExtractionReply | undefined,
): VeltraneError {
  // An empty reply has no configuration, and the message then ends in "undefined".
  const configuration = reply?.configuration;
  return new VeltraneError(
    `${operation} expected ${expected} output, server returned ${configuration?.outputFormat}`,
    "PARSE_OUTPUT_MISMATCH",
    { configuration },
  );
}

/**
 * Leaves the member out when there is nothing to say: {} stays {}, while { strict: false } becomes
 * { options: { strict: false } }.
 */
function optionsOf(options: Members): Members {
  return Object.keys(options).length > 0 ? { options } : {};
}

async function extract(
  client: ClientOptions,
  input: FileInput,
  { endpoint, instructions, apiVersion, keyInput, meta }: Extraction,
): Promise<ExtractionReply> {
  const { extractApiKey: apiKey, extractCache } = client;
  // The extraction key replaces the general one in a copy, so the caller's options stay unchanged.
  const options = apiKey === undefined ? client : { ...client, apiKey };
  // An empty version counts as none and adds no header.
  const version = apiVersion ? { headers: { "x-veltrane-api-version": apiVersion } } : {};
  const post = async (data: Members) => {
    const reply = await sendRequest(
      { method: "POST", endpoint, data, ...version },
      options,
      "json",
    );
    return reply.data as ExtractionReply;
  };

  const url = getRemoteUrl(input);
  // Comes before the cache check: a remote document's bytes are not at hand here to build a key
  // from, so its result is never stored.
  if (url !== undefined) return post({ instructions: { ...instructions, url } });
  if (!extractCache) return post({ instructions, file: await processFileInput(input) });
  // The bytes are read once for both the key and the upload, so a stored result belongs to the
  // content that its key describes.
  const bytes = await readInputBytes(input);
  // Passed on as a function, so that a hit uploads nothing. If the post fails, its error leaves
  // before anything is stored.
  const upload = async () => post({ instructions, file: await processReadInput(input, bytes) });
  const { response } = await throughExtractCache(extractCache, keyInput(bytes), upload, meta);
  // This is the response as the cache holds it, which may differ from what the service sent.
  return response as ExtractionReply;
}

/*
 * Sends one request to the service and turns its reply into data or a typed error. `sendRequest`
 * checks the size and consults the meter once, then runs up to two attempts that share one `Call`.
 * An attempt resolves credentials, builds the exchange, reads the reply in the requested form,
 * logs it and only then judges its status. Logging before judging means that refused replies are
 * recorded with their status, while failures without a reply are recorded as errors.
 */
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import type { ApiKey, ClientOptions } from "./client-options.ts";
import { APIError, AuthenticationError, ValidationError, VeltraneError } from "./errors.ts";
import { type Exchange, exchange, type RawReply } from "./exchange.ts";
import { convertError, createHttpError, paymentReason } from "./failures.ts";
import type {
  AttemptInfo,
  AttemptOutcome,
  ClientProduct,
  ClientResponse,
  MeterInfo,
  RequestConfig,
  ResponseType,
} from "./request.ts";
import { prepareRequestBody } from "./request-body.ts";
import {
  requestBodyHasConsumedStream,
  requestFileBytes,
  requestParseMode,
} from "./request-data.ts";

/** The time limit when the client sets none. */
const DEFAULT_REQUEST_TIMEOUT_MS = 120_000;
/** More than this in one request is refused by data extraction. */
export const TAVRI_EXTRACTION_MAX_UPLOAD_BYTES = 150_000_000;
export const DEFAULT_BASE_URL = SERVICE_ADDRESSES.cloudApi;

const LIBRARY_VERSION = "3.0.0-kyr.0";

/** A request with all that its attempts share. */
interface Call {
  config: RequestConfig;
  options: ClientOptions;
  responseType: ResponseType;
  info: MeterInfo;
}

/**
 * Sends a request, and once more with a fresh token when the service refuses the first one. Every
 * failure is a `VeltraneError`, but for those of the `meter` hook and of the provider's `invalidate`.
 */
export async function sendRequest(
  config: RequestConfig,
  options: ClientOptions,
  responseType: ResponseType,
): Promise<ClientResponse> {
  const info = meterInfoOf(config);
  // The size check precedes the meter, so an upload that will not be sent is not counted.
  assertUploadFits(info, config.data);
  // This stays outside the `try`, so a refusal by the meter reaches the caller unconverted and
  // stops the request.
  await options.meter?.(info);

  const call = { config, options, responseType, info };
  try {
    // The `await` is needed: without it a rejected attempt would bypass the `catch` and the token
    // would not be refreshed.
    return await attemptRequest(call, 1);
  } catch (error) {
    const { credentialProvider } = options;
    if (!isRefusedToken(error) || !credentialProvider?.canRefresh()) throw error;
    // A consumed stream can't be sent again. Checking it before the invalidation leaves the
    // provider's token alone when no retry is possible.
    if (requestBodyHasConsumedStream(config.data)) {
      throw new VeltraneError(
        "Cannot retry after a 401 with a streamed file input (the stream was already consumed). " +
          "Buffer the input before the request, or re-authenticate and retry manually.",
      );
    }
    await credentialProvider.invalidate(info.product);
    // A failure of this attempt leaves the function directly, which limits a request to two
    // attempts.
    return attemptRequest(call, 2);
  }
}

function isRefusedToken(error: unknown): boolean {
  // A 403 has the same class but is excluded, as it refuses the request and not the token's
  // validity.
  return error instanceof AuthenticationError && error.statusCode === 401;
}

function meterInfoOf({ endpoint, method, data }: RequestConfig): MeterInfo {
  const mode = requestParseMode(data);
  return {
    endpoint,
    method,
    product: classifyProduct(endpoint),
    fileBytes: requestFileBytes(data),
    ...(mode !== undefined && { mode }),
  };
}

/**
 * The product of a request, decided by its path alone. So even the usage of data extraction is read
 * with the processor's credentials.
 */
function classifyProduct(endpoint: string): ClientProduct {
  return endpoint.startsWith("/extraction/") ? "extraction" : "processor";
}

function assertUploadFits({ product, fileBytes }: MeterInfo, data: unknown): void {
  const limitBytes = TAVRI_EXTRACTION_MAX_UPLOAD_BYTES;
  // The limit itself is allowed: 150000000 bytes pass and 150000001 are refused.
  if (product !== "extraction" || fileBytes <= limitBytes) return;
  const filename = (data as { file?: { filename?: string } }).file?.filename ?? "the file";
  throw new ValidationError(
    `${filename} is ${fileBytes} bytes, over the ${limitBytes}-byte (150 MB) limit Tavri Data Extraction accepts in one upload; it was not sent.`,
    { filename, fileBytes, limitBytes },
  );
}

async function attemptRequest(call: Call, attempt: number): Promise<ClientResponse> {
  const { config, options, responseType, info } = call;
  let start = performance.now();
  // Stays undefined until a reply has been read, which tells the `catch` below whether the attempt
  // was already logged.
  let reply: Reply | undefined;
  const log = (outcome: AttemptOutcome) =>
    options.requestLog?.(attemptInfoOf(call, attempt, performance.now() - start), outcome);
  try {
    const request = await exchangeOf(call);
    // The clock restarts here, so the logged duration leaves out the time spent on credentials and
    // on preparing the body. If that preparation fails, the earlier start counts.
    start = performance.now();
    reply = readReply(await exchange(request), responseType);
    log(reply.response);
    if (reply.response.status === 402) {
      // The hook is awaited before the 402 is thrown as an error, so it has finished when the
      // caller sees the failure.
      await options.onPaymentRequired?.(info.product, paymentReason(reply.response.data));
    }
    return handleResponse(reply);
  } catch (error) {
    const failure = convertError(error, config);
    // With a reply at hand the attempt was logged above, and logging again would count it twice.
    if (!reply) log({ error: failure });
    throw failure;
  }
}

function attemptInfoOf(
  { config, options, info: { fileBytes, mode, ...request } }: Call,
  attempt: number,
  durationMs: number,
): AttemptInfo {
  return {
    ...request,
    baseUrl: options.baseUrl ?? DEFAULT_BASE_URL,
    data: config.data,
    fileBytes,
    ...(mode !== undefined && { mode }),
    attempt,
    durationMs: Math.round(durationMs),
  };
}

async function exchangeOf({ config, options, info }: Call): Promise<Exchange> {
  // The token is requested anew for each attempt, which is how the second one gets the fresh token
  // after the invalidation.
  const token = await resolveAuthValue(options, info.product);
  const baseUrl = options.baseUrl ?? DEFAULT_BASE_URL;
  return {
    url: baseUrl.replace(/\/$/, "") + config.endpoint,
    method: config.method,
    headers: { Authorization: `Bearer ${token}`, "User-Agent": getUserAgent(), ...config.headers },
    body: prepareRequestBody(config),
    timeoutMs: options.timeout ?? DEFAULT_REQUEST_TIMEOUT_MS,
  };
}

async function resolveAuthValue(options: ClientOptions, product: ClientProduct): Promise<string> {
  // A provider takes precedence over a configured key. An empty key counts as none and leads to
  // the error below.
  if (options.credentialProvider) return options.credentialProvider.token(product);
  if (options.apiKey) return resolveApiKey(options.apiKey);
  throw new AuthenticationError(
    "No credentials configured: supply apiKey/extractApiKey or credentialProvider",
  );
}

async function resolveApiKey(apiKey: ApiKey): Promise<string> {
  if (typeof apiKey === "string") return apiKey;
  const key = await callForKey(apiKey);
  if (typeof key === "string" && key !== "") return key;
  throw new AuthenticationError("API key function must return a non-empty string", {
    resolvedType: typeof key,
  });
}

async function callForKey(apiKey: () => Promise<unknown>): Promise<unknown> {
  try {
    return await apiKey();
  } catch (error) {
    // An AuthenticationError from the function already says what is wrong, so it is not wrapped.
    if (error instanceof AuthenticationError) throw error;
    const details = { error: describeError(error) };
    throw new AuthenticationError("Failed to resolve API key from function", details);
  }
}

function getUserAgent(): string {
  return `tavri-client/${getLibraryVersion()}`;
}

function getLibraryVersion(): string {
  return process.env.NODE_ENV === "development" ? "0.0.0-dev" : LIBRARY_VERSION;
}

interface Reply {
  response: ClientResponse;
  /** Whether the body was not of the expected kind, such as a captive portal's sign-in page. */
  isMalformed: boolean;
}

function readReply({ body, ...rest }: RawReply, responseType: ResponseType): Reply {
  if (responseType === "bytes") {
    // The word boundary accepts parameters, as in "text/html; charset=utf-8".
    const isPage = /^text\/html\b/i.test(rest.headers["content-type"] ?? "");
    return { response: { ...rest, data: body }, isMalformed: isPage };
  }
  // Decoding also drops a leading byte order mark, which `JSON.parse` would reject.
  const text = new TextDecoder().decode(body);
  if (responseType === "text") return { response: { ...rest, data: text }, isMalformed: false };
  try {
    const data: unknown = text === "" ? undefined : JSON.parse(text);
    return { response: { ...rest, data }, isMalformed: false };
  } catch {
    // The failure is only marked here, not thrown, so that an error status with an HTML body is
    // still reported by its status.
    return { response: { ...rest, data: text }, isMalformed: true };
  }
}

function handleResponse({ response, isMalformed }: Reply): ClientResponse {
  const { status, statusText, data } = response;
  // A redirect is not followed, because the token would go with it, and it is no usable reply.
  if (status >= 300) throw createHttpError(status, statusText, data);
  // This comes after the status check, so it concerns replies below 300 whose body is unusable.
  if (isMalformed) {
    const message = `HTTP ${status}: the reply is not what was asked for`;
    throw new APIError(message, status, { response: data });
  }
  return response;
}

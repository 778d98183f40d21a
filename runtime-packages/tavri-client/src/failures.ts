/*
 * Turns unexpected replies and thrown values into the client's error classes. An error that
 * already belongs to them passes through the conversion unchanged, so one built from a reply's
 * status keeps its class and details when the attempt that threw it converts it again. Reply
 * bodies have no fixed shape, so messages and payment codes are picked from ordered lists of
 * candidates, where the first usable text wins. Errors describe the request by its endpoint and
 * method, with a hash in place of its data or with its headers minus the authorization.
 */
import { describeError } from "@kyr/agent-protocol/errors.ts";
import {
  APIError,
  AuthenticationError,
  NetworkError,
  ValidationError,
  VeltraneError,
} from "./errors.ts";
import { InvalidRequestError, NoReplyError } from "./exchange.ts";
import type { RequestConfig } from "./request.ts";
import { hashRequestBody, isRecord } from "./request-data.ts";

/** How everything that can go wrong with a request becomes a typed error. */

/** Creates the error for a reply with an unexpected status. */
export function createHttpError(status: number, statusText: string, body: unknown): VeltraneError {
  // A body that is no record yields no message, so a 502 with an HTML page reads "HTTP 502: Bad
  // Gateway".
  const message = extractErrorMessage(body) ?? `HTTP ${status}: ${statusText}`;
  const details = isRecord(body) ? body : { response: body };
  if (status === 401 || status === 403) return new AuthenticationError(message, details, status);
  // This range includes 402, which therefore ends as a ValidationError. Statuses outside 400 to
  // 499, such as 302 or 500, fall through to APIError.
  if (status >= 400 && status < 500) return new ValidationError(message, details, status);
  return new APIError(message, status, details);
}

/**
 * Extracts the message from an error reply, whose shape differs between the service's endpoints.
 */
function extractErrorMessage(body: unknown): string | undefined {
  if (!isRecord(body)) return undefined;
  const { error, errors } = body;
  const nested = isRecord(error) ? error : {};
  const first: unknown = Array.isArray(errors) ? errors[0] : undefined;
  // The order sets the priority, and values that are not texts or are empty are skipped: `{
  // message: 5, error: { message: "inner" } }` gives "inner".
  const candidates = [
    body.error_description,
    body.error_message,
    body.errorMessage,
    body.message,
    error,
    body.detail,
    body.details,
    nested.message,
    nested.description,
    isRecord(first) ? first.message : first,
  ];
  return candidates.find((text) => typeof text === "string" && text !== "") as string | undefined;
}

const REASON_CODE = /^[a-z][a-z0-9_]{0,99}$/;

/** The code by which a 402 reply says what must be paid, if it does. */
export function paymentReason(data: unknown): string | undefined {
  // Replies requested as text or bytes arrive here undecoded, so they are parsed first to find the
  // same code as in a JSON reply.
  const body = typeof data === "string" || data instanceof Uint8Array ? parsed(data) : data;
  if (!isRecord(body)) return undefined;
  const { code, error } = body;
  // A candidate that fails the pattern does not end the search: with `code: "Payment"` and
  // `error.code: "no_plan"`, the capital letter rules out the first and "no_plan" is returned.
  const candidates = [code, isRecord(error) ? error.code : undefined, error];
  return candidates.find((text) => typeof text === "string" && REASON_CODE.test(text)) as
    | string
    | undefined;
}

function parsed(data: string | Uint8Array): unknown {
  try {
    return JSON.parse(typeof data === "string" ? data : new TextDecoder().decode(data));
  } catch {
    // A body that is not JSON means that no reason is known; throwing here would replace the 402
    // error itself.
    return undefined;
  }
}

/**
 * Converts anything that an attempt threw into one of the client's errors, without the request's
 * data.
 */
export function convertError(error: unknown, config: RequestConfig): VeltraneError {
  const { endpoint, method } = config;
  if (error instanceof VeltraneError) return error;
  if (error instanceof NoReplyError) return networkError(error, config);
  const request = { endpoint, method, ...hashRequestBody(config.data) };
  if (error instanceof InvalidRequestError) {
    return new ValidationError("Request configuration error", {
      message: error.message,
      ...request,
    });
  }
  if (error instanceof Error) {
    // The new error takes over the message but not the class, so the original name is kept in the
    // details.
    const details = { originalError: error.name, ...request };
    return new VeltraneError(error.message, "UNKNOWN_ERROR", details);
  }
  const details = { error: describeError(error), ...request };
  return new VeltraneError("Unexpected error occurred", "UNKNOWN_ERROR", details);
}

function networkError(
  { message, code, timeoutMs }: NoReplyError,
  { endpoint, method, headers }: RequestConfig,
): NetworkError {
  const request = { endpoint, method, ...(headers && { headers: withoutCredentials(headers) }) };
  if (code !== "ETIMEDOUT" && code !== "ECONNABORTED") {
    return new NetworkError("Network request failed", { message, ...request });
  }
  return new NetworkError(
    `Request timed out after ${timeoutMs}ms — ${method} ${endpoint} did not respond. ` +
      "Raise the client's `timeout` (or `client.workflow(overrideTimeout)`) if this operation legitimately takes longer.",
    { message, code, timeoutMs, ...request },
  );
}

function withoutCredentials(headers: Readonly<Record<string, string>>): Record<string, string> {
  // Header names are case-insensitive, so `AUTHORIZATION` must be dropped too.
  const kept = Object.entries(headers).filter(([name]) => name.toLowerCase() !== "authorization");
  return Object.fromEntries(kept);
}

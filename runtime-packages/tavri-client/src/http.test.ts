/*
 * Runs `sendRequest` against local servers and checks both what arrives there and what the caller
 * gets back. Hooks and credential calls are recorded in one shared list of events, so the tests
 * can assert their order as well as their number. The cases follow a request through its life:
 * headers and reply formats, token refresh, payment, error statuses, the upload limit, and
 * failures before or without a reply. The failure tests also check that keys and request data stay
 * out of the errors.
 */
import { hash } from "node:crypto";
import { Readable } from "node:stream";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { expect, test, vi } from "vitest";
import type { ClientOptions, CredentialProvider } from "./client-options.ts";
import {
  APIError,
  AuthenticationError,
  NetworkError,
  ValidationError,
  type VeltraneError,
} from "./errors.ts";
import { DEFAULT_BASE_URL, sendRequest, TAVRI_EXTRACTION_MAX_UPLOAD_BYTES } from "./http.ts";
import type { AttemptInfo, AttemptOutcome, RequestConfig } from "./request.ts";
import { startCloud } from "./testing/cloud.ts";

const usage: RequestConfig = { method: "GET", endpoint: "/account/processor/usage" };
const textFile = { data: Buffer.from("text"), filename: "a.txt" };

/** Hooks that record their calls in one list, and a provider that gives "token 1", "token 2"… */
function observedOptions(overrides: Partial<CredentialProvider> = {}) {
  // `events` holds readable entries for order, while `attempts` keeps the full information given
  // to the log for closer checks.
  const events: unknown[] = [];
  const attempts: AttemptInfo[] = [];
  let tokens = 0;
  const options = {
    credentialProvider: {
      token: async (product) => {
        // The count rises with each call, which lets a test tell a newly fetched token from a
        // reused one.
        tokens += 1;
        events.push(`token ${tokens} for ${product}`);
        return `token-${tokens}`;
      },
      invalidate: async (product) => void events.push(`invalidate ${product}`),
      canRefresh: () => true,
      ...overrides,
    },
    meter: async () => void events.push("meter"),
    requestLog: (info: AttemptInfo, outcome: AttemptOutcome) => {
      attempts.push(info);
      events.push(`attempt ${info.attempt}: ${resultOf(outcome)}`);
    },
    onPaymentRequired: async (product, reason) => void events.push(`pay ${product}: ${reason}`),
  } satisfies ClientOptions;
  return { events, attempts, options };
}

function resultOf(outcome: AttemptOutcome): string | number {
  // An attempt's outcome has either a status or an error, so a 401 reply is recorded as its number
  // and a lost connection as its message.
  return "error" in outcome ? outcome.error.message : outcome.status;
}

function failureOf(promise: Promise<unknown>): Promise<VeltraneError> {
  // Both handlers go into one `then`, so the failure raised for an unexpected success is not
  // caught by the second handler and returned as if it were the expected error.
  return promise.then(
    () => expect.unreachable("the request succeeded"),
    (error) => error,
  );
}

test("a request carries the token, the client's name and its own headers", async () => {
  const cloud = await startCloud();
  const headers = { "x-veltrane-api-version": "2", "user-agent": "mine" };
  // One trailing slash is removed from the base address. With two, as in the next request, one
  // remains and the server sees the endpoint with an extra slash in front.
  await sendRequest(usage, { apiKey: "key", baseUrl: `${cloud.baseUrl}/` }, "json");
  // The version in the user agent is looked up during the request, so the variable must be set
  // before the call and restored after it.
  vi.stubEnv("NODE_ENV", "development");
  await sendRequest(usage, { apiKey: "key", baseUrl: `${cloud.baseUrl}//` }, "json");
  vi.unstubAllEnvs();
  const options = { apiKey: async () => "called", baseUrl: cloud.baseUrl };
  await sendRequest({ ...usage, headers }, options, "json");

  expect(cloud.requests).toMatchObject([
    {
      url: usage.endpoint,
      headers: { authorization: "Bearer key", "user-agent": "tavri-client/3.0.0-kyr.0" },
    },
    { url: `/${usage.endpoint}`, headers: { "user-agent": "tavri-client/0.0.0-dev" } },
    { headers: { authorization: "Bearer called", ...headers } },
  ]);
  // A request without data should not announce a content type.
  expect(cloud.requests[0]?.headers).not.toHaveProperty("content-type");
});

test("a reply comes in the form asked for", async () => {
  // The leading byte order mark would make `JSON.parse` fail. Decoding removes it for "json" and
  // "text", whereas "bytes" must return it untouched.
  const body = '\u{feff}{"page":1}';
  const cloud = await startCloud(
    { headers: { "X-Request-Id": "r1" }, body },
    { body },
    { body },
    { status: 204, body: "" },
  );
  const options = { apiKey: "key", baseUrl: cloud.baseUrl };
  expect(await sendRequest(usage, options, "json")).toMatchObject({
    data: { page: 1 },
    status: 200,
    statusText: "OK",
    headers: { "x-request-id": "r1" },
  });
  expect(await sendRequest(usage, options, "text")).toHaveProperty("data", '{"page":1}');
  expect(await sendRequest(usage, options, "bytes")).toHaveProperty("data", Buffer.from(body));
  // The fourth reply has an empty body, which counts as no data and not as malformed JSON.
  expect(await sendRequest(usage, options, "json")).toHaveProperty("data", undefined);
});

test("a web page is no document", async () => {
  // The status is a success, so the content type is what gives the page away. The charset
  // parameter must not hide it.
  const headers = { "content-type": "text/html; charset=utf-8" };
  const cloud = await startCloud({ headers, body: "<p>Please log in." });
  const request = sendRequest(usage, { apiKey: "key", baseUrl: cloud.baseUrl }, "bytes");
  expect(await failureOf(request)).toBeInstanceOf(APIError);
});

test("a refused token is refreshed once", async () => {
  const cloud = await startCloud({ status: 401 }, {});
  const { events, attempts, options } = observedOptions();
  const data = { mode: "fast", file: textFile };
  const config = { method: "POST", endpoint: "/extraction/parse", data } as const;
  await sendRequest(config, { ...options, baseUrl: cloud.baseUrl }, "json");

  // The meter runs once for the whole request, though two attempts are made. The old token is
  // invalidated before the next one is requested; otherwise the provider could hand out the
  // refused one again.
  expect(events).toEqual([
    "meter",
    "token 1 for extraction",
    "attempt 1: 401",
    "invalidate extraction",
    "token 2 for extraction",
    "attempt 2: 200",
  ]);
  expect(cloud.requests.map(({ headers }) => headers.authorization)).toEqual([
    "Bearer token-1",
    "Bearer token-2",
  ]);
  // The file is a Buffer, which can be sent a second time in full.
  expect(cloud.requests[1]?.body.includes("text")).toBe(true);
  // Comparing entries, not objects, also fixes the order in which the log receives the fields. The
  // 4 bytes are the length of "text".
  expect(Object.entries(attempts[1]!)).toEqual([
    ["endpoint", "/extraction/parse"],
    ["method", "POST"],
    ["product", "extraction"],
    ["baseUrl", cloud.baseUrl],
    ["data", data],
    ["fileBytes", 4],
    ["mode", "fast"],
    ["attempt", 2],
    ["durationMs", expect.any(Number)],
  ]);
});

// Two attempts are the maximum: a second 401 goes to the caller. A 403 is not retried even though
// this provider could refresh.
test.each([
  ["twice", 401, {}, 2],
  ["with no way to refresh", 401, { canRefresh: () => false }, 1],
  ["for good", 403, {}, 1],
])("a token that is refused %s ends the request", async (_, status, provider, attempts) => {
  const cloud = await startCloud({ status });
  const { options } = observedOptions(provider);
  const failure = await failureOf(
    sendRequest(usage, { ...options, baseUrl: cloud.baseUrl }, "json"),
  );
  expect(failure).toBeInstanceOf(AuthenticationError);
  expect(failure.statusCode).toBe(status);
  expect(cloud.requests).toHaveLength(attempts);
});

// The data comes from functions, so that a stream is created when its case runs. The two cases
// cover streams inside a map of files and in a single `file` field.
test.each([
  [
    "/build",
    () => ({ files: new Map([["asset_0", { ...textFile, data: Readable.from("text") }]]) }),
  ],
  ["/extraction/extract", () => ({ file: { ...textFile, data: Readable.from("text") } })],
])("an upload to %s that has used up its stream is not repeated", async (endpoint, data) => {
  const cloud = await startCloud({ status: 401 });
  const { events, options } = observedOptions();
  const config = { method: "POST", endpoint, data: data() } as const;
  const failure = await failureOf(
    sendRequest(config, { ...options, baseUrl: cloud.baseUrl }, "json"),
  );
  expect(failure.message).toMatch(/^Cannot retry after a 401 with a streamed file input/);
  // Nothing follows the first attempt: the consumed stream is noticed before the token is
  // invalidated, so a still cached token is not thrown away for a retry that can't happen.
  expect(events.at(-1)).toBe("attempt 1: 401");
});

// A code must start with a lower-case letter and have at most 100 characters; "a" with 100 times
// "b" makes 101 and is rejected. The "bytes" and "text" cases need the body parsed before a code
// can be found.
test.each([
  [{ code: "insufficient_credits" }, "json", "insufficient_credits"],
  [{ code: "Payment", error: { code: "no_plan" } }, "json", "no_plan"],
  [{ error: "payment_required" }, "json", "payment_required"],
  [{ code: `a${"b".repeat(100)}` }, "json", undefined],
  [{ code: "no_plan" }, "bytes", "no_plan"],
  [{ code: "no_plan" }, "text", "no_plan"],
  ["<p>Pay", "bytes", undefined],
] as const)("payment wanted with %o as %s", async (body, responseType, reason) => {
  const cloud = await startCloud({ status: 402, body });
  const { events, options } = observedOptions();
  const failure = await failureOf(
    sendRequest(usage, { ...options, baseUrl: cloud.baseUrl }, responseType),
  );
  expect(failure).toBeInstanceOf(ValidationError);
  expect(failure.statusCode).toBe(402);
  // The payment hook runs after the attempt is logged and also when no reason is known, which the
  // template shows as "undefined".
  expect(events.slice(-2)).toEqual(["attempt 1: 402", `pay processor: ${reason}`]);
});

// The cases pin the priority of the message fields. A number is passed over in favour of the
// nested text, and an empty list or an HTML page falls back to the status line.
test.each([
  [404, { message: "No page.", error: { message: "inner" } }, ValidationError, "No page."],
  [500, { message: 5, error: { message: "inner" } }, APIError, "inner"],
  [400, { errors: ["first", "second"] }, ValidationError, "first"],
  [400, { errors: [{ message: "first" }] }, ValidationError, "first"],
  [400, { errors: [] }, ValidationError, "HTTP 400: Bad Request"],
  [502, "<h1>Bad gateway", APIError, "HTTP 502: Bad Gateway"],
])("status %i with %o", async (status, body, type, message) => {
  const cloud = await startCloud({ status, body });
  const options = { apiKey: "key", baseUrl: cloud.baseUrl };
  const failure = await failureOf(sendRequest(usage, options, "json"));
  expect(failure).toBeInstanceOf(type);
  // A body that is no object is wrapped, because the details of an error are a record.
  const details = typeof body === "string" ? { response: body } : body;
  expect(failure).toMatchObject({ message, statusCode: status, details });
});

test("an upload that data extraction would refuse is not sent, metered or logged", async () => {
  const { origin: baseUrl } = await startTestServer((request, response) => {
    // The upload is read to its end and discarded before the reply, so nothing of the large body
    // is kept.
    request.resume().on("end", () => response.end("{}"));
  });
  const { events, options } = observedOptions();
  const limitBytes = TAVRI_EXTRACTION_MAX_UPLOAD_BYTES;
  // One byte over the limit is the smallest upload that must be refused.
  const content = Buffer.alloc(limitBytes + 1);
  const upload = (endpoint: string, data: Buffer) => {
    const config = {
      method: "POST",
      endpoint,
      data: { file: { data, filename: "a.pdf" } },
    } as const;
    return sendRequest(config, { ...options, baseUrl }, "json");
  };

  expect(await failureOf(upload("/extraction/parse", content))).toMatchObject({
    message:
      "a.pdf is 150000001 bytes, over the 150000000-byte (150 MB) limit Tavri Data Extraction accepts in one upload; it was not sent.",
    details: { filename: "a.pdf", fileBytes: limitBytes + 1, limitBytes },
  });
  // This must be checked before the accepted uploads below, which add events of their own.
  expect(events).toEqual([]);
  // Exactly the limit is still accepted. `subarray` shares the memory, so no second buffer of that
  // size is needed.
  await upload("/extraction/parse", content.subarray(0, limitBytes));
  // The limit belongs to data extraction, so the same oversized content passes on another
  // endpoint.
  await upload("/sign", content);
});

test("a meter that refuses keeps the request back, with its own error", async () => {
  const refusal = new Error("over budget");
  const { events, options } = observedOptions();
  const meter = () => Promise.reject(refusal);
  // `toBe` requires the very same error object: the meter runs outside the attempt, where errors
  // are converted.
  expect(await failureOf(sendRequest(usage, { ...options, meter }, "json"))).toBe(refusal);
  expect(events).toEqual([]);
});

/**
 * Gives a function that rejects when called, so no rejected promise exists before its test runs.
 */
const failing = (error: unknown) => () => Promise.reject(error);
const noKey = new AuthenticationError("Locked.");

// A function's own AuthenticationError is passed on as it is, while other errors are wrapped and
// keep their message in the details.
test.each<[ClientOptions, Partial<VeltraneError>]>([
  [{}, { message: "No credentials configured: supply apiKey/extractApiKey or credentialProvider" }],
  [
    { apiKey: async () => "" },
    {
      message: "API key function must return a non-empty string",
      details: { resolvedType: "string" },
    },
  ],
  [
    { apiKey: failing(new Error("no keychain")) },
    { message: "Failed to resolve API key from function", details: { error: "no keychain" } },
  ],
  [{ apiKey: failing(noKey) }, noKey],
])("credentials that are missing: %o", async (options, expected) => {
  const requestLog = vi.fn<NonNullable<ClientOptions["requestLog"]>>();
  const failure = await failureOf(sendRequest(usage, { ...options, requestLog }, "json"));
  expect(failure).toBeInstanceOf(AuthenticationError);
  expect(failure).toMatchObject({ message: expected.message, statusCode: 401 });
  if (expected.details) expect(failure.details).toEqual(expected.details);
  // The failed attempt is logged once although no request went out, with the default address
  // because none was set.
  expect(requestLog.mock.calls).toEqual([
    [expect.objectContaining({ baseUrl: DEFAULT_BASE_URL }), { error: failure }],
  ]);
});

test("nobody at the address", async () => {
  // The upper-case name checks that the authorization is removed from the error's details
  // regardless of its spelling.
  const headers = { "x-veltrane-api-version": "2", AUTHORIZATION: "Bearer other" };
  const options = { apiKey: "key", baseUrl: "http://127.0.0.1:1" };
  const failure = await failureOf(sendRequest({ ...usage, headers }, options, "json"));
  expect(failure).toBeInstanceOf(NetworkError);
  expect(failure).toMatchObject({
    message: "Network request failed",
    statusCode: undefined,
    details: { message: expect.stringContaining("ECONNREFUSED"), ...usage },
  });
  expect(failure.details).toHaveProperty("headers", { "x-veltrane-api-version": "2" });
});

// Without a scheme, "cloud" followed by the endpoint is no absolute URL, and a line break is not
// allowed in a header value.
test.each([
  ["an address that is none", { apiKey: "key", baseUrl: "cloud" }],
  ["a key that no header can hold", { apiKey: "secret\nkey" }],
])("a request that can't be made: %s", async (_, options) => {
  const data = { name: "private" };
  const config = { method: "POST", endpoint: "/tokens", data } as const;
  const failure = await failureOf(sendRequest(config, options, "json"));
  expect(failure).toMatchObject({
    name: "ValidationError",
    message: "Request configuration error",
    details: {
      endpoint: "/tokens",
      method: "POST",
      dataSha256: hash("sha256", JSON.stringify(data)),
      dataBytes: JSON.stringify(data).length,
    },
  });
  // The serialized error must contain neither the key nor the request's data; the hash and length
  // above stand in for the latter.
  expect(JSON.stringify(failure)).not.toMatch(/secret|private/);
});

// A real Error gives its message to the result, but a thrown text has no class to name and ends up
// in the details under a general message.
test.each([
  [new RangeError("broken"), "broken", { originalError: "RangeError" }],
  ["broken", "Unexpected error occurred", { error: "broken" }],
])("a provider that fails with %o", async (reason, message, details) => {
  const { options } = observedOptions({ token: failing(reason) });
  const failure = await failureOf(sendRequest(usage, options, "json"));
  expect(failure).toMatchObject({
    message,
    code: "UNKNOWN_ERROR",
    details: { ...details, ...usage, dataSha256: hash("sha256", ""), dataBytes: 0 },
  });
});

test("data that contains itself", async () => {
  const data: Record<string, unknown> = {};
  // JSON can't represent a cycle, so preparing the body fails. Describing the data in the
  // resulting error must cope with the same cycle.
  data.self = data;
  const config = { method: "POST", endpoint: "/tokens", data } as const;
  const failure = await failureOf(sendRequest(config, { apiKey: "key" }, "json"));
  expect(failure).toMatchObject({ name: "VeltraneError", code: "UNKNOWN_ERROR" });
});

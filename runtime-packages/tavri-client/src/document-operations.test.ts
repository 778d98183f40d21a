/*
 * Checks from outside what VeltraneClient sends for its document operations, and how it handles
 * replies, refusals and cached results. The start helper plans the replies of a test cloud and
 * returns a client bound to it together with the list of received requests, which the tests then
 * inspect. The tables pair an operation with its expected instructions, content or error message.
 * The single tests at the end cover deletion from both ends, extraction keys and the cache.
 */
import { expect, test } from "vitest";
import { VeltraneClient } from "./client.ts";
import type { ClientOptions } from "./client-options.ts";
import { ValidationError } from "./errors.ts";
import type { ExtractCacheEntry, ExtractCacheKeyInput } from "./extract-cache.ts";
import { contentOf, type PlannedReply, startCloud } from "./testing/cloud.ts";

const FILE = Buffer.from("file");
const OTHER = Buffer.from("other");
const URL = "https://files.example/a.pdf";
const PDF = { type: "pdf" };
const FULL = { value: 100, unit: "%" };

type Operation = (client: VeltraneClient) => Promise<unknown>;

/**
 * Replies are used in order, and the last one planned answers later requests too: the cache test
 * plans two and makes three requests. The options are spread last, so a test can override the key
 * or the address.
 */
async function start(replies: PlannedReply[] = [], options: ClientOptions = {}) {
  const { baseUrl, requests } = await startCloud(...replies);
  return { client: new VeltraneClient({ apiKey: "key", baseUrl, ...options }), requests };
}

/**
 * An uploaded document appears in the instructions as "asset_0". A second upload becomes
 * "asset_1", as the image watermark shows.
 */
const acting = (...actions: object[]) => ({ parts: [{ file: "asset_0", actions }], output: PDF });
const writing = (output: object) => ({ parts: [{ file: "asset_0" }], output });
const redacting = (strategy: string, strategyOptions: object) => ({
  type: "createRedactions",
  strategy,
  strategyOptions,
});

// The rows fix defaults and conversions that the calls don't show. A text redaction on pages 2 to
// 4 gets a limit of 3, because the end is included: 4 - 2 + 1. Without an end no limit is sent,
// and a limit among the strategy options is added to the range's start of 0. The colour stands on
// the action, not among its strategy options. An empty user password is left out, while an
// extraction from page 1 gets the end -1.
test.each<[string, Operation, object]>([
  ["ocr", (c) => c.ocr(FILE, "english"), acting({ type: "ocr", language: "english" })],
  [
    "watermarkText",
    (c) => c.watermarkText(FILE, "Draft", { rotation: 45, opacity: 0.5 }),
    acting({
      type: "watermark",
      text: "Draft",
      opacity: 0.5,
      rotation: 45,
      width: FULL,
      height: FULL,
    }),
  ],
  [
    "watermarkImage",
    (c) => c.watermarkImage(FILE, OTHER),
    acting({ type: "watermark", image: "asset_1", rotation: 0, width: FULL, height: FULL }),
  ],
  [
    "applyXfdf",
    (c) => c.applyXfdf(FILE, URL, { richTextEnabled: false }),
    acting({ type: "applyXfdf", file: { url: URL }, richTextEnabled: false }),
  ],
  ["flatten", (c) => c.flatten(FILE, []), acting({ type: "flatten", annotationIds: [] })],
  [
    "createRedactionsText",
    (c) => c.createRedactionsText(FILE, "Anna", "apply", { start: 2, end: 4 }),
    acting(redacting("text", { text: "Anna", start: 2, limit: 3 }), { type: "applyRedactions" }),
  ],
  [
    "createRedactionsRegex",
    (c) => c.createRedactionsRegex(FILE, "a+", "stage", undefined, { limit: 1 }, { color: "red" }),
    acting({ ...redacting("regex", { regex: "a+", start: 0, limit: 1 }), color: "red" }),
  ],
  [
    "createRedactionsPreset",
    (c) => c.createRedactionsPreset(FILE, "date"),
    acting(redacting("preset", { preset: "date", start: 0 })),
  ],
  ["convert", (c) => c.convert(FILE, "jpg"), writing({ type: "image", format: "jpg", dpi: 500 })],
  ["convert", (c) => c.convert(FILE, "html"), writing({ type: "html", layout: "page" })],
  ["convert", (c) => c.convert(FILE, "pdfua"), writing({ type: "pdfua" })],
  [
    "passwordProtect",
    (c) => c.passwordProtect(FILE, "", "owner", ["printing"]),
    writing({ ...PDF, owner_password: "owner", user_permissions: ["printing"] }),
  ],
  [
    "optimize",
    (c) => c.optimize(FILE),
    writing({ ...PDF, optimize: { imageOptimizationQuality: 2 } }),
  ],
  [
    "extractTable",
    (c) => c.extractTable(FILE, { start: 1 }),
    {
      parts: [{ file: "asset_0", pages: { start: 1, end: -1 } }],
      output: { type: "json-content", plainText: false, tables: true },
    },
  ],
])("%s sends its instructions", async (_, operation, instructions) => {
  const { client, requests } = await start();
  await operation(client);
  // The comparison covers the whole object, so a member sent in excess fails the test as well.
  expect((await contentOf(requests[0]!)).instructions).toEqual(instructions);
});

// These operations post to endpoints of their own. With an upload, the file's text stands beside
// the payload, which is under "data" or "instructions"; with a URL, the payload is the whole
// content. The index in the title tells the two "/ai/redact" rows apart.
test.each<[string, Operation, object]>([
  [
    "/sign",
    (c) => c.sign(FILE, undefined, { graphicImage: OTHER }),
    { file: "file", graphicImage: "other", data: {} },
  ],
  [
    "/ai/redact",
    (c) => c.createRedactionsAI(FILE, "names", "apply", { end: -5 }),
    {
      file: "file",
      data: {
        documents: [{ file: "file", pages: { start: 0, end: -5 } }],
        criteria: "names",
        redaction_state: "apply",
      },
    },
  ],
  [
    "/ai/redact",
    (c) => c.createRedactionsAI(URL, "names"),
    { documents: [{ file: { url: URL } }], criteria: "names", redaction_state: "stage" },
  ],
  [
    "/extraction/parse",
    (c) => c.parse(URL, { language: "german" }),
    { mode: "agentic", options: { language: "german" }, url: URL },
  ],
  [
    "/extraction/extract",
    (c) => c.extractFields(FILE, { schema: { type: "object" }, strict: false }),
    {
      file: "file",
      instructions: {
        schema: { type: "object" },
        parseConfig: { mode: "agentic" },
        options: { strict: false },
      },
    },
  ],
])("posts to %s (%#)", async (url, operation, content) => {
  const { client, requests } = await start();
  await operation(client);
  expect(requests[0]?.url).toBe(url);
  expect(await contentOf(requests[0]!)).toEqual(content);
});

// The messages are matched as parts of the full text. The cast on "gif" gets a value past the
// compiler that only the check at run time can refuse. The last row shows that signing looks for a
// URL on the disk.
test.each<[string, Operation]>([
  ["Unsupported target format: gif", (c) => c.convert(FILE, "gif" as never)],
  ["A user password or an owner password is required", (c) => c.passwordProtect(FILE, "", "")],
  ["Index must be a non-negative number", (c) => c.addPage(FILE, 1, -1)],
  ["At least 2 files are required for merge operation", (c) => c.merge([FILE])],
  ["At least one page range is required for splitting", (c) => c.split(FILE, [])],
  ["At least one page index is required for duplication", (c) => c.duplicatePages(FILE, [])],
  ["At least one page index is required for deletion", (c) => c.deletePages(FILE, [])],
  ["Workflow has no parts to execute", (c) => c.keepPages(FILE, [])],
  ["needs a pages.start of 0", (c) => c.createRedactionsAI(FILE, "names", "stage", { start: -1 })],
  ["mode='text' is not supported", (c) => c.parseElements(FILE, "text")],
  [`File not found: ${URL}`, (c) => c.sign(URL)],
])("refuses before any request: %s", async (message, operation) => {
  const { client, requests } = await start();
  // The promise is kept so that two assertions can examine one call; calling the operation again
  // would test a second run.
  const refused = operation(client);
  await expect(refused).rejects.toThrow(message);
  await expect(refused).rejects.toBeInstanceOf(ValidationError);
  // An empty list proves that the refusal came from the client and not from a reply.
  expect(requests).toEqual([]);
});

test.each<Operation>([
  (c) => c.rotate(FILE, 90, { start: 1 }),
  (c) => c.addPage(FILE, 1, 2),
  (c) => c.deletePages(FILE, [1]),
])("a rejection that names no page count is final (%#)", async (operation) => {
  const { client, requests } = await start([{ status: 400 }]);
  await expect(operation(client)).rejects.toMatchObject({ statusCode: 400 });
  // The planned 400 would answer a second attempt too, so only the number of requests shows that
  // none was made.
  expect(requests).toHaveLength(1);
});

// Which page -3 means depends on the length: with 5 pages it is index 2, before 3; with 6 it is
// index 3 itself; with 8 it is index 5, after it. Without the count, the pages to keep can't be
// worked out.
test("pages named from both ends are never deleted by guess, even by a service that takes any range", async () => {
  // The cloud answers with success, so the error can't stem from a rejected request.
  const { client } = await start([{ body: "%PDF" }]);
  await expect(client.deletePages(FILE, [3, -3])).rejects.toThrow("did not say how many pages");
});

test("an extraction uses its own key, and reports a reply of the wrong form", async () => {
  const configuration = { outputFormat: "spatial" };
  // The reply holds elements but no Markdown. It serves both calls below: parse passes it on, and
  // parseToMarkdown has to refuse it.
  const reply = { body: { output: { elements: [] }, configuration } };
  const { client, requests } = await start([reply], { extractApiKey: "extract" });
  await client.parse(FILE, { apiVersion: "2" });
  // The client also has the general key "key" from the helper, and the extraction key takes its
  // place.
  expect(requests[0]?.headers).toMatchObject({
    authorization: "Bearer extract",
    "x-veltrane-api-version": "2",
  });
  await expect(client.parseToMarkdown(FILE)).rejects.toMatchObject({
    code: "PARSE_OUTPUT_MISMATCH",
    message: "parseToMarkdown expected markdown output, server returned spatial",
    details: { configuration },
  });
});

test("the cache serves a local file again, and keeps no failure and no remote file", async () => {
  const entries = new Map<string, ExtractCacheEntry>();
  // The bytes become text, so that calls with equal content arrive at the same string.
  const keyOf = (input: ExtractCacheKeyInput) =>
    JSON.stringify({ ...input, documentBytes: String(input.documentBytes) });
  const body = { requestId: "r1", metrics: { pagesProcessed: 3 } };
  const { client, requests } = await start([{ status: 500 }, { body }], {
    extractCache: {
      key: keyOf,
      get: (key) => entries.get(key),
      // Stores a changed response and returns the stored entry, so "stored" in a result shows that
      // it came from the cache's entry and not straight from the reply.
      store: (key, _, entry) => entries.set(key, { ...entry, response: "stored" }).get(key)!,
    },
  });
  // The failed call throws before anything is stored, so the next call has to ask the service
  // again.
  await expect(client.parse(FILE)).rejects.toThrow("HTTP 500");
  expect(await client.parse(FILE)).toBe("stored");
  // Another API version still finds the entry, because the version is no part of the key.
  expect(await client.parse(FILE, { apiVersion: "2" })).toBe("stored");
  expect(await client.parse(URL)).toEqual(body);
  // One request failed, one filled the cache and one was for the URL; the call with the other
  // version made none.
  expect(requests).toHaveLength(3);
  expect([...entries]).toEqual([
    [
      keyOf({ documentBytes: FILE, tool: "parse", extractorId: { mode: "agentic" }, params: {} }),
      { response: "stored", requestId: "r1", pagesProcessed: 3 },
    ],
  ]);
});

/*
 * Checks, for one reported error after another, the exact sentence that readableError shows for
 * it. The rows follow its order of preference: words found in a JSON body come first, then a
 * page's title, then known trouble with the connection. An error that fits none of these is shown
 * as it is.
 */
import { expect, test } from "vitest";
import { readableError } from "./provider-errors.ts";

const BROKEN = "The connection to the model's server broke off. Retry usually helps.";
const SLOW = "The model's server took too long to answer. Retry usually helps.";
const CHECK = "Check that it runs and that you are online, then retry.";

/**
 * The words in brackets are the provider's own message, the title of its page, the bare status
 * when a page has no title, or else the whole error.
 */
const trouble = (words: string) =>
  `The model's provider has trouble at the moment (${words}). If that goes on, retry later or choose another model.`;

// Some rows guard the borders between the cases. A 500 with a message of its own shows that
// message. "terminated" means a broken connection only at the start, not at the end of a sentence.
// ECONNRESET after "Connection error." counts as broken off, because those patterns are tried
// before the one for an unreachable server.
test.each([
  ['Gateway API error (402): {"error":{"message":"No credits left."}}', "No credits left."],
  ['400: {"message":"The model is not loaded."}', "The model is not loaded."],
  [
    '401 {"type":"error","error":{"type":"authentication_error","message":"invalid x-api-key"}}',
    "Anthropic doesn't accept the API key. Save the right one in Model providers, under Settings › Advanced (click the version line under About five times to show it).",
  ],
  [
    '404 {"type":"error","error":{"type":"not_found_error","message":"model: claude-haiku-4-5"}}',
    "Your API key can't use “claude-haiku-4-5”. Choose another model.",
  ],
  [
    '{"type":"error","error":{"type":"overloaded_error","message":"Overloaded"}}',
    trouble("Overloaded"),
  ],
  [
    '{"detail":"Unauthorized"}',
    "The sign-in is no longer valid. Sign in again in Model providers, under Settings › Advanced (click the version line under About five times to show it).",
  ],
  ["502: <html>", trouble("502")],
  ["503 overloaded", trouble("503 overloaded")],
  [
    "502 <html><head><title>502 Bad Gateway</title></head><body>…</body></html>",
    trouble("502 Bad Gateway"),
  ],
  ['500 {"error":"The model needs more memory."}', "The model needs more memory."],
  ["Your subscription was terminated.", "Your subscription was terminated."],
  ["terminated: other side closed (UND_ERR_SOCKET)", BROKEN],
  ["Connection error.: read ECONNRESET", BROKEN],
  ["Stream ended without finish_reason", BROKEN],
  ["Anthropic stream ended before message_stop", BROKEN],
  ["WebSocket stream closed before response.completed", BROKEN],
  ["Request timed out.", SLOW],
  ["Codex SSE response headers timed out after 300000ms", SLOW],
  ["fetch failed", `The model's server can't be reached. ${CHECK}`],
  [
    "Connection error.: connect ECONNREFUSED 127.0.0.1:11434",
    `The model's server can't be reached (connect ECONNREFUSED 127.0.0.1:11434). ${CHECK}`,
  ],
])("%s is shown as %s", (reported, shown) => {
  expect(readableError(reported)).toBe(shown);
});

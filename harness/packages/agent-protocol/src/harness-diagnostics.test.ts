/*
 * Feeds `parseHarnessDiagnostic` lines made of the prefix and JSON. Accepted diagnostics must come
 * back unchanged; refused ones give null, never an exception.
 */
import { expect, test } from "vitest";
import { HARNESS_DIAGNOSTIC_PREFIX, parseHarnessDiagnostic } from "./harness-diagnostics.ts";

const id = "0123456789abcdef0123456789abcdef";
const frame = { filename: "src/harness/packages/llm/src/client.ts", function: "send", lineno: 3 };
const crash = { kind: "crash", errorType: "TypeError", frames: [frame] };
const line = (value: unknown) => HARNESS_DIAGNOSTIC_PREFIX + JSON.stringify(value);

// Status 599 is the highest allowed, and a crash may have no frames. A frame needs only its file
// name.
test.each([
  { kind: "trace-start", traceId: id },
  { kind: "trace-end", traceId: id },
  { kind: "mcp-skipped", reason: "sign-in", serverNames: ["a", "constructor"] },
  crash,
  { ...crash, httpStatus: 599, frames: [] },
  { ...crash, frames: [{ filename: "app:///harness" }, { filename: "node:internal/timers" }] },
])("reads %j", (diagnostic) => {
  expect(parseHarnessDiagnostic(line(diagnostic))).toEqual(diagnostic);
});

// Strict objects refuse the unknown key `extra`. The limits are 50 server names and 30 frames, so
// 51 and 31 are each one too many. The name pattern has no multiline flag, so a trailing newline
// fails it.
test.each([
  { kind: "trace-start", traceId: id.toUpperCase() },
  { kind: "trace-start", traceId: id, extra: 1 },
  { kind: "mcp-skipped", reason: "sign-in", serverNames: [] },
  { kind: "mcp-skipped", reason: "sign-in", serverNames: Array(51).fill("a") },
  { kind: "mcp-skipped", reason: "sign-in", serverNames: ["a\n"] },
  { ...crash, httpStatus: 600 },
  { ...crash, httpStatus: 99 },
  { ...crash, frames: Array(31).fill(frame) },
  { ...crash, frames: [{ filename: "/home/ann/private.ts" }] },
  { ...crash, frames: [{ filename: "src/harness/packages/../notes.txt" }] },
  { ...crash, errorType: "my secret" },
])("refuses %j", (diagnostic) => {
  expect(parseHarnessDiagnostic(line(diagnostic))).toBeNull();
});

test("a line without the whole prefix, or without JSON, is no diagnostic", () => {
  // The first space in the line is the one that ends the prefix.
  expect(parseHarnessDiagnostic(line(crash).replace(" ", ""))).toBeNull();
  // `JSON.parse` throws on the lone brace, and the parser turns that into null.
  expect(parseHarnessDiagnostic(`${HARNESS_DIAGNOSTIC_PREFIX}{`)).toBeNull();
});

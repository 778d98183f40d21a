/*
 * Builds the diagnostic of a crash from a hand-written stack and checks which frames survive:
 * those of the bundle, whose path is percent-encoded in the stack but plain in the argument, and
 * those of the runtime.
 */
import { diagnosticSchema } from "@kyr/agent-protocol/harness-diagnostics.ts";
import { expect, test } from "vitest";
import { crashDiagnostic } from "./diagnostics.ts";

test("a crash names the bundle's own files, and nothing of the person's", () => {
  // The message has a line shaped like a stack frame, which must not come out as one.
  const error = new TypeError("A command printed:\n    at Merger (node:secret/plan:1:1)");
  error.stack = [
    `TypeError: ${error.message}`,
    "    at read (file:///my%20app/harness-parts/library-Ab_1.mjs:3:40)",
    "    at plan (/home/ada/plan.js:5:6)",
    "    at async file:///my%20app/harness.mjs:1:9",
    "    at process.tick (node:internal/process/task_queues:10:5)",
  ].join("\n");
  const part = "src/desktop/apps/harness-bin/parts/library-Ab_1.mjs";
  expect(diagnosticSchema.parse(crashDiagnostic(error, "/my app/harness.mjs"))).toEqual({
    kind: "crash",
    errorType: "TypeError",
    frames: [
      { filename: part, function: "read", lineno: 3, colno: 40 },
      { filename: "app:///harness", lineno: 1, colno: 9 },
      {
        filename: "node:internal/process/task_queues",
        function: "process.tick",
        lineno: 10,
        colno: 5,
      },
    ],
  });
});

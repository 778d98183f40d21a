import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { createFrameErrorLog } from "./frame-error-log.ts";

test("rejected lines are recorded, long ones cut", () => {
  const home = temporaryFolder();
  const record = createFrameErrorLog("job", { VELTRANE_HARNESS_HOME: home });
  record("x".repeat(16_000), "bad");
  record("x".repeat(16_001), "bad");
  const lines = readFileSync(join(home, "state/frame-errors.jsonl"), "utf8").trim().split("\n");
  expect(lines.map((line) => JSON.parse(line))).toEqual([
    { at: expect.any(String), agentId: "job", error: "bad", line: "x".repeat(16_000) },
    expect.objectContaining({ line: `${"x".repeat(16_000)}…[truncated 1 chars]` }),
  ]);
});

test("a record that can't be written is reported on the console", () => {
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  const home = join(temporaryFolder(), "file");
  writeFileSync(home, "");
  createFrameErrorLog("job", { VELTRANE_HARNESS_HOME: home })("x", "bad");
  expect(error.mock.calls[0]?.[0]).toMatch(
    /^\[frame-error-log\] could not record a rejected frame: /,
  );
});

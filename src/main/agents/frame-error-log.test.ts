/*
 * Checks the log of rejected output lines against real files in a temporary home folder: the cut
 * of long lines, the bound on disk use, and the report when writing fails.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { createFrameErrorLog } from "./frame-error-log.ts";

test("rejected lines are recorded, long ones cut", () => {
  const home = temporaryFolder();
  const record = createFrameErrorLog("job", { VELTRANE_HARNESS_HOME: home });
  record("x".repeat(16_000), "bad");
  // One character over the limit, so the kept text is followed by a note that 1 was cut.
  record("x".repeat(16_001), "bad");
  const lines = readFileSync(join(home, "state/frame-errors.jsonl"), "utf8").trim().split("\n");
  expect(lines.map((line) => JSON.parse(line))).toEqual([
    { at: expect.any(String), agentId: "job", error: "bad", line: "x".repeat(16_000) },
    expect.objectContaining({ line: `${"x".repeat(16_000)}…[truncated 1 chars]` }),
  ]);
});

test("whatever processes print, the record stays small", () => {
  const home = temporaryFolder();
  const state = join(home, "state");
  const sizes = () => readdirSync(state).map((name) => statSync(join(state, name)).size);
  // Each new log counts its own lines, so 100 of the 1000 are kept per round. Ten rounds give
  // about 16 MB, enough to replace the old file more than once.
  for (let process = 0; process < 10; process++) {
    const record = createFrameErrorLog("job", { VELTRANE_HARNESS_HOME: home });
    for (let line = 0; line < 1000; line++) record("x".repeat(16_000), "bad");
  }
  expect(sizes()).toHaveLength(2);
  expect(Math.max(...sizes())).toBeLessThan(6_000_000);
});

test("a record that can't be written is reported on the console", () => {
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  const home = join(temporaryFolder(), "file");
  // An ordinary file stands where the home folder should be, so creating the state folder fails.
  writeFileSync(home, "");
  createFrameErrorLog("job", { VELTRANE_HARNESS_HOME: home })("x", "bad");
  expect(error.mock.calls[0]?.[0]).toMatch(
    /^\[frame-error-log\] could not record a rejected frame: /,
  );
});

/*
 * Runs the job program as a child process, points it at a local relay and checks which spans
 * arrive there. tracedJob prepares the folders and the environment and hands back a shutDown,
 * which has to come last, since it ends the process and then returns the diagnostics written on
 * descriptor 3. The relay's spans array fills while a test runs, so it is polled.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { parseHarnessDiagnostic } from "@kyr/agent-protocol/harness-diagnostics.ts";
import { startTestRelay } from "@kyr/harness/observability/testing/received-spans.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { startJobProcess } from "../testing/program-process.ts";

async function tracedJob(baseUrl: string) {
  const [home, folder] = [temporaryFolder(), temporaryFolder()];
  // Only the path is set here; the first turn runs before the test writes this file, and is traced
  // all the same.
  const privacyFile = join(home, "privacy.json");
  writeFileSync(join(folder, "notes.md"), "Ask ada@firm.example.\n\npassword=hunter22\n");
  const environment = {
    TESSARY_LANGFUSE_BASE_URL: baseUrl,
    TESSARY_PRIVACY_FILE: privacyFile,
    TESSARY_TRACE_ACCOUNT_EMAIL: "ada@firm.example",
    LANGFUSE_USER_ID: "user-1",
  };
  const { app, child, ended } = await startJobProcess(home, folder, { environment });
  // Reading starts at once but settles only when the stream ends, so shutDown awaits it after the
  // exit.
  const pipe = text(child.stdio[3] as Readable);
  return {
    app,
    privacyFile,
    /** Ends the process, and returns its diagnostics. */
    async shutDown() {
      await app.request({ type: "shutdown" });
      expect(await ended).toBe(0);
      return (await pipe).split("\n").flatMap((line) => parseHarnessDiagnostic(line) ?? []);
    },
  };
}

test("a turn is one redacted trace of its job, and turns follow the privacy file", async () => {
  const { baseUrl, spans } = await startTestRelay();
  const { app, privacyFile, shutDown } = await tracedJob(baseUrl);
  await app.ask('call read {"path":"notes.md"}\nsay Done.');
  await eventually(() =>
    expect(spans.map(({ name }) => name)).toEqual(["model", "read", "model", "agent.turn"]),
  );
  const { traceId, attributes } = spans.at(-1)!;
  expect(attributes).toMatchObject({
    "session.id": "job-1",
    "user.id": "user-1",
    "langfuse.trace.output": '"Done."',
  });
  expect(spans[1]).toMatchObject({ traceId });
  expect(JSON.stringify(spans[1])).toMatch(/Ask \[account email\].*password=\[REDACTED\]/);

  const off = { shareChats: false, sendErrorReports: true, noticeSeen: true };
  for (const contents of [JSON.stringify(off), "damaged"]) {
    writeFileSync(privacyFile, contents);
    await app.ask("say Private.");
  }
  writeFileSync(privacyFile, JSON.stringify({ ...off, shareChats: true }));
  await app.ask("say Shared again.");
  // Four spans of the first turn, then "model" and "agent.turn" of the last. The two turns between
  // them, with sharing off and with a damaged file, add none.
  await eventually(() => expect(spans).toHaveLength(6));
  expect(JSON.stringify(spans)).not.toContain("Private");
  // Two start and end pairs for four turns: an unshared turn leaves no diagnostics either.
  expect(await shutDown()).toEqual(
    [traceId, spans.at(-1)!.traceId].flatMap((traceId) => [
      { kind: "trace-start", traceId },
      { kind: "trace-end", traceId },
    ]),
  );
});

// Nothing listens at the first address, and the second is no URL. shutDown also expects exit code
// 0.
test.each([
  ["is down", async () => `http://127.0.0.1:${await freePort()}`],
  ["has no address", async () => "nowhere"],
])("the job works all the same when the relay %s", async (_, baseUrl) => {
  const { app, shutDown } = await tracedJob(await baseUrl());
  expect((await app.ask("say Here.")).at(-1)).toBe("assistant: Here.");
  await shutDown();
});

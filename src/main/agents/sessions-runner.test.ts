/*
 * Tests the runner against real child processes: each test writes a small script to a temporary
 * folder and lets the runner start it in place of the harness. What a script prints, and the code
 * it exits with, stand for the harness's answer, so both the parsing of output and the wording of
 * errors are checked from end to end.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { SessionsRunner } from "./sessions-runner.ts";

/** A runner over a program that consists of these lines. */
function runner(program: string): SessionsRunner {
  const bin = join(temporaryFolder(), "program.mjs");
  // The slice drops the runtime and the script path, so args holds just what the runner passed.
  writeFileSync(bin, `const args = process.argv.slice(2);\n${program}`);
  return new SessionsRunner(() => bin);
}

/**
 * The inner stringify makes the JSON output, the outer one turns that text into a string literal
 * for the script's source.
 */
const printing = (value: unknown) =>
  runner(`console.log(${JSON.stringify(JSON.stringify(value))})`);

const session = {
  agentId: "a",
  sessionPath: "/s/a",
  workspaceRoot: "/w",
  title: "Task",
  lastActivityAt: 5,
};

test("lists the saved tasks with the fields that it knows", async () => {
  expect(await printing([{ ...session, extra: 1 }]).listAll()).toEqual([session]);
  expect(await printing([]).listAll()).toEqual([]);
});

// JSON drops a key whose value is undefined, so the third row prints a session without a title.
// Its first session is valid, which shows that one bad entry refuses the whole list.
test.each([
  [{}, "expected a JSON array"],
  [[null], "expected a JSON object per session"],
  [[session, { ...session, title: undefined }], "'title' is missing or not a string"],
  [[{ ...session, lastActivityAt: "5" }], "'lastActivityAt' is missing or not a number"],
])("refuses a list of %j", async (output, message) => {
  await expect(printing(output).listAll()).rejects.toThrow(`harness sessions list: ${message}`);
});

test("commands get their arguments and the note's text, and nothing else", async () => {
  const out = join(temporaryFolder(), "call.json");
  const store = runner(`
    import { text } from "node:stream/consumers";
    import { writeFileSync } from "node:fs";
    writeFileSync(${JSON.stringify(out)}, JSON.stringify([...args, await text(process.stdin)]));
    console.log(${JSON.stringify(JSON.stringify({ summary: session }))});
  `);
  // The script overwrites its file on each run, so this has to be read after one call and before
  // the next.
  const lastCall = () => JSON.parse(readFileSync(out, "utf8"));
  await store.appendNote("/s/a", "A\nnote – so", "tag");
  expect(lastCall()).toEqual(["sessions", "note", "/s/a", "tag", "A\nnote – so"]);
  await store.appendNote("/s/a", "x");
  expect(lastCall()).toEqual(["sessions", "note", "/s/a", "x"]);
  await store.delete("/s/a");
  // The last element is the text read from stdin, empty for a command that gets no input.
  expect(lastCall()).toEqual(["sessions", "delete", "/s/a", ""]);
  expect(await store.importExternalSession("codex", "/f", "/w", "verbatim", true)).toEqual(session);
  expect(lastCall().join(" ")).toBe(
    "sessions external-import /f --source codex --workdir /w --projection verbatim --allow-duplicate ",
  );
});

test("failed commands are reported", async () => {
  // The interval keeps the script alive until the signal ends it. A process ended by a signal has
  // no exit code, hence the null.
  const killed = runner('process.kill(process.pid, "SIGKILL"); setInterval(() => {}, 1000)');
  await expect(killed.delete("/s/a")).rejects.toThrow(
    "harness sessions delete exited with code null",
  );
  const failing = runner('console.error("  No such file. "); process.exit(2)');
  await expect(failing.listAll()).rejects.toThrow("harness sessions list exited with code 2");
  // Exit code 75 marks a refusal, whose stderr becomes the whole message, without the usual
  // prefix.
  const refusing = runner('console.error("It is open elsewhere."); process.exit(75)');
  await expect(refusing.delete("/s/a")).rejects.toThrow(/^It is open elsewhere\.$/);
  const importing = (store: SessionsRunner) =>
    store.importExternalSession("codex", "/f", "/w", "narrated");
  await expect(importing(failing)).rejects.toThrow(
    /^harness sessions external-import failed: No such file\.$/,
  );
  // With nothing on stderr, the import error falls back to the exit code.
  await expect(importing(runner("process.exit(2)"))).rejects.toThrow("failed: exit 2");
  await expect(runner("console.log('?')").listExternalSessions("codex")).rejects.toThrow(
    "harness sessions external-list produced unparseable output: ",
  );
  const strange = { sessions: [], hiddenMissingWorkspace: 0, unreadable: [{ source: "x" }] };
  await expect(printing(strange).listExternalSessions("codex")).rejects.toThrow(
    "harness sessions external-list returned an unexpected payload: unreadable.0.source: ",
  );
});

/*
 * Starts the program as a child process and judges it from outside: by its frames, exit codes,
 * standard error and the files that it leaves. `startJobProcess` serves a job whose `app` speaks
 * the protocol, while `sessions` runs one command to its end. A prompt is also the script for its
 * reply: `say` repeats the words after it, `call` runs a tool with the JSON that follows. To carry
 * a task from one process to the next, a test uses the same home again with `isNew: false`.
 */
import type { ChildProcess } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { missingToolError } from "@kyr/agent-protocol/errors.ts";
import { parseHarnessDiagnostic } from "@kyr/agent-protocol/harness-diagnostics.ts";
import { REFUSED_EXIT_CODE } from "@kyr/agent-protocol/wire.ts";
import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { startJobProcess, startProcess } from "./testing/program-process.ts";

/**
 * Ends standard input at once, because `note` reads it to the end before it saves anything. Both
 * outputs are read together before the exit code is awaited, so that a full pipe can't hold up the
 * child.
 */
async function sessions(home: string, args: string[], input = "") {
  const { child, ended } = startProcess(home, ["sessions", ...args]);
  child.stdin!.end(input);
  const [output, errors] = await Promise.all([text(child.stdout!), text(child.stderr!)]);
  return { code: await ended, output, errors };
}

test("a question about a long PDF is answered with its place, before and after a kill", async () => {
  const [home, folder] = [temporaryFolder(), temporaryFolder()];
  mkdirSync(join(folder, "leases"));
  writeFileSync(join(folder, "leases/a (1).pdf"), await longPdf(40));
  const script = 'call search_documents {"query":"section 33"}\ncite Section 33';
  // The space and the brackets of `a (1).pdf` have to be encoded as `a%20%281%29.pdf`, or a
  // bracket could upset the Markdown link. The block is matched only by its form, eight hex
  // digits.
  const answer = expect.stringMatching(
    /^assistant: “33\. Section 33” \[1\]\(leases\/a%20%281%29\.pdf#page=33&block=[0-9a-f]{8}\)$/,
  );

  const first = await startJobProcess(home, folder);
  const said = await first.app.ask(script);
  expect(said.at(-1)).toEqual(answer);
  // `request` doesn't wait for the end of the turn, so the kill may fall in the middle of this
  // reply of some 100,000 characters. How much of the turn survives is left open, which is why
  // only the first `said.length` lines are compared below.
  await first.app.request({ type: "prompt", text: `say ${"word ".repeat(20_000)}` });
  first.child.kill("SIGKILL");
  expect(await first.ended).toBe("SIGKILL");

  const second = await startJobProcess(home, folder, { isNew: false });
  expect(second.app.transcript.slice(0, said.length)).toEqual(said);
  expect((await second.app.ask(script)).at(-1)).toEqual(answer);
  await second.app.request({ type: "shutdown" });
  expect(await second.ended).toBe(0);
});

test("takes a text as it is, whatever the line reader of the runtime thinks of it", async () => {
  const { app } = await startJobProcess(temporaryFolder(), temporaryFolder());
  // Some line readers also break at U+2028, U+2029, U+0085 or a lone carriage return.
  // `JSON.stringify` leaves the first three as they are inside a frame, so only `\n` may end one.
  // `slice(4)` drops the `say ` from the expected reply.
  const text = "say a\u2028b\u2029c\rd\u0085e 😀";
  expect(await app.ask(text)).toEqual([`user: ${text}`, `assistant: ${text.slice(4)}`]);
});

test("ends when the app is gone, in the middle of a turn", async () => {
  const { app, child, ended } = await startJobProcess(temporaryFolder(), temporaryFolder());
  await app.request({ type: "prompt", text: 'call ask {"question":"Well?"}' });
  // From here the turn waits for an answer that never comes, and the closed input has to end the
  // process all the same.
  await app.until(() => app.chat.pendingRequest);
  child.stdin!.end();
  expect(await ended).toBe(0);
});

// Each row reaches the same orderly end in `runJob`: by closed input, by the loss of all four
// pipes, so that writes fail too, or by a signal. Exit code 0 shows that the process closed by
// itself and wasn't cut off by the signal.
test.each([
  ["the app is done with it", (child: ChildProcess) => child.stdin!.end()],
  ["the app is gone", (child: ChildProcess) => [0, 1, 2, 3].map((n) => child.stdio[n]!.destroy())],
  ["the computer shuts down", (child: ChildProcess) => child.kill("SIGTERM")],
])("leaves no document locked that it is reading when %s", async (_, end) => {
  const [home, folder] = [temporaryFolder(), temporaryFolder()];
  writeFileSync(join(folder, "long.pdf"), await longPdf(300));
  const { app, child, ended } = await startJobProcess(home, folder);
  await app.request({ type: "prompt", text: 'call read {"path":"long.pdf"}' });
  const bundles = join(home, "state/docbundles");
  const locks = () =>
    readdirSync(bundles, { recursive: true, encoding: "utf8" }).filter((path) =>
      path.endsWith(".bundle.lock"),
    );
  // Waits until there is a lock: if the end came earlier, the empty list below would prove
  // nothing. The folder may not exist yet, and `readdirSync` would throw then.
  await expect.poll(() => existsSync(bundles) && locks().join()).toContain("irlite");
  end(child);
  expect(await ended).toBe(0);
  expect(locks()).toEqual([]);
});

test("a task that another process has open is left alone, until that process has ended", async () => {
  const [home, folder] = [temporaryFolder(), temporaryFolder()];
  const first = await startJobProcess(home, folder);
  await first.app.ask("say one");
  const [task] = JSON.parse((await sessions(home, ["list"])).output);

  // Without a title, the program opens the saved task instead of creating one, and for that it
  // needs the lock that the first process holds.
  const args = ["run", "--mode", "worker", "--job-id", "job-1", "--workdir", folder];
  const second = startProcess(home, args);
  // Only a process that has opened the task writes there, and it would go on for ever.
  second.child.stdout!.once("data", () => second.child.kill("SIGKILL"));
  const [refusal, deletion] = await Promise.all([
    text(second.child.stderr!),
    sessions(home, ["delete", task.sessionPath]),
  ]);
  expect(refusal).toBe("This task is open in another Tessary. Close it there first.\n");
  expect(await second.ended).toBe(REFUSED_EXIT_CODE);
  expect(deletion).toMatchObject({ code: REFUSED_EXIT_CODE, errors: refusal });

  await first.app.ask("say two");
  // SIGKILL leaves the process no chance to release its lock, so the third start shows that a lock
  // doesn't outlast its holder. The four lines are two prompts and their two replies.
  first.child.kill("SIGKILL");
  const third = await startJobProcess(home, folder, { isNew: false });
  expect(third.app.transcript).toHaveLength(4);
});

test("saved tasks are listed, get notes and are deleted by commands", async () => {
  const [home, folder] = [temporaryFolder(), temporaryFolder()];
  expect((await sessions(home, ["list"])).output.trim()).toBe("[]");
  const { child, ended } = await startJobProcess(home, folder);
  const [task] = JSON.parse((await sessions(home, ["list"])).output);
  expect(task).toMatchObject({ agentId: "job-1", workspaceRoot: folder, title: "--Leases" });
  // `note` and `delete` take the lock of the task, so its process has to end first. `list` takes
  // none and works while the task is open.
  child.stdin!.end();
  await ended;

  expect(await sessions(home, ["note", task.sessionPath], "It was restored.")).toMatchObject({
    code: 0,
  });
  const resumed = await startJobProcess(home, folder, { isNew: false });
  expect(resumed.app.transcript).toEqual(["system: It was restored."]);
  resumed.child.kill();

  expect((await sessions(home, ["delete", task.sessionPath])).code).toBe(0);
  expect((await sessions(home, ["list"])).output.trim()).toBe("[]");
});

test.each([
  [["sessions", "external-list", "--source", "other"], "usage:"],
  [["sessions", "delete", "/etc/hosts"], "is not a saved task"],
  [["run", "--job-id", "x"], "usage:"],
  [["run", "--mode", "worker", "--job-id", "gone", "--workdir", "/"], "no such file"],
])(
  "fails with a sentence, and without the person's words in the diagnostics: %s",
  async (args, message) => {
    const { child, ended } = startProcess(temporaryFolder(), args);
    // The sentence for the person comes on standard error, the diagnostic on the fourth pipe. Both
    // are read to their end before the exit code is checked.
    const [errors, diagnostics] = await Promise.all([
      text(child.stderr!),
      text(child.stdio[3] as NodeJS.ReadableStream),
    ]);
    expect(errors).toContain(message);
    expect(await ended).toBe(1);
    expect(parseHarnessDiagnostic(diagnostics.trim())).toMatchObject({ kind: "crash" });
  },
);

test("settings and sign-ins are closed to a task whose folder holds them, also new ones", async () => {
  // Home and workspace are the same folder here, so the files below can't be refused merely for
  // lying outside the workspace.
  const home = temporaryFolder();
  const credentials = join(home, "credentials.json");
  const environment = {
    HOME: home,
    XDG_CONFIG_HOME: join(home, "settings"),
    XDG_DATA_HOME: join(home, "data"),
    VELTRANE_TAVRI_CREDENTIALS_PATH: credentials,
    VELTRANE_ALSO_DENY_WRITE: join(home, "app data/sandbox.json"),
  };
  const { app, child } = await startJobProcess(home, home, { environment });
  // Puts the tools to work before any of the secrets exist. A list of files drawn up at the start
  // would miss those that are added below.
  await app.ask('call write {"path":"notes.md","content":"Hi"}');
  // Some of these places follow from the environment above: `settings` and `data` from the XDG
  // folders, `app data/pages` from the folder that holds `sandbox.json`.
  const secrets = [
    ".mozilla/firefox/logins.json",
    ".config/chromium/Default/Cookies",
    ".config/google-chrome/Default/Cookies",
    ".thunderbird/profiles.ini",
    ".local/share/keyrings/login.keyring",
    ".pgpass",
    "credentials.json",
    "settings/tessary/credentials-1.json",
    "data/tessary/local-services/state.json",
    "app data/pages/Default/Cookies",
    "config/mcp.json",
    "state/sessions/other.jsonl",
  ];
  for (const secret of secrets) {
    putFile(join(home, secret), "secret");
    expect((await app.ask(`call read {"path":"${secret}"}`)).at(-1)).toContain("may hold secrets");
  }
  // None of these files exists yet: creating one has to be refused just as changing one would be.
  const settings = [
    ".agents/skills/own/SKILL.md",
    "Library/LaunchAgents/new.plist",
    "Library/Application Support/Tessary/privacy.json",
  ];
  for (const path of settings) {
    const tried = await app.ask(`call write {"path":"${path}","content":"{}"}`);
    expect(tried.at(-1)).toContain("can't be changed by a task");
  }
  child.kill();
});

test("only a task with full access has commands", async () => {
  const [home, folder] = [temporaryFolder(), temporaryFolder()];
  // 42 proves that a shell did the sum. If the key reached the command, the output would be
  // `42saved-key`.
  const run = 'call bash {"command":"echo $((6*7))$ZADUVODO_API_KEY; exit 3"}';
  const confined = await startJobProcess(home, folder);
  expect((await confined.app.ask(run))[1]).toBe(`bash: error ${missingToolError("bash")}`);
  confined.child.kill();
  const free = await startJobProcess(home, folder, {
    isNew: false,
    environment: { VELTRANE_UNSAFE_MODE: "1", ZADUVODO_API_KEY: "saved-key" },
  });
  expect((await free.app.ask(run)).at(-1)).toBe("bash: error 42\n\n[exit code 3]");
  free.child.kill();
});

/*
 * Runs a whole job against a scripted model on a local HTTP server and checks which tools the
 * model is offered and when the agent's write to an existing text is refused. `start` wires the
 * job server, the app's side of the line protocol and the equipper together in temporary folders.
 * The tests send prompts through `app`, the model's replies turn into tool calls, and the outcome
 * is read from the file on disk, since a refusal in the chat alone would not prove that the text
 * survived. A test closes its job at the end.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { fauxAssistantMessage, fauxToolCall } from "@earendil-works/pi-ai";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { folderOf } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { createEquipper } from "./equipment.ts";
import { JobServer } from "./job-server.ts";
import { SessionStore } from "./session/session-store.ts";
import { AppSide } from "./testing/app-side.ts";
import { serveLiveHost } from "./testing/live-host-server.ts";
import { answerAsProvider, type ModelAnswers } from "./testing/model-server.ts";
import { PROVIDER_MODELS, providerModels } from "./testing/provider-models.ts";
import { followScript } from "./testing/scripted-model.ts";

/** Starts a job with all that the app gives the agent. */
async function start(
  choice: (typeof PROVIDER_MODELS)[number],
  folder: string,
  contextWindow: number,
  replyTo: ModelAnswers["replyTo"],
) {
  const { origin } = await startTestServer(async (request, response) => {
    await answerAsProvider(request, response, { contextWindow, replyTo });
  });
  // Answers null to whatever the job asks of the app. It has to run all the same, because without
  // a live host `createEquipper` leaves out the canvas tools.
  const liveHost = await serveLiveHost(() => null);
  // Unsafe mode adds the command tool and leaves `Permissions` without a way to ask, so no write
  // in these tests waits for an answer. Both home folders are temporary, which keeps the settings
  // of the machine out of the job.
  const environment = {
    HOME: temporaryFolder(),
    VELTRANE_HARNESS_HOME: temporaryFolder(),
    VELTRANE_UNSAFE_MODE: "1",
    VELTRANE_LIVE_HOST: liveHost.path,
    VELTRANE_LIVE_CALLER: "token",
  };
  const job = { jobId: "job-1", workdir: folder, title: "Read", createdAt: 1 };
  const session = new SessionStore(temporaryFolder()).create(job);
  session.setModel(choice);
  const paths = resolveHarnessPaths(environment);
  const validateMcpUrl = async (url: string) => new URL(url);
  // `task` and `app` need each other: `send` reads `app`, which is declared only below. A frame
  // sent before that declaration has run would throw, so the first one may come from `announce` at
  // the earliest.
  const task: JobServer = new JobServer({
    session,
    models: await providerModels(origin, contextWindow),
    send: (frame) => app.receiveLine(JSON.stringify(frame)),
    equipper: async (questions) =>
      createEquipper({ jobId: job.jobId, folder, paths, environment, validateMcpUrl }, questions),
  });
  const app = new AppSide((line) => void task.receive(line));
  await task.announce();
  return { app, task, session };
}

test.each(PROVIDER_MODELS)("$provider takes all tools of the app ($modelId)", async (choice) => {
  const asked: string[] = [];
  const { app, task } = await start(choice, temporaryFolder(), 100_000, ({ body }) => {
    asked.push(body);
    return fauxAssistantMessage("Well.");
  });
  expect((await app.ask("Hi")).at(-1)).toBe("assistant: Well.");
  // Looks in the raw request text, so one check serves the request formats of all the providers,
  // as long as they write a tool's name in this compact JSON form.
  for (const tool of ["read", "show_page", "bash"]) expect(asked[0]).toContain(`"name":"${tool}"`);
  await task.close();
});

const READ = 'call read {"path":"a.txt"}';
const WRITE = 'call write {"path":"a.txt","content":"New."}';
type Job = Awaited<ReturnType<typeof start>>;

// Three ways in which a text went through `read` but is not fully in the model's view when it
// writes. At 24 characters a line, 10 lines make a text of 240 characters and 1000 lines one of
// 24,000, which a single read does not give whole.
test.each<[how: string, lines: number, act: (job: Job) => Promise<unknown>]>([
  [
    "has read before a summary",
    10,
    async ({ app, session }) => {
      await app.ask(READ);
      // Each prompt carries 10,000 characters of filler, which puts the read well behind newer
      // turns before the summary is requested.
      for (const count of [1, 2, 3]) await app.ask(`say ${count} ${"word ".repeat(2000)}`);
      await app.request({ type: "compact" });
      // Waits for both: the summary must exist, and the job must be idle before the next prompt.
      await app.until(() => session.summary && !app.isWorking);
    },
  ],
  ["could not read to its end", 1000, ({ app }) => app.ask(READ)],
  [
    "has read before the person went back",
    10,
    async ({ app, session }) => {
      await app.ask("Hi");
      await app.ask(READ);
      // The last prompt of the person is the one that asked for the read, so going back to it
      // takes the read's result out of the conversation.
      const said = session.entries.findLast(({ kind }) => kind === "pi.user")!;
      await app.request({ type: "rewind", entryId: said.id });
    },
  ],
])("the agent doesn't overwrite a text that it %s", async (_, lines, act) => {
  const text = "The person's own words.\n".repeat(lines);
  const folder = folderOf({ "a.txt": text });
  const model = { provider: "ollama", modelId: "local" } as const;
  // The request for a summary is told apart by words of its instructions, since it comes to the
  // same server as the ordinary ones.
  const job = await start(model, folder, 20_000, ({ body, messages }) =>
    body.includes("You keep the notes")
      ? fauxAssistantMessage("Notes.")
      : followScript({ messages }),
  );
  await act(job);
  const [tried] = (await job.app.ask(WRITE)).slice(-1);
  expect(tried).toContain("text that you have not read");
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe(text);
  await job.task.close();
});

test("the agent doesn't overwrite a text that it reads in the same step", async () => {
  const folder = folderOf({ "a.txt": "Old." });
  // Both calls stand in one reply, so the model composed the new content before it could see what
  // `read` returned.
  const calls = [
    fauxToolCall("read", { path: "a.txt" }),
    fauxToolCall("write", { path: "a.txt", content: "New." }),
  ];
  const replies = [fauxAssistantMessage(calls, { stopReason: "toolUse" })];
  const model = { provider: "anthropic", modelId: "claude-sonnet-5" } as const;
  // The first request gets the two calls; with `replies` empty, each later one gets plain text,
  // which ends the turn.
  const { app, task } = await start(
    model,
    folder,
    100_000,
    () => replies.shift() ?? fauxAssistantMessage("Hm."),
  );
  await app.ask("Write it anew.");
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("Old.");
  await task.close();
});

test("the agent overwrites a text that it has just read", async () => {
  const folder = folderOf({ "a.txt": "Old." });
  const model = { provider: "anthropic", modelId: "claude-sonnet-5" } as const;
  const { app, task } = await start(model, folder, 100_000, followScript);
  // The text goes from "Old." to "New.", stays so with the second write, and becomes "Last." by
  // the edit. The agent's own changes therefore count as known text. The write of the next prompt
  // must turn "Last." into "New.", or the final check fails.
  await app.ask(
    `${READ}\n${WRITE}\n${WRITE}\ncall edit {"path":"a.txt","oldText":"New","newText":"Last"}`,
  );
  await app.ask(WRITE);
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("New.");
  await task.close();
});

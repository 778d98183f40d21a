/*
 * Times two paths through the app: a prompt on its way to the model, and the opening of a long
 * task. Each is compared with a cheaper call that takes part of the same way, so the limit is a
 * ratio and not a time. The long tasks are written to disk before the app starts, and a local
 * server plays the model. Everything runs at the top level, in order, so constants must stand
 * above the calls that use them.
 */
import type { AssistantMessage } from "@earendil-works/pi-ai";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { SessionStore } from "@kyr/harness-program/session/session-store.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { compare } from "@kyr/test-kit/bench.ts";
import { startLocalServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { startApp } from "./testing/running-app.ts";

/** The whole built app, from its page to the agent's model. */

declare const kyrIpc: DesktopClient;

const MESSAGES = 2000;

const folder = temporaryFolder();
const env = {
  VELTRANE_HARNESS_HOME: temporaryFolder(),
  // Takes the place of a sign-in.
  VELTRANE_TAVRI_PROCESSOR_API_KEY: "bench",
};
const long = ["first", "second"];
// Must come after folder, env and MESSAGES, which saveTask reads.
for (const title of long) saveTask(title);

const model = await startModel();
const app = await startApp(env);
const { page } = app;
await page.evaluate((endpoint) => kyrIpc.connectOllama(endpoint), model.endpoint);
const startTask = async () => {
  const request = { title: "Short", workspaceRoot: folder, model: "bench" };
  return (await page.evaluate((request) => kyrIpc.createAgent(request), request)).id;
};
/**
 * Two jobs, so the baseline talks to an agent that never got a prompt.
 */
const [asked, idle] = [await startTask(), await startTask()];

await compare({
  name: "a prompt from the page to the model against a plain message to the agent and back",
  limit: 3,
  rounds: 50,
  async subject() {
    // Made before the prompt is sent. Otherwise a quick request could arrive with nobody
    // listening, and the round would wait without end.
    const arrived = model.nextRequest();
    // With void, the page doesn't wait for sendPrompt; the round ends when the request reaches the
    // model.
    await page.evaluate((id) => void kyrIpc.sendPrompt(id, "Hello"), asked);
    await arrived;
  },
  baseline: () => page.evaluate((id) => kyrIpc.abortAgent(id), idle),
});

// Two long jobs that run already, of which each round opens the other one.
for (const title of long) await page.evaluate((id) => kyrIpc.resumeAgent(id), title);
await compare({
  name: `a task of ${MESSAGES} messages, opened in the page, against the page that only reads them`,
  limit: 2,
  rounds: 15,
  // reverse turns the array round in place, so calls open "second", "first", "second" and so on.
  // Opening the same task twice would find its answer already shown. The number of the last
  // answer, 2000 / 2 = 1000, is passed along because a function run in the page can't see this
  // module's constants.
  subject: () => page.evaluate(openTask, [long.reverse()[0]!, MESSAGES / 2] as const),
  baseline: () => page.evaluate(async (id) => void (await kyrIpc.getChat(id)), long[0]!),
});

await app.close();
await model.close();

/** Runs in the page: clicks on a job, and waits until its last answer stands there. */
function openTask([title, lastAnswer]: readonly [title: string, lastAnswer: number]) {
  // Works for the last answer only: "first, answer 100" would also be found within "first, answer
  // 1000".
  const isShown = () => document.body.textContent.includes(`${title}, answer ${lastAnswer}`);
  return new Promise<void>((resolve) => {
    // Looks once per frame, so the time is measured to the nearest frame.
    const look = () => (isShown() ? resolve() : requestAnimationFrame(look));
    document.querySelector<HTMLElement>(`nav button[title="${title}"]`)?.click();
    look();
  });
}

/** A server with one model, which answers "Hello" at once. */
async function startModel() {
  let onRequest = () => {};
  const choice = {
    index: 0,
    delta: { role: "assistant", content: "Hello" },
    finish_reason: "stop",
  };
  const replies: Record<string, string> = {
    "/api/tags": JSON.stringify({ models: [{ name: "bench" }] }),
    "/api/show": JSON.stringify({ capabilities: ["tools"] }),
    "/v1/chat/completions": `data: ${JSON.stringify({ id: "1", choices: [choice] })}\n\ndata: [DONE]\n\n`,
  };
  const server = await startLocalServer(({ url = "" }, response) => {
    // Only calls to the model count as a request, not the questions about which models there are.
    if (url.startsWith("/v1/")) onRequest();
    response.end(replies[url]);
  });
  return {
    endpoint: server.origin,
    nextRequest: () =>
      new Promise<void>((resolve) => {
        // Replaces the earlier listener, so only the latest promise is waiting. Further requests
        // call a resolve that has already run, which does nothing.
        onRequest = resolve;
      }),
    close: () => server.close(),
  };
}

function saveTask(title: string): void {
  const store = new SessionStore(resolveHarnessPaths(env).state.sessionsDir);
  // The title is also the job's id, which lets the benchmark resume and read a task by its title.
  const session = store.create({ jobId: title, workdir: folder, title, createdAt: 1 });
  // Each turn adds a question and an answer, so 1000 turns make the 2000 messages.
  for (let turn = 1; turn <= MESSAGES / 2; turn++) {
    session.append("pi.user", { role: "user", content: `Question ${turn}`, timestamp: turn });
    session.append("pi.assistant", {
      role: "assistant",
      content: [{ type: "text", text: `${title}, answer ${turn}` }],
      stopReason: "stop",
      timestamp: turn,
    } as AssistantMessage);
  }
}

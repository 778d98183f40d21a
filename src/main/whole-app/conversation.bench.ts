import type { AssistantMessage } from "@earendil-works/pi-ai";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { SessionStore } from "@kyr/harness-program/session/session-store.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { startApp } from "../testing/running-app.ts";
import { SCRIPTED_MODEL, startScriptedModelServer } from "../testing/scripted-model-server.ts";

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
for (const title of long) saveJob(title);

const model = await startScriptedModelServer();
const app = await startApp(env);
const { page } = app;
await page.evaluate((endpoint) => kyrIpc.connectOllama(endpoint), model.origin);
const newJob = async () => {
  const request = { title: "Short", workspaceRoot: folder, model: SCRIPTED_MODEL };
  return (await page.evaluate((request) => kyrIpc.createAgent(request), request)).id;
};
const [asked, idle] = [await newJob(), await newJob()];

await compare({
  name: "a prompt from the page to the model against a plain message to the agent and back",
  limit: 3,
  rounds: 50,
  async subject() {
    const arrived = model.nextRequest();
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
  async subject() {
    const title = long.reverse()[0]!;
    await page.evaluate(selectJob, title);
    await page.evaluate(untilShown, `${title}, answer ${MESSAGES / 2}`);
  },
  baseline: () => page.evaluate(async (id) => void (await kyrIpc.getChat(id)), long[0]!),
});

await app.close();
await model.close();

/** Runs in the page: clicks on a job in the sidebar. */
function selectJob(title: string) {
  const rows = [...document.querySelectorAll<HTMLElement>("aside li > button")];
  rows.find(({ textContent }) => textContent.startsWith(title))?.click();
}

/** Runs in the page: resolves when the chat's last message holds this text. */
function untilShown(text: string) {
  const chat = document.querySelector("main")!;
  const isShown = () =>
    [...chat.querySelectorAll(".markdown-prose")].at(-1)?.textContent.includes(text);
  return new Promise<void>((resolve) => {
    if (isShown()) return resolve();
    const changes = new MutationObserver(() => {
      if (!isShown()) return;
      changes.disconnect();
      resolve();
    });
    changes.observe(chat, { childList: true, characterData: true, subtree: true });
  });
}

function saveJob(title: string): void {
  const store = new SessionStore(resolveHarnessPaths(env).state.sessionsDir);
  const session = store.create({ jobId: title, workdir: folder, title, createdAt: 1 });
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

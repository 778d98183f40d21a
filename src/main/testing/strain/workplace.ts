import assert from "node:assert";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ChatMessage } from "@kyr/agent-protocol/domain.ts";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { docxOf, paragraph } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { signInAt } from "@kyr/local-services/testing/visitor.ts";
import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import type { Frame } from "playwright-core";
import { catchOpened } from "../persons-browser.ts";
import { rendererOf } from "../renderer-process.ts";
import { LAUNCHER_SCRIPT, type RunningApp, startApp } from "../running-app.ts";
import { SCRIPTED_MODEL, startScriptedModelServer } from "../scripted-model-server.ts";
import { shownFrames } from "../shown-frames.ts";
import { processesBelow } from "./process-tree.ts";

declare const kyrIpc: DesktopClient;

/** The kinds of document, by their extension, each with the element that shows its text. */
const TEXT_ELEMENTS = { pdf: ".textLayer", docx: ".sheets", md: ".cm-content", html: "h1" };
export type DocumentKind = keyof typeof TEXT_ELEMENTS;
export const DOCUMENT_KINDS = Object.keys(TEXT_ELEMENTS) as DocumentKind[];

/** A part of the command line of each of the app's processes. */
const COMMANDS = {
  main: /out\/main\/index\.mjs/,
  harness: /--mode worker/,
  "citation worker": /current-citation-text-worker/,
  services: /local-services/,
  browser: /^(?!.*--type=).*--remote-debugging-pipe/,
  "browser's part": /--type=/,
};
export type Role = keyof typeof COMMANDS;

const JOB_TITLES = ["Idle job", "First job", "Second job"];

export type Workplace = Awaited<ReturnType<typeof openWorkplace>>;

/**
 * The app as `npm start` runs it, with the local services as a process of their own, a signed-in
 * person and three jobs on one folder. Their model does what the prompt says. It needs no test
 * runner, so benches use it too; whoever opens it closes it.
 */
export async function openWorkplace() {
  const [folder, userData, heapReports] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];
  const opened = catchOpened();
  const env = {
    ...opened.env,
    XDG_DATA_HOME: join(userData, "data"),
    XDG_CONFIG_HOME: join(userData, "config"),
    NODE_OPTIONS: `--import=${new URL("heap-probe.ts", import.meta.url)}`,
    TEST_HEAP_REPORTS: heapReports,
  };
  const model = await startScriptedModelServer();
  let app = await startApp(env, userData, LAUNCHER_SCRIPT);
  await signIn(app, opened);
  await app.page.evaluate((endpoint) => kyrIpc.connectOllama(endpoint), model.origin);
  const jobs = await createJobs(app, folder);
  let job = jobs[1]!;
  let turns = 0;

  const place = {
    folder,
    userData,
    heapReports,
    jobs,
    /** The running app; another one after a restart. Its process is the launcher. */
    get app() {
      return app;
    },
    /** The id of the selected job. */
    get job() {
      return job;
    },
    processes: (role: Role) =>
      processesBelow(app.process.pid!).filter(({ command }) => COMMANDS[role].test(command)),
    read: (name: string) => readFileSync(join(folder, name)),

    /** Writes a new document into the folder, and returns its name. */
    async addDocument(kind: DocumentKind, number: number): Promise<string> {
      const name = `paper-${number}.${kind}`;
      writeFileSync(join(folder, name), await contentOf(kind));
      return name;
    },

    async select(id: string): Promise<void> {
      job = id;
      const title = JOB_TITLES[jobs.indexOf(id)]!;
      // What is said of a job to screen readers names it too.
      await app.page.locator("aside").getByText(title, { exact: true }).first().click();
      await app.page.getByTestId("chat-pane").waitFor();
    },

    /** Sends these lines to the selected job, and returns the prompt once the app has taken it. */
    async send(...lines: string[]): Promise<string> {
      const prompt = [...lines, `say End of turn ${++turns}.`].join("\n");
      await app.page.evaluate(([id, text]) => kyrIpc.sendPrompt(id, text), [job, prompt] as const);
      return prompt;
    },

    chat: (id: string) => app.page.evaluate((id) => kyrIpc.getChat(id), id),

    /** Sends these lines and waits for the end of the turn, in which every tool must have worked. */
    async runTurn(...lines: string[]): Promise<string> {
      const prompt = await place.send(...lines);
      const end = prompt.split("say ").at(-1)!;
      await app.page.getByTestId("chat-pane").getByText(end, { exact: true }).waitFor();
      return lastAnswerIn(await place.chat(job));
    },

    /** Has the agent show a document, and returns the frame that shows its text. */
    async open(name: string): Promise<Frame> {
      await place.runTurn(
        name.endsWith(".html")
          ? call("show_page", { file: name, title: name })
          : call("open_document", { path: name }),
      );
      return place.frameShowing(name);
    },

    frameShowing: (name: string) => frameShowing(() => app, name),

    async closeTab(name: string): Promise<void> {
      const button = app.page.getByRole("button", { name: `Close tab "${name}"` });
      await button.click();
      await button.waitFor({ state: "detached" });
    },

    /** Starts the app over the same data, after it has ended. */
    async restart(): Promise<void> {
      await app.close();
      app = await startApp(env, userData, LAUNCHER_SCRIPT);
    },

    /** Kills the process that draws a frame, and waits until the app has dealt with that. */
    async killRendererOf(frame: () => Frame | Promise<Frame>): Promise<void> {
      // A viewer's frame may give way to another at any time.
      const [renderer, { host }] = await untilPasses(async () => {
        const found = await frame();
        return [await rendererOf(found), new URL(found.url())] as const;
      });
      app = await app.withoutDriver(host, () => process.kill(renderer, "SIGKILL"));
    },

    async close(): Promise<void> {
      await app.close();
      await model.close();
    },
  };
  await place.select(job);
  return place;
}

/** The line that has the scripted model call a tool. */
export function call(tool: string, args: object): string {
  return `call ${tool} ${JSON.stringify(args)}`;
}

async function signIn({ page }: RunningApp, opened: ReturnType<typeof catchOpened>): Promise<void> {
  await page.evaluate(() => void kyrIpc.startSignin());
  await signInAt(await opened.next());
  await page.getByRole("button", { name: "Dismiss privacy notice" }).click();
}

/** The text of the answer to the last prompt. Throws when one of its tool calls failed. */
function lastAnswerIn(chat: readonly ChatMessage[]): string {
  const answer = chat.slice(chat.findLastIndex(({ role }) => role === "user") + 1);
  for (const part of answer.flatMap(({ parts }) => parts)) {
    if (part.kind === "tool-call") assert.equal(part.status, "ok", JSON.stringify(part));
  }
  return answer.map(textOfChatMessage).join("");
}

/** Waits for the frame that shows a document's text, also across a restart of the app. */
function frameShowing(app: () => RunningApp, name: string): Promise<Frame> {
  const selector = TEXT_ELEMENTS[name.split(".").at(-1) as DocumentKind];
  return untilPasses(async () => {
    for (const frame of await shownFrames(app().window)) {
      const text = frame.locator(selector).getByText("Section 1").first();
      if (await text.isVisible()) return frame;
    }
    throw new Error(`No frame shows ${name}.`);
  });
}

async function createJobs({ page }: RunningApp, workspaceRoot: string): Promise<string[]> {
  const ids = [];
  for (const title of JOB_TITLES) {
    const request = { title, workspaceRoot, model: SCRIPTED_MODEL };
    ids.push((await page.evaluate((request) => kyrIpc.createAgent(request), request)).id);
  }
  return ids;
}

/** Each document is large enough for a copy that is kept by mistake to show. */
async function contentOf(kind: DocumentKind): Promise<Uint8Array | string> {
  const sections = Array.from({ length: 100 }, (_, index) => `Section ${index + 1} is binding.`);
  if (kind === "pdf") return longPdf(10);
  if (kind === "docx") return docxOf(sections.map((text) => paragraph(text)));
  return kind === "md" ? `${sections.join("\n\n")}\n` : `<h1>${sections[0]}</h1>`;
}

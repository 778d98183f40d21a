import assert from "node:assert";
import { appendFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { open, textsOf } from "@kyr/inkwright-engine/testing/documents.ts";
import { isProcessAlive } from "@kyr/node-kit/processes.ts";
import { unopened } from "@kyr/pagewell-viewer/testing/fixtures.ts";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import type { Frame } from "playwright-core";
import { shownFrames } from "../shown-frames.ts";
import { processesBelow } from "./process-tree.ts";
import { call, type Role, type Workplace } from "./workplace.ts";

declare const kyrIpc: DesktopClient;

const [NOTES, TERMS, LEASE] = ["paper-0.md", "paper-0.docx", "paper-0.pdf"];
/** A document that the agent has cited. */
const CITED = "paper-1.pdf";

/** What is killed: a process, or the one that draws a frame. */
interface Victim {
  process?(place: Workplace): Promise<number>;
  frame?(place: Workplace): Frame | Promise<Frame>;
  isViewer?: true;
  /** What ends with the process and starts anew, without the documents that were open. */
  ends?: "page" | "app";
}

/**
 * In an order that starts the app anew between the main page and the window that holds it, because the
 * app gives up a window that crashes twice within a minute.
 */
const VICTIMS = {
  viewer: { frame: shownViewer, isViewer: true },
  "floating chat": { frame: floatingChat },
  "main page": { frame: ({ app }) => app.page, ends: "page" },
  harness: { process: (place) => processOf(place, "harness", place.job) },
  "citation worker": { process: startCitationWorker },
  "GPU process": { process: (place) => processOf(place, "browser's part", "gpu-process") },
  "storage process": { process: (place) => processOf(place, "browser's part", "StorageService") },
  "local services": { process: (place) => processOf(place, "services") },
  browser: { process: (place) => processOf(place, "browser"), ends: "app" },
  "window's frame": { frame: ({ app }) => app.window.mainFrame(), ends: "page" },
  "main process": { process: (place) => processOf(place, "main"), ends: "app" },
  launcher: { process: async ({ app }) => app.process.pid!, ends: "app" },
} satisfies Record<string, Victim>;

export type VictimName = keyof typeof VICTIMS;
export const VICTIM_NAMES = Object.keys(VICTIMS) as VictimName[];

/** How the agent adds a word to a document, and how a file's words are read back. */
interface Editable {
  edit(word: string): string;
  textOf(bytes: Uint8Array): Promise<string>;
}

const DOCUMENTS: Record<string, Editable> = {
  [LEASE]: {
    edit: (text) =>
      call("annotate_pdf", {
        path: LEASE,
        highlights: [{ page: 1, quote: "Section 1", comment: text }],
      }),
    textOf: async (bytes) => JSON.stringify(await unopened(bytes).listAnnotations(0)),
  },
  [TERMS]: {
    edit: (word) =>
      call("replace-text", { path: TERMS, find: "Section 2 ", replacement: `Section 2 ${word} ` }),
    textOf: async (bytes) => (await textsOf(await open(bytes))).join("\n"),
  },
  [NOTES]: {
    edit: (word) =>
      call("edit", { path: NOTES, oldText: "Section 2 ", newText: `Section 2 ${word} ` }),
    textOf: async (bytes) => new TextDecoder().decode(bytes),
  },
};
const NAMES = Object.keys(DOCUMENTS);

/** What the app has confirmed, and must therefore never lose. */
interface Confirmed {
  prompts: string[];
  /** The words that the person has typed into the notes and saved. */
  typed: string[];
}

let words = 0;
const newWord = () => `word${++words}x`;

/**
 * Returns a function that kills a process some milliseconds into a series of turns and saves, and
 * throws unless the app goes on with everything that it has confirmed so far.
 */
export async function prepareAccidents(place: Workplace) {
  for (const kind of ["pdf", "docx", "md"] as const) await place.addDocument(kind, 0);
  await place.addDocument("pdf", 1);
  await place.runTurn(call("read", { path: CITED, from: 1, to: 1 }), "cite Section");
  const confirmed: Confirmed = { prompts: [], typed: [] };
  let rounds = 0;

  return async (name: VictimName, afterMs: number): Promise<void> => {
    console.log(`Killing the ${name} after ${afterMs} ms.`);
    const victim: Victim = VICTIMS[name];
    const choices = victim.isViewer ? [LEASE, TERMS] : NAMES;
    const shown = choices[rounds++ % choices.length]!;
    await place.open(shown);
    const stop = new AbortController();
    // Whatever is under way when the process dies may fail.
    const work = keepWorking(place, shown, confirmed, stop.signal).catch((error) => {
      if (!stop.signal.aborted) throw error;
    });
    await Promise.race([pause(afterMs), work]);
    const { frame, process } = victim;
    stop.abort();
    if (frame) await place.killRendererOf(() => frame(place));
    else await kill(place, await process!(place), victim);
    await work;

    if (victim.ends) await place.select(place.job);
    else await place.frameShowing(shown);
    await untilIdle(place);
    await assertKept(place, confirmed);
    await place.open(shown);
    await place.runTurn(...editsOfAll());
    await assertKept(place, confirmed);
    await place.closeTab(shown);
    await untilPasses(() => assert.deepEqual(leftoversOf(place), []));
  };
}

/** Kills a process, waits until none of its dependants is left, and restarts an app that has ended. */
async function kill(place: Workplace, pid: number, { ends }: Victim): Promise<void> {
  const endsApp = ends === "app";
  const root = endsApp ? place.app.process.pid! : pid;
  const doomed = [{ pid: root }, ...processesBelow(root)];
  // The driver throws an uncaught error when a frame still reports its load after the window has gone.
  if (endsApp) await place.app.disconnect();
  process.kill(pid, "SIGKILL");
  await untilPasses(() =>
    assert.deepEqual(
      doomed.filter(({ pid }) => isProcessAlive(pid)),
      [],
    ),
  );
  if (endsApp) await place.restart();
}

async function keepWorking(
  place: Workplace,
  shown: string,
  confirmed: Confirmed,
  stop: AbortSignal,
) {
  while (!stop.aborted) {
    if (shown === NOTES) confirmed.typed.push(await typeAndSave(place));
    confirmed.prompts.push(await place.send(...editsOfAll()));
    await untilIdle(place);
  }
}

function editsOfAll(): string[] {
  return Object.values(DOCUMENTS).map(({ edit }) => edit(newWord()));
}

async function typeAndSave({ app: { page, window }, read }: Workplace): Promise<string> {
  const word = newWord();
  // The editor takes over the agent's last edit a moment after the turn.
  const line = /^Section 2 .*/m.exec(String(read(NOTES)))![0];
  await page.locator(".cm-content").getByText(line).click();
  await window.keyboard.press("End");
  await window.keyboard.insertText(` ${word}`);
  await page.evaluate(() => kyrIpc.saveOpenDocument());
  return word;
}

function untilIdle({ app, job }: Workplace): Promise<void> {
  return untilPasses(async () => {
    if (app.window.isClosed()) return;
    const jobs = await app.page.evaluate(() => kyrIpc.listAgents());
    assert.match(jobs.find(({ id }) => id === job)!.state!, /idle|error/);
  });
}

/** Every file opens, with every edit that the person or the agent was told is saved. */
async function assertKept(place: Workplace, { prompts, typed }: Confirmed): Promise<void> {
  const chat = await untilPasses(() => place.chat(place.job));
  const sent = chat.filter(({ role }) => role === "user").map(textOfChatMessage);
  assert.deepEqual(
    sent.filter((prompt) => prompts.includes(prompt)),
    prompts,
  );
  const edits = chat
    .flatMap(({ parts }) => parts)
    .filter((part) => part.kind === "tool-call" && part.status === "ok")
    .map((call) => JSON.stringify(call))
    // An edit in an open Word document may succeed although its save fails, and then says so.
    .filter((call) => !call.includes("is not saved"));
  for (const [name, { textOf }] of Object.entries(DOCUMENTS)) {
    const text = await textOf(new Uint8Array(place.read(name)));
    const saved = edits.flatMap((call) => (call.includes(name) && /word\d+x/.exec(call)) || []);
    const lost = [...saved, ...(name === NOTES ? typed : [])].filter(
      (word) => !text.includes(word),
    );
    assert.deepEqual(lost, [], `${name} has lost ${lost}.`);
  }
}

/**
 * The locks that are held although nothing is going on, and the sockets of ended apps. The lock of a
 * conversation doesn't count: each running job holds its own, and takes over that of a killed process.
 */
function leftoversOf({ userData, folder, processes }: Workplace): string[] {
  const ownSocket = `-${processes("main")[0]!.pid}.sock`;
  return [userData, folder]
    .flatMap((root) => readdirSync(root, { recursive: true, encoding: "utf8" }))
    .filter((path) => /(?<!\.jsonl)\.lock$|\.sock$/.test(path) && !path.endsWith(ownSocket));
}

function processOf(place: Workplace, role: Role, mark = ""): Promise<number> {
  return untilPasses(() => {
    const found = place.processes(role).find(({ command }) => command.includes(mark));
    assert(found, `No ${role} is running.`);
    return found.pid;
  });
}

/**
 * A citation into a changed document is looked up by a worker, which lives only that long. Each content
 * is read only once.
 */
async function startCitationWorker(place: Workplace): Promise<number> {
  const block = /block=(\w+)/.exec(JSON.stringify(await place.chat(place.job)))![1]!;
  appendFileSync(join(place.folder, CITED), "\n");
  const request = [place.job, CITED, block] as const;
  await place.app.page.evaluate((request) => void kyrIpc.resolveCitationBlock(...request), request);
  return processOf(place, "citation worker");
}

/** The view of the document on screen. Those of other tabs are hidden. */
async function shownViewer({ app }: Workplace): Promise<Frame> {
  return (await shownFrames(app.window)).find((frame) => frame.url().includes("viewer="))!;
}

function floatingChat({ app }: Workplace): Frame {
  return app.window.frames().find((frame) => frame.url().includes("overlay="))!;
}

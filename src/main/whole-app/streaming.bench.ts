import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { compare, reportRatio } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { type RunningApp, startApp } from "../testing/running-app.ts";
import { SCRIPTED_MODEL, startScriptedModelServer } from "../testing/scripted-model-server.ts";

/** The whole built app while a reply streams in, from the agent's model to the page. */

declare const kyrIpc: DesktopClient;

const PARAGRAPH = `${"word ".repeat(99)}word [1](Lease.txt).`;
/** The words with which every reply goes on while the bench measures, 60 a second. */
const TICKS = Array.from({ length: 20_000 }, (_, index) => `tick${index}`);
const TICK_MS = 16;
const GROWTH = TICKS.join(" ");

/** A model that never ends, 300 words at each tick, which are about 20,000 a second. */
const REPEATS = Array.from({ length: 250 }, (_, index) => `repeat${index}`);

const folder = temporaryFolder();
for (let file = 1; file < 30; file++) writeFileSync(join(folder, `Lease ${file}.txt`), "word");
writeFileSync(join(folder, "Lease.txt"), "word");

const model = await startScriptedModelServer();
const releases = TICKS.map((tick) => model.holdBefore(tick));
const repetitions = REPEATS.map((repeat) => model.holdBefore(repeat));
const apps: RunningApp[] = [];

/** An app whose window shows a task with this reply, as far as its first tick. */
async function appWithReply(...script: string[]) {
  const app = await startApp({
    VELTRANE_HARNESS_HOME: temporaryFolder(),
    // Takes the place of a sign-in.
    VELTRANE_TAVRI_PROCESSOR_API_KEY: "bench",
  });
  apps.push(app);
  const { page } = app;
  await page.evaluate((endpoint) => kyrIpc.connectOllama(endpoint), model.origin);
  const request = { title: "Report", workspaceRoot: folder, model: SCRIPTED_MODEL };
  const { id } = await page.evaluate((request) => kyrIpc.createAgent(request), request);
  await page.getByRole("button", { name: "Report" }).first().click();
  const prompt = `Write report ${apps.length}`;
  model.answer(prompt, ...script);
  await page.evaluate(([id, prompt]) => kyrIpc.sendPrompt(id!, prompt!), [id, prompt]);
  return { app, page, id };
}

type StreamingApp = Awaited<ReturnType<typeof appWithReply>>;

const saying = (paragraphs: number) => [
  ...Array<string>(paragraphs).fill(`say ${PARAGRAPH}`),
  `say ${GROWTH}`,
];
const long = await appWithReply(...saying(200));
const short = await appWithReply(...saying(1));
const text = `${`${PARAGRAPH}\n\n`.repeat(10)}${GROWTH}`;
const writing = await appWithReply(
  `call write ${JSON.stringify({ path: "Contract.md", content: text })}`,
);

let ticks = 0;
const growth = setInterval(() => releases[ticks++]?.(), TICK_MS);
await delay(2000);

const call = ({ page }: StreamingApp) => page.evaluate(() => kyrIpc.getAppInfo());
await compare({
  name: "a call from the window at the 20,000th word of a reply against the 100th",
  limit: 2,
  rounds: 100,
  subject: () => call(long),
  baseline: () => call(short),
});

const behind = [];
for (let sample = 0; sample < 10; sample++) {
  await delay(300);
  const said = ticks;
  behind.push(((said - (await ticksShown(long))) * TICK_MS) / 1000);
}
reportRatio("seconds that the 20,000th word takes to the screen, at worst", Math.max(...behind), 1);

const [argument, word] = await Promise.all([busyTime(writing), busyTime(short)]);
reportRatio("the page's work for a document being written against a reply", argument / word, 1.5);

reportRatio("seconds that Stop takes", await secondsToStop(long), 1);
clearInterval(growth);

model.answer(
  "Repeat",
  ...REPEATS.flatMap((repeat) => [
    `say ${repeat} ${PARAGRAPH}`,
    ...[1, 2].map((page) => `say ${repeat}/${page} ${PARAGRAPH}`),
  ]),
);
await long.page.evaluate((id) => kyrIpc.sendPrompt(id, "Repeat"), long.id);
const flood = setInterval(() => repetitions.shift()?.(), TICK_MS);
await delay(2500);
reportRatio("seconds that Stop takes at 20,000 words a second", await secondsToStop(long), 1);

clearInterval(flood);
for (const app of apps) await app.close();
await model.close();

function ticksShown({ page }: StreamingApp): Promise<number> {
  return page.evaluate(() => {
    const answer = [...document.querySelectorAll("main .markdown-prose")].at(-1);
    const shown = answer?.textContent.match(/tick\d+/g);
    return Number(shown?.at(-1)?.slice("tick".length)) + 1;
  });
}

/** How long the page works within five seconds. */
async function busyTime({ app, page }: StreamingApp): Promise<number> {
  const devTools = await app.window.context().newCDPSession(page);
  await devTools.send("Performance.enable");
  const taskDuration = async () => {
    const { metrics } = await devTools.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")!.value;
  };
  const before = await taskDuration();
  await delay(5000);
  return (await taskDuration()) - before;
}

async function secondsToStop({ page }: StreamingApp): Promise<number> {
  const start = performance.now();
  const button = page.locator("button[aria-label^=Stop]");
  await button.dispatchEvent("click");
  await button.waitFor({ state: "detached" });
  return (performance.now() - start) / 1000;
}

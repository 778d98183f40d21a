import assert from "node:assert";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { compare } from "@kyr/test-kit/bench.ts";
import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { startApp } from "../testing/running-app.ts";
import { SCRIPTED_MODEL, startScriptedModelServer } from "../testing/scripted-model-server.ts";
import { shownFrames } from "../testing/shown-frames.ts";

/** The built app's window, while the person drags the divider between the chat and the canvas. */

const FRAMES = 60;
const STEP_PX = 6;

const workspaceRoot = temporaryFolder();
writeFileSync(join(workspaceRoot, "contract.pdf"), await longPdf(100));
writeFileSync(join(workspaceRoot, "notes.txt"), "The count starts on 4 October.\n");
const model = await startScriptedModelServer();
// The key takes the place of a sign-in.
const app = await startApp({ VELTRANE_TAVRI_PROCESSOR_API_KEY: "bench" });
const { page, window } = app;
await page.evaluate((endpoint) => kyrIpc.connectOllama(endpoint), model.origin);
const job = { title: "Documents", workspaceRoot, model: SCRIPTED_MODEL };
const { id } = await page.evaluate((job) => kyrIpc.createAgent(job), job);
await page.getByText(job.title, { exact: true }).click();
const divider = page.getByRole("separator", { name: "Resize the chat and the document" });

async function show(name: string): Promise<void> {
  await page.evaluate(([path, id]) => kyrIpc.openExternalLink(path, id), [
    join(workspaceRoot, name),
    id,
  ] as const);
  await page.getByRole("tab", { name, selected: true }).waitFor();
}

async function untilPdfIsDrawn(): Promise<void> {
  const counts = async () =>
    (await shownFrames(window)).map((frame) =>
      frame
        .locator(".textLayer span")
        .count()
        .catch(() => 0),
    );
  while (!(await Promise.all(await counts())).some(Boolean)) await window.waitForTimeout(50);
}

/** Drags the divider to the right and back, by one step in each frame that the page draws. */
async function drag(): Promise<void> {
  // Unlike a real pointer, the driver's is not captured across a view, so it keeps to the header row.
  await divider.hover({ position: { x: 2, y: 20 } });
  const { x, y } = (await divider.boundingBox())!;
  await window.mouse.down();
  for (let frame = 1; frame <= FRAMES; frame++) {
    await window.mouse.move(x + 2 + STEP_PX * Math.min(frame, FRAMES - frame), y + 20);
    await page.evaluate(() => new Promise(requestAnimationFrame));
    if (frame === FRAMES / 2)
      assert((await divider.boundingBox())!.x > x + 100, "The divider stays.");
  }
  await window.mouse.up();
}

let showsPdf = true;

/** The two measurements take turns, the one without the PDF first. */
async function showTheOther(): Promise<void> {
  showsPdf = !showsPdf;
  await show(showsPdf ? "contract.pdf" : "notes.txt");
  await (showsPdf ? untilPdfIsDrawn() : page.locator(".cm-content").waitFor());
}

await showTheOther();
await compare({
  name: "frames of the page while the divider is dragged over a PDF against over a short text",
  limit: 1.5,
  subject: drag,
  baseline: drag,
  cleanUp: showTheOther,
});
await Promise.all([app.close(), model.close()]);

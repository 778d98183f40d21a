import { writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  drawWithPdfjsAlone,
  pdfOfSize,
  untilDrawn,
} from "@kyr/pagewell-viewer/testing/first-page.ts";
import { startViewerBrowser } from "@kyr/pagewell-viewer/testing/viewer-browser.ts";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { startApp } from "../testing/running-app.ts";
import { SCRIPTED_MODEL, startScriptedModelServer } from "../testing/scripted-model-server.ts";

/** From the main page's request to the first drawn page, in a fresh viewer view each time. */

const workspaceRoot = temporaryFolder();
const model = await startScriptedModelServer();
const plainBrowser = await startViewerBrowser();
// The key takes the place of a sign-in.
const app = await startApp({ VELTRANE_TAVRI_PROCESSOR_API_KEY: "bench" });
const { page, window } = app;
await page.evaluate((endpoint) => kyrIpc.connectOllama(endpoint), model.origin);
const job = { title: "Bench", workspaceRoot, model: SCRIPTED_MODEL };
const { id } = await page.evaluate((job) => kyrIpc.createAgent(job), job);
await page.evaluate(() => kyrIpc.setViewerBounds(0, { x: 0, y: 0, width: 900, height: 700 }));

for (const megabytes of [1, 50]) {
  const bytes = await pdfOfSize(megabytes);
  const name = `${megabytes}.pdf`;
  writeFileSync(join(workspaceRoot, name), bytes);
  await compare({
    name: `opening ${megabytes} MB against a fresh page that fetches and draws them with pdf.js alone`,
    limit: 2.5,
    async subject() {
      await page.evaluate(
        ([id, name]) => kyrIpc.mountViewerDocument(0, id, name, crypto.randomUUID()),
        [id, name] as const,
      );
      await untilDrawn(window.frames().findLast((frame) => frame.url().includes("viewer="))!);
    },
    async baseline() {
      const fresh = await plainBrowser.newPage(bytes);
      await drawWithPdfjsAlone(fresh, plainBrowser.origin);
      void fresh.close();
    },
  });
}

await Promise.all([app.close(), plainBrowser.close(), model.close()]);

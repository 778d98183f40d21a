/*
 * Serves a freshly built page module to Chromium without a web server and times the editor on a
 * document of 10,000 paragraphs. One comparison sets importing plus the first paint against the
 * bare import; the other sets typing in review mode against typing in a copy of the same elements.
 * The pages share one browser and one temporary folder, from which their scripts are read, so the
 * build has to come first and the folder goes last, after the browser is closed.
 */
import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findChromium } from "@kyr/shell/find-chromium.mjs";
import { compare } from "@kyr/test-kit/bench.ts";
import { chromium, type Page } from "playwright-core";
import { buildInkwrightPageModule } from "../../build.mjs";
import type { InkwrightPageSystem } from "../page.ts";
import { longDocument } from "../testing/long-document.ts";

/**
 * Gives a type to the global that the script in `PAGE` sets. The callbacks passed to `evaluate`
 * run in the page, so they reach the system through this global and can't use variables of this
 * module.
 */
declare const bench: { system: InkwrightPageSystem; bytes: ArrayBuffer; painted(): Promise<void> };

const PARAGRAPHS = 10_000;
/**
 * Ten characters, so one round is ten keystrokes, and each waits for its own frame.
 */
const KEYS_PER_ROUND = "ten keys. ";

/**
 * `painted` sets its timeout from inside an animation frame, so it resolves after that frame's
 * rendering instead of before it.
 */
const PAGE = `<!doctype html><body style="margin:0;height:100vh"><script type="module">
  import { createInkwrightSystem } from "/2026/1/inkwright.js";
  globalThis.bench = {
    system: await createInkwrightSystem(),
    bytes: await (await fetch("/file")).arrayBuffer(),
    painted: () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))),
  };
</script>`;

const folder = await mkdtemp(join(tmpdir(), "editor-bench-"));
await buildInkwrightPageModule(folder);
const browser = await chromium.launch({ executablePath: findChromium() });

async function openPage(): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1200, height: 800 } });
  // Every request is answered here. A path other than `/` and `/file` is looked up in the build
  // folder, as the module's own imports are.
  await page.route("**/*", (route) => {
    const { pathname } = new URL(route.request().url());
    if (pathname === "/") return route.fulfill({ contentType: "text/html", body: PAGE });
    if (pathname === "/file") return route.fulfill({ body: Buffer.from(longDocument(PARAGRAPHS)) });
    return route.fulfill({
      contentType: "text/javascript",
      body: readFileSync(join(folder, pathname)),
    });
  });
  await page.goto("http://localhost/");
  // The global exists once the system is created and the file fetched, which keeps both out of the
  // measured time.
  await page.waitForFunction("globalThis.bench");
  return page;
}

async function openEditor(): Promise<Page> {
  const page = await openPage();
  await page.evaluate(async () => {
    const editor = await bench.system.createEditor(document.body, {
      document: await bench.system.import(bench.bytes),
    });
    editor.setEditorMode("review");
    await new Promise<void>((resolve) => editor.on("document.load", resolve));
  });
  return page;
}

/** Each key is followed to the frame that shows it. */
async function typeIn(page: Page): Promise<void> {
  for (const key of KEYS_PER_ROUND) {
    await page.keyboard.type(key);
    await page.evaluate(() => bench.painted());
  }
}

try {
  const opening = await openPage();
  await compare({
    name: "importing 10,000 paragraphs and painting the first screen, against the import",
    limit: 3,
    subject: () =>
      opening.evaluate(async () => {
        const imported = await bench.system.import(bench.bytes);
        // Requested before the editor is created, so that a frame which comes during the creation
        // counts too.
        const painted = bench.painted();
        const editor = await bench.system.createEditor(document.body, { document: imported });
        await painted;
        // Leaves the page free for the next round's editor.
        editor.destroy();
      }),
    baseline: () => opening.evaluate(async () => void (await bench.system.import(bench.bytes))),
  });
  await opening.close();

  const [edited, bare] = [await openEditor(), await openEditor()];
  // A copy of the editor's elements has the same markup and styles, and none of its listeners.
  await bare.evaluate(() => {
    const editor = document.body.lastElementChild!.shadowRoot!.firstElementChild!;
    editor.replaceWith(editor.cloneNode(true));
  });
  for (const page of [edited, bare])
    await page
      .locator(".text > p")
      .nth(PARAGRAPHS / 2 + 1)
      .click();
  await compare({
    name: "a tracked keystroke among 10,000 paragraphs, against a bare editable element",
    limit: 2,
    subject: () => typeIn(edited),
    baseline: () => typeIn(bare),
  });
} finally {
  await browser.close();
  await rm(folder, { recursive: true });
}

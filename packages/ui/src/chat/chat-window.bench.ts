import { join } from "node:path";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { chromium, type Page } from "playwright-core";
import { build, type InlineConfig, preview } from "vite";
import { findChromium } from "../../../../platform/shell/src/find-chromium.mjs";
import { pagePlugins } from "../../../../scripts/page-plugins.ts";
import type { ChatBenchActions } from "./testing/bench-page.tsx";

const root = join(import.meta.dirname, "testing");
const config: InlineConfig = {
  root,
  configFile: false,
  logLevel: "error",
  plugins: pagePlugins(),
  build: { outDir: temporaryFolder(), rolldownOptions: { input: join(root, "bench-page.html") } },
  preview: { port: 0 },
};
await build(config);
const server = await preview(config);
const browser = await chromium.launch({ executablePath: findChromium() });
const [subject, baseline] = [await openPage(), await openPage()];

await compare({
  name: "switching to 2,000 messages against drawing their text as plain elements",
  limit: 3,
  subject: () => run(subject, "visitJob", 2000),
  baseline: () => run(baseline, "visitPlainText", 2000),
});

await compare({
  name: "a paragraph of 3,000 citations against one of 750",
  // Linear growth would give 4, quadratic 16.
  limit: 6,
  subject: () => run(subject, "showCitations", 3000),
  baseline: () => run(baseline, "showCitations", 750),
});

await run(subject, "openJob", 2000);
await run(baseline, "openJob", 20);
await compare({
  name: "streamed words after 2,000 messages against after 20",
  limit: 1.5,
  rounds: 15,
  subject: () => run(subject, "streamWords", 100),
  baseline: () => run(baseline, "streamWords", 100),
});

await browser.close();
await server.close();

async function openPage(): Promise<Page> {
  const page = await browser.newPage();
  await page.goto(`${server.resolvedUrls?.local[0]}bench-page.html`);
  return page;
}

function run(page: Page, action: keyof ChatBenchActions, amount: number): Promise<void> {
  return page.evaluate(`chatBench.${action}(${amount})`);
}

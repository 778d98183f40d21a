import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { chromium, type Page } from "playwright-core";
import { build, type InlineConfig, preview } from "vite";
import { findChromium } from "../../../../platform/shell/src/find-chromium.mjs";
import { pagePlugins } from "../../../../scripts/page-plugins.ts";

/** A page that was built for a benchmark, in a browser of its own. */
export interface BuiltPage {
  open(query?: string): Promise<Page>;
  close(): Promise<void>;
}

/** Builds a page with what the app's own page is built with, and starts a browser for it. */
export async function buildPage(root: string, file: string): Promise<BuiltPage> {
  const config: InlineConfig = {
    root,
    configFile: false,
    logLevel: "error",
    plugins: pagePlugins(),
    build: { outDir: temporaryFolder(), rolldownOptions: { input: join(root, file) } },
    preview: { port: 0 },
  };
  await build(config);
  const server = await preview(config);
  const browser = await chromium.launch({ executablePath: findChromium() });
  return {
    async open(query = "") {
      const page = await browser.newPage();
      await page.goto(`${server.resolvedUrls?.local[0]}${file}${query}`);
      return page;
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}

import { join } from "node:path";
import { openBuiltSite } from "@kyr/shell/testing/built-site.ts";
import type { Page } from "playwright-core";
import { pagePlugins } from "../../../../scripts/page-plugins.ts";

/** A page that was built for a benchmark, in a browser of its own. */
export interface BuiltPage {
  open(query?: string): Promise<Page>;
  close(): Promise<void>;
}

/** Builds a page with what the app's own page is built with, and starts a browser for it. */
export async function buildPage(root: string, file: string): Promise<BuiltPage> {
  const { browser, address, close } = await openBuiltSite({
    root,
    configFile: false,
    plugins: pagePlugins(),
    build: { rolldownOptions: { input: join(root, file) } },
  });
  return {
    async open(query = "") {
      const page = await browser.newPage();
      await page.goto(`${address}${file}${query}`);
      return page;
    },
    close,
  };
}

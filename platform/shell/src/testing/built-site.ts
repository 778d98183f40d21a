import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { chromium } from "playwright-core";
import { build, type InlineConfig, preview } from "vite";
import { findChromium } from "../find-chromium.mjs";

/** Builds pages as they would be published, serves them, and starts a browser to look at them. */
export async function openBuiltSite(config: InlineConfig) {
  const folder = temporaryFolder();
  const options: InlineConfig = {
    logLevel: "error",
    ...config,
    build: { ...config.build, outDir: folder },
    preview: { port: 0 },
  };
  await build(options);
  const server = await preview(options);
  const browser = await chromium.launch({ executablePath: findChromium() });
  return {
    /** Where the built files lie. */
    folder,
    browser,
    /** The address of the folder, with a slash at its end. */
    address: server.resolvedUrls!.local[0]!,
    async close() {
      await browser.close();
      await server.close();
    },
  };
}

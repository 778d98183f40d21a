import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { chromium } from "playwright-core";
import { build, preview } from "vite";
import { findChromium } from "../../../platform/shell/src/find-chromium.mjs";

/** Builds the gallery as it would be published, and starts a browser to look at it. */
export async function openBuiltGallery() {
  const folder = temporaryFolder();
  const options = {
    configFile: join(import.meta.dirname, "vite.config.ts"),
    logLevel: "error",
    build: { outDir: folder },
  } as const;
  await build(options);
  const browser = await chromium.launch({ executablePath: findChromium() });
  const server = await preview({ ...options, preview: { port: 0 } });
  return {
    /** Where the built files lie. */
    folder,
    browser,
    /** The address of the page that shows the examples, without its parameters. */
    stage: `${server.resolvedUrls?.local[0]}stage.html`,
    async close() {
      await browser.close();
      await server.close();
    },
  };
}

import { rmSync } from "node:fs";
import { join } from "node:path";
import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { findChromium } from "./platform/shell/src/find-chromium.mjs";
import { LongestFirst } from "./platform/test-kit/src/longest-first.ts";
import { pagePlugins } from "./scripts/page-plugins.ts";

/**
 * Each run has its own cache of the pages' libraries. With a shared one, a run that found new
 * libraries would replace them while another run's tests use them.
 */
const PAGE_CACHE = `node_modules/.vite/tests-${process.pid}`;
process.once("exit", () => rmSync(PAGE_CACHE, { recursive: true, force: true }));

/** Tests draw with the same fonts on every machine. */
process.env.FONTCONFIG_FILE = join(import.meta.dirname, "platform/test-kit/fonts.conf");

/** A generous time limit, for a machine under load. No test measures speed. */
const PATIENCE = {
  testTimeout: 60_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 20_000 } },
};

/**
 * How many tests use a browser at the same time, as a share of the cores. A page needs several
 * processes, so with one for each core every click waits for its turn, and the whole run takes longer.
 */
const BROWSERS = "50%";

const IGNORED = ["**/node_modules/**", "out/**", "dist/**"];

/**
 * Three kinds of test, distinguished by their file's name, which run one after the other:
 * - `*.test.ts` runs in Node;
 * - `*.browser.test.ts(x)` runs inside the machine's Chromium;
 * - `*.app.test.ts` starts browsers or the whole app from Node.
 */
export default defineConfig({
  test: {
    globalSetup: "./platform/test-kit/src/remove-folders.ts",
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        test: {
          name: "node",
          environment: "node",
          include: ["**/*.test.ts"],
          // Otherwise a stylesheet that is imported as text comes back empty.
          css: { include: [/\?raw$/] },
          exclude: [...IGNORED, "**/*.app.test.ts", "**/*.browser.test.ts"],
          ...PATIENCE,
        },
      },
      {
        test: {
          name: "app",
          environment: "node",
          include: ["**/*.app.test.ts"],
          exclude: IGNORED,
          maxWorkers: BROWSERS,
          sequence: { groupOrder: 2 },
          ...PATIENCE,
          // One such test may start the app several times.
          testTimeout: 300_000,
          hookTimeout: 120_000,
        },
      },
      {
        plugins: pagePlugins(),
        cacheDir: PAGE_CACHE,
        test: {
          name: "browser",
          include: ["**/*.browser.test.{ts,tsx}"],
          setupFiles: [
            "./platform/test-kit/src/without-render-timeline.ts",
            "./platform/test-kit/src/fresh-page.ts",
            "./platform/test-kit/src/hide-finished-page.ts",
          ],
          exclude: IGNORED,
          maxWorkers: BROWSERS,
          sequence: { groupOrder: 1 },
          ...PATIENCE,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findChromium() } }),
            instances: [{ browser: "chromium" }],
            commands: { movePointerAway: ({ page }) => page.mouse.move(-1, -1) },
          },
        },
      },
    ],
  },
});

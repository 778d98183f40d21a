/*
 * Starts a development server for the gallery and a headless browser, opens the stage with the
 * given parameters, and saves a picture of it. Focus, hover and click are applied once the stage
 * is there, and the picture is taken when the animations they started have ended. The browser, the
 * server and its cache folder are removed at the end, also when a step fails.
 */
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { findChromium } from "../../../platform/shell/src/find-chromium.mjs";

/*
 * Takes a picture of a gallery page:
 *
 *   node plinth-ui/core/gallery/screenshot.mjs "page=box&theme=base-dark&dir=rtl" box.png
 *
 * The first argument has the parameters of the gallery's own address. --zoom 200 zooms as the browser
 * does, --width sets the window's width, --hover and --focus and --click take a CSS selector.
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    zoom: { type: "string", default: "100" },
    width: { type: "string", default: "900" },
    click: { type: "string" },
    focus: { type: "string" },
    hover: { type: "string" },
  },
});
const [address = "", file = "gallery.png"] = positionals;
/**
 * Zooming shrinks the viewport and raises the pixel density by the same factor. A width of 900 at
 * 200 gives a zoom of 2, a viewport 450 wide and 350 high, and a picture that is again 900 pixels
 * wide.
 */
const zoom = Number(values.zoom) / 100;

/**
 * Named after the process, so that runs at the same time don't share a cache.
 */
const cacheDir = join(tmpdir(), `gallery-${process.pid}`);
const server = await createServer({
  configFile: `${import.meta.dirname}/vite.config.ts`,
  cacheDir,
  logLevel: "error",
  server: { port: 0, watch: null, hmr: false },
});
const browser = await chromium.launch({ executablePath: findChromium() });
try {
  await server.listen();
  const page = await browser.newPage({
    viewport: { width: Math.round(Number(values.width) / zoom), height: Math.round(700 / zoom) },
    deviceScaleFactor: zoom,
  });
  page.on("console", (message) => {
    if (["error", "warning"].includes(message.type())) console.error(message.text());
  });
  page.on("pageerror", (error) => console.error(error));
  // `resolvedUrls` is null until the server listens, so this has to come after `listen`.
  await page.goto(`${server.resolvedUrls?.local[0]}stage.html?${address}`);
  await page.locator(".stage").first().waitFor();
  // The order is fixed, whatever the order of the arguments: the click comes last and acts on an
  // element that may already be focused or hovered.
  if (values.focus) await page.locator(values.focus).first().focus();
  if (values.hover) await page.locator(values.hover).first().hover();
  if (values.click) await page.locator(values.click).first().click();
  // An animation that repeats forever has an infinite end time and its `finished` promise never
  // resolves, so waiting for it would hang the script.
  await page.evaluate(() => {
    const ending = document
      .getAnimations()
      .filter((each) => each.effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY);
    return Promise.all(ending.map((each) => each.finished));
  });
  await page.screenshot({ path: file, fullPage: true });
} finally {
  await browser.close();
  await server.close();
  await rm(cacheDir, { recursive: true, force: true });
}

import { copyFile, readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { findChromium } from "@kyr/shell/find-chromium.mjs";
import { startLocalServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { chromium, type Locator, type Page } from "playwright-core";
import { buildPagewellViewer } from "../../build.mjs";
import type { Instance } from "../loader/instance.ts";
import type { Sdk } from "../loader/sdk.ts";

/** What the test page has as globals. */
export interface TestGlobals {
  VeltraneViewer: Sdk;
  instance: Instance;
  /** The edit events so far. */
  edits: string[];
}

const TYPES: Record<string, string> = {
  ".js": "text/javascript",
  ".css": "text/css",
  ".svg": "image/svg+xml",
  ".wasm": "application/wasm",
};

export type ViewerBrowser = Awaited<ReturnType<typeof startViewerBrowser>>;

/**
 * Builds the viewer, serves it from a host of its own, and starts a browser to load it in, with the fonts
 * that the settings of fontconfig name.
 */
export async function startViewerBrowser(fonts = process.env.FONTCONFIG_FILE) {
  const folder = temporaryFolder();
  await buildPagewellViewer(folder);
  for (const name of ["pdf", "pdf.worker"]) {
    const library = import.meta.resolve(`pdfjs-dist/build/${name}.min.mjs`);
    await copyFile(fileURLToPath(library), join(folder, `${name}.js`));
  }
  const requests: string[] = [];
  const host = await startLocalServer(async ({ url = "" }, response) => {
    requests.push(url);
    const body = await readFile(join(folder, url)).catch(() => undefined);
    const headers = {
      "content-type": TYPES[extname(url)] ?? "",
      "access-control-allow-origin": "*",
    };
    response.writeHead(body ? 200 : 404, headers).end(body);
  });
  const documents = new Map<string, Uint8Array>();
  const site = await startLocalServer(({ url = "" }, response) => {
    response.setHeader("content-type", "text/html");
    response.end(documents.get(url) ?? testPage(host.origin));
  });
  const env = { ...process.env, FONTCONFIG_FILE: fonts };
  const browser = await chromium.launch({ executablePath: findChromium(), env });
  return {
    /** The address of the viewer's host, which also serves plain pdf.js. */
    origin: host.origin,
    /** The paths that the viewer's host was asked for. */
    requests,
    /** Opens a page that has the SDK and an empty container, and names the bytes in its fragment. */
    async newPage(bytes: Uint8Array = new Uint8Array()): Promise<Page> {
      const pdfUrl =
        [...documents].find(([, known]) => known === bytes)?.[0] ?? `/${documents.size}`;
      documents.set(pdfUrl, bytes);
      const page = await browser.newPage({ viewport: { width: 900, height: 700 } });
      await page.goto(`${site.origin}/#${pdfUrl}`);
      return page;
    },
    async close() {
      await browser.close();
      await Promise.all([host.close(), site.close()]);
    },
  };
}

/** Its content policy is as strict as that of the pages that agents write. */
function testPage(host: string): string {
  const policy = `default-src 'none'; script-src 'unsafe-inline' 'unsafe-eval' ${host}; style-src 'unsafe-inline' data: ${host}; img-src data: blob: ${host}; font-src data: ${host}; worker-src blob:; connect-src 'self' ${host}; frame-src 'none'`;
  return `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}"><script src="${host}/pagewell-viewer.js"></script><div id="viewer" style="position:fixed;inset:0"></div>`;
}

/** Loads the page's PDF into its container, and starts to record edit events. */
export function loadViewer(page: Page): Promise<void> {
  return page.evaluate(async () => {
    const globals = globalThis as unknown as TestGlobals;
    const document = await (await fetch(location.hash.slice(1))).arrayBuffer();
    globals.instance = await globals.VeltraneViewer.load({ container: "#viewer", document });
    globals.edits = [];
    const names = ["create", "update", "delete"].map((verb) => `annotations.${verb}`);
    for (const name of [...names, "formFieldValues.update"]) {
      globals.instance.addEventListener(name, () => globals.edits.push(name));
    }
  });
}

/** What a test does with the viewer in a page. */
export function driveViewer(page: Page) {
  const frame = page.frameLocator("iframe");
  /** Runs a function of the page's globals there. */
  const run = <T>(work: (globals: TestGlobals) => T): Promise<Awaited<T>> =>
    page.evaluate(`(${work})(globalThis)`);
  return {
    page,
    frame,
    run,
    button: (name: string) => frame.getByRole("button", { name, exact: true }),
    pdfPage: (number: number) => frame.locator(`.page[data-page-number="${number}"]`),
    /** Returns the edit events since the last call. */
    takeEdits: () => run(({ edits }) => edits.splice(0)),
    async export(): Promise<Uint8Array> {
      const encoded = await run(async ({ instance }) =>
        new Uint8Array(await instance.exportPDF({ incremental: true })).toBase64(),
      );
      return Uint8Array.fromBase64(encoded);
    },
  };
}

/** Drags the mouse across an element from its left edge to its right, as in selecting a line. */
export async function dragAcross(page: Page, target: Locator): Promise<void> {
  await target.scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await target.boundingBox())!;
  await page.mouse.move(x + 1, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width - 1, y + height / 2, { steps: 6 });
  await page.mouse.up();
}

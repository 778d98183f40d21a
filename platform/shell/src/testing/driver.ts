import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import { type CDPSession, chromium, type Frame, type Page } from "playwright-core";

/** A test driver that is connected to a window, and uses it as a person would. */
export interface Driver {
  /** The window's top document, which holds the pages, menus and dialogs. */
  page: Page;
  /** The window's own page. */
  frame: Frame;
  devTools: CDPSession;
  disconnect(): Promise<void>;
}

/**
 * Presses a button of a dialog that has just appeared. The browser sends a press to what it has drawn last, which
 * can still be the page below, so the dialog must have been drawn.
 */
export async function pressInDialog({ page, devTools }: Driver, name: string): Promise<void> {
  const button = page.getByRole("button", { name });
  await button.waitFor();
  await devTools.send("Page.captureScreenshot");
  await button.click();
}

const PAGE_PATH = "/index.html";

// A view that begins to load while the driver attaches leaves it with a navigation of the top document that never
// ends, and every click would wait for that. The top document doesn't navigate.
process.env.PLAYWRIGHT_SKIP_NAVIGATION_CHECK = "1";

/** On a crowded machine a window with its views takes ten times as long as on a quiet one. */
const START_PATIENCE_MS = 90_000;

/**
 * Connects to the browser at a port once its window shows `/index.html` and no frame is in its first
 * load. A client that attaches during such a load makes the browser drop the shell's session with the
 * new frame, which then never loads, or loads without its bridge. A frame is not listed before its
 * load has begun, so `views` gives the queries of the views that the app opens with its window.
 */
export async function connectDriver(port: number, views: readonly string[] = []): Promise<Driver> {
  const address = `http://127.0.0.1:${port}`;
  return untilPasses(async () => {
    await assertPageListed(address, views);
    return attach(address);
  }, START_PATIENCE_MS).catch((cause) => {
    throw new Error("The app did not show its window.", { cause });
  });
}

function isPage(url: string): boolean {
  return URL.parse(url)?.pathname === PAGE_PATH;
}

async function assertPageListed(address: string, views: readonly string[]): Promise<void> {
  const targets: { type: string; url: string }[] = await (
    await fetch(`${address}/json/list`)
  ).json();
  if (!targets.some(({ url }) => isPage(url))) throw new Error("The page is not listed yet.");
  const missing = views.find((query) => !targets.some(({ url }) => url.endsWith(query)));
  if (missing) throw new Error(`The view ${missing} is not listed yet.`);
  if (targets.some(({ type, url }) => type === "iframe" && !url))
    throw new Error("A frame is loading.");
}

async function attach(address: string): Promise<Driver> {
  const browser = await chromium.connectOverCDP(address);
  try {
    const page = browser.contexts()[0]!.pages()[0]!;
    const frame = await findOwnPage(page);
    // A driver that attaches in the middle of a load may miss its end, and would then wait for it
    // with every click.
    await frame.waitForLoadState("load", { timeout: 3_000 });
    const devTools = await page.context().newCDPSession(page);
    return { page, frame, devTools, disconnect: () => browser.close() };
  } catch (error) {
    await browser.close();
    throw error;
  }
}

/** Views load the same path, so the window's own page is known by its place: the first frame. */
async function findOwnPage(page: Page): Promise<Frame> {
  const frame = await (await page.$("iframe"))?.contentFrame();
  if (!frame || !isPage(frame.url())) throw new Error("The driver does not see the page yet.");
  return frame;
}

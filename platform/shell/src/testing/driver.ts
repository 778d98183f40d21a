import { eventually } from "@kyr/test-kit/eventually.ts";
import { type CDPSession, chromium, type Page } from "playwright-core";

/** A test driver's hold of a window: its top document, as a person would use it. */
export interface Driver {
  page: Page;
  devTools: CDPSession;
  disconnect(): Promise<void>;
}

/** Connects to the browser that answers at a port, as soon as it does. */
export function connectDriver(port: number): Promise<Driver> {
  return eventually(async () => {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const page = browser.contexts()[0]!.pages()[0]!;
    const devTools = await page.context().newCDPSession(page);
    return { page, devTools, disconnect: () => browser.close() };
  });
}

/**
 * Waits until the browser at a port lists a page whose address contains `part`. A driver that attaches
 * earlier competes with the shell for the new page, which then may never load.
 */
export function untilPageListed(port: number, part: string): Promise<void> {
  return eventually(async () => {
    const reply = await fetch(`http://127.0.0.1:${port}/json/list`);
    const targets: { url: string }[] = await reply.json();
    if (!targets.some(({ url }) => url.includes(part))) throw new Error(`No page at ${part} yet.`);
  });
}

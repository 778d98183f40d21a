import { type CDPSession, chromium, type Page } from "playwright-core";

/** A test driver's hold of a window: its top document, as a person would use it. */
export interface Driver {
  page: Page;
  devTools: CDPSession;
  disconnect(): Promise<void>;
}

/** Connects to the browser that answers at a port, as soon as it does. */
export async function connectDriver(port: number): Promise<Driver> {
  for (let attempt = 0; ; attempt++) {
    try {
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      const page = browser.contexts()[0]!.pages()[0]!;
      const devTools = await page.context().newCDPSession(page);
      return { page, devTools, disconnect: () => browser.close() };
    } catch (error) {
      if (attempt > 100) throw error;
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }
}

import assert from "node:assert";
import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { findChromium } from "@kyr/shell/find-chromium.mjs";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import { type BrowserContext, chromium, type Page } from "playwright-core";
import { onTestFinished } from "vitest";

/** A browser of the person's own, apart from the app. It closes with the running test. */
export async function openPersonsBrowser(): Promise<BrowserContext> {
  const browser = await chromium.launch({ executablePath: findChromium() });
  onTestFinished(() => browser.close());
  return browser.newContext();
}

/** Gives the person's email and password to a page of the local services. */
export async function fillIn(page: Page, button: "Create account" | "Sign in"): Promise<void> {
  await page.getByLabel("Email").fill("anna@example.com");
  await page.getByLabel("Password").fill("correct horse");
  await page.getByRole("button", { name: button, exact: true }).click();
}

/** Fills in the page to which the app's sign-in leads. */
export async function createAccount(page: Page): Promise<void> {
  await fillIn(page, "Create account");
  await page.getByRole("heading", { name: "You're signed in" }).waitFor();
}

/** Takes the place of the system's command that opens things, for an app that is started with `env`. */
export function catchOpened() {
  const folder = temporaryFolder();
  const opened = join(folder, "opened");
  const command = join(folder, process.platform === "darwin" ? "open" : "xdg-open");
  writeFileSync(command, `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`);
  chmodSync(command, 0o755);
  return {
    env: { PATH: folder + delimiter + process.env.PATH },
    /** What the app opens next: an address, or the path of a file. */
    async next(): Promise<string> {
      const text = await untilPasses(() => {
        const written = readFileSync(opened, "utf8");
        assert(written, "The app has opened nothing.");
        return written;
      });
      writeFileSync(opened, "");
      return text.trim();
    },
  };
}

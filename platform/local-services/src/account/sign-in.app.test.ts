/*
 * Drives the real sign-in and payment pages in Chromium against services that each test starts for
 * itself. One browser is launched for the whole run, and newPage gives out pages in separate
 * contexts, so a sign-in on one of them is unknown to the others. The sign-in test also starts a
 * small server in the app's place and reads from it which codes the redirects delivered.
 */
import { findChromium } from "@kyr/shell/find-chromium.mjs";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { startTestServices } from "../testing/services.ts";
import { authorizeUrl } from "../testing/visitor.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findChromium() });
});
afterAll(() => browser.close());

/** The app's side of the sign-in: the address that the browser is sent back to. */
async function startCallback() {
  // The handler goes on filling this array after startCallback has returned, so the caller sees
  // codes arrive as the test runs.
  const codes: (string | null)[] = [];
  const { port } = await startTestServer((request, response) => {
    const url = new URL(request.url ?? "", "http://localhost");
    // A browser may ask the same server for other paths, such as an icon, and those must not
    // count. A callback without a code is kept as null, which the test rules out at its end.
    if (url.pathname === "/callback") codes.push(url.searchParams.get("code"));
    response.end("signed in");
  });
  return { codes, redirect_uri: `http://localhost:${port}/callback` };
}

/**
 * Works only inside a running test, because onTestFinished needs one to attach the closing of the
 * context to.
 */
async function newPage(): Promise<Page> {
  const context = await browser.newContext();
  onTestFinished(() => context.close());
  const page = await context.newPage();
  // Whatever the page's own policy refuses is a mistake in the page.
  page.on("console", (message) => {
    if (message.text().includes("Content Security Policy")) throw new Error(message.text());
  });
  return page;
}

test("a person creates an account, is sent back to the app, and later needs one click", async () => {
  const { origin } = await startTestServices();
  const { codes, redirect_uri } = await startCallback();
  const url = authorizeUrl(origin, "v".repeat(43), { redirect_uri }).href;
  const page = await newPage();

  await page.goto(url);
  await page.getByLabel("Email").fill("anna@example.com");
  await page.getByLabel("Password").fill("correct horse");
  // The double click stands for an impatient person: a second submit must not spoil the sign-up.
  await page.getByRole("button", { name: "Create account" }).dblclick();
  await page.getByText("signed in").waitFor();
  // The context still has its cookie, so the page can offer the account as a button instead of the
  // form.
  await page.goto(url);
  await page.getByRole("button", { name: "anna@example.com" }).click();
  await page.getByText("signed in").waitFor();
  // A set counts different codes, so the same code delivered twice still counts once and the two
  // sign-ins have to give two.
  expect(new Set(codes).size).toBe(2);
  expect(codes).not.toContain(null);

  const other = await newPage();
  await other.goto(url);
  await other.getByRole("link", { name: "Sign in" }).click();
  // The capitals differ from those at sign-up, so the account has to be found regardless of case.
  await other.getByLabel("Email").fill("Anna@Example.com");
  await other.getByLabel("Password").fill("wrong horse");
  await other.getByRole("button", { name: "Sign in" }).click();
  await expect.poll(() => other.getByRole("alert").textContent()).toContain("No account");
  // Only the password is filled in again, so the page has to keep the email after the failed
  // attempt.
  await other.getByLabel("Password").fill("correct horse");
  await other.getByRole("button", { name: "Sign in" }).click();
  await other.getByText("signed in").waitFor();
});

test("a person buys a plan, is led back to the app, and cancels the plan", async () => {
  const { origin } = await startTestServices();
  const page = await newPage();
  await page.goto(`${origin}/payments`);
  await page.getByLabel("Email").fill("anna@example.com");
  await page.getByLabel("Password").fill("correct horse");
  await page.getByRole("button", { name: "Create account" }).click();

  await page.getByRole("link", { name: "Buy Plus" }).click();
  // Kept from before the purchase, so that the other browser can open the very same link below.
  const checkout = page.url();
  await page.getByRole("button", { name: "Buy Plus" }).click();
  await page.getByRole("heading", { name: "You're on Plus" }).waitFor();
  const back = page.getByRole("link", { name: "Back to Tessary" });
  expect(await back.getAttribute("href")).toBe("tessary://billing/complete");

  // The browser may still be asking in the first tab whether it may open the app.
  const tab = await page.context().newPage();
  await tab.goto(`${origin}/payments`);
  await tab.getByRole("button", { name: "Cancel Plus" }).click();
  // The card says "Buy" rather than "Switch to" when the account isn't paying, which shows that
  // the cancellation took effect.
  await tab.getByRole("link", { name: "Buy Plus" }).waitFor();

  // The link alone buys nothing: another browser has to sign in to the account first.
  const stranger = await newPage();
  await stranger.goto(checkout);
  await stranger.getByText("buy a plan for anna@example.com").waitFor();
  // The email needs no typing, because the checkout link names the account and the form is made
  // for it.
  await stranger.getByLabel("Password").fill("correct horse");
  await stranger.getByRole("button", { name: "Sign in" }).click();
  await stranger.getByRole("heading", { name: "Buy Plus" }).waitFor();
});

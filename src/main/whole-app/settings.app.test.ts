import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { leasePdf } from "@kyr/pagewell-viewer/testing/fixtures.ts";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import { type Person, sitDown } from "../testing/person.ts";
import { createAccount, fillIn } from "../testing/persons-browser.ts";
import { clickToLeave, LAUNCHER_SCRIPT, serveText } from "../testing/running-app.ts";
import { SCRIPTED_MODEL, startScriptedModelServer } from "../testing/scripted-model-server.ts";

declare const kyrIpc: DesktopClient;

const LEASE = "# Lease\n\nThe rent is due on the first day of each month.\n";
const QUESTION = "When is the rent due?";
const SIGN_IN = "Sign in to Veltrane Tavri";

async function sitDownWithLease(script?: string) {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "lease.md"), LEASE);
  const person = await sitDown(folder, {}, script);
  const shows = (text: string | RegExp) => person.app.page.getByText(text).first().waitFor();
  return { person, folder, shows };
}

async function openSection(person: Person, name: string) {
  await person.button("Settings").click();
  await person.button(name).click();
}

async function openProviders(person: Person) {
  await openSection(person, "About");
  await person.button(/^Version /).click({ clickCount: 5 });
  await person.button("Model providers").click();
}

async function chooseModel(person: Person, name: string) {
  await person.button(/Choose a model/).click();
  await person.app.page.getByRole("option", { name }).first().click();
  await person.app.window.keyboard.press("Escape");
}

async function signInAt(person: Person, server: string) {
  await person.app.page.getByLabel("Tavri server URL").fill(server);
  await person.button("Sign in").click();
}

test("a person connects a model, buys a plan, changes the server and resets the app", async () => {
  const { person, folder, shows } = await sitDownWithLease(LAUNCHER_SCRIPT);
  const { button, services } = person;
  const quotes = () => person.citation("lease.md");
  await person.signIn();
  await shows("$5.00 of $5.00 left");
  services.accounts[0]!.usage.fromAllowance = 2_000_000;
  await person.startJob(QUESTION);
  await quotes().first().waitFor();
  await shows("$3.00 of $5.00 left");

  const ollama = await startScriptedModelServer();
  onTestFinished(() => ollama.close());
  await openProviders(person);
  await person.app.page.getByLabel("Ollama endpoint").fill(`${ollama.origin}/v1`);
  await button("Connect Ollama").click();
  await shows("1 tool-capable models available");
  expect(await person.app.page.getByLabel("Ollama endpoint").inputValue()).toBe(ollama.origin);
  await person.app.page.getByRole("complementary").getByText(QUESTION).click();
  await chooseModel(person, SCRIPTED_MODEL);
  ollama.answer("Who answers?", "say Your own model does.");
  await person.ask("Who answers?");
  await shows("Your own model does.");

  services.accounts[0]!.usage.fromAllowance = 5_000_000;
  await chooseModel(person, "veltrane-m");
  await person.ask(QUESTION);
  await shows("Choose a plan below to continue.");
  await shows("Allowance used");
  await button("Buy Plus ↗").click();
  await shows("Finish paying in your browser");
  await person.inBrowser(async (checkout) => {
    await fillIn(checkout, "Sign in");
    await checkout.getByRole("button", { name: "Buy Plus" }).click();
    await checkout.getByRole("heading", { name: "You're on Plus" }).waitFor();
  });
  await button("Refresh").click();
  await button("Done").click();
  await shows("$20.00 of $25.00 left");
  const quoted = await quotes().count();
  await person.ask(QUESTION);
  await quotes().nth(quoted).waitFor();

  await openSection(person, "Tavri account");
  await button("Sign out").click();
  const other = await startTestServices();
  await button("Tessary").click({ clickCount: 5 });
  await signInAt(person, other.origin);
  await person.inBrowser(createAccount);
  await shows("$5.00 of $5.00 left");
  await button("New task").click();
  await person.startJob("On which day is the rent due?");
  await quotes().first().waitFor();
  expect(other.accounts[0]?.usage.fromAllowance).toBeGreaterThan(0);

  const { window } = person.app;
  await openSection(person, "About");
  await button("Reset…").click();
  await window.getByRole("button", { name: "Cancel" }).click();
  await shows("Reset cancelled — nothing was deleted.");
  await button("Reset…").click();
  await clickToLeave(window.getByRole("button", { name: "Reset and restart" }));
  await person.followRelaunch();
  await button(SIGN_IN).waitFor();
  expect(readdirSync(folder)).toEqual(["lease.md"]);
  expect(readFileSync(join(folder, "lease.md"), "utf8")).toBe(LEASE);
  expect(
    await person.app.page.evaluate(async () => [
      await kyrIpc.listAgents(),
      (await kyrIpc.getOllamaStatus()).configured,
      (await kyrIpc.getDeveloperSettings()).active.tavriApiBaseUrl,
    ]),
  ).toEqual([[], false, services.origin]);

  await button(SIGN_IN).click();
  await person.inBrowser(async (page) => {
    await page.getByRole("link", { name: "Sign in" }).click();
    await fillIn(page, "Sign in");
    await shows("$25.00 left");
  });
  await person.startJob(QUESTION);
  await quotes().first().waitFor();
});

test("a PDF is shown and paid for at the new server, and leaves the screen with a sign-out", async () => {
  const { person, folder } = await sitDownWithLease();
  writeFileSync(join(folder, "lease.pdf"), await leasePdf());
  const other = await startTestServices();
  await person.button("Tessary").click({ clickCount: 5 });
  await signInAt(person, other.origin);
  await person.inBrowser(createAccount);
  await person.connectScriptedModel();
  await person.startJob('call open_document {"path":"lease.pdf"}');
  const view = await (await pdfViewer(person)).parentFrame()!.frameElement();
  await expect.poll(() => view.isVisible()).toBe(true);
  await expect.poll(() => other.accounts[0]?.usage.viewerSessions).toBe(1);

  await person.app.page.evaluate(() => kyrIpc.signOut());
  await person.button(SIGN_IN).waitFor();
  await expect.poll(() => view.isVisible()).toBe(false);
});

test("wrong servers and an abandoned sign-in leave the gate usable", async () => {
  const { person, shows } = await sitDownWithLease();
  const { button, services } = person;
  const { page, userData } = person.app;
  await button("Tessary").click({ clickCount: 5 });
  await signInAt(person, `${services.origin}/api`);
  await shows("Use an HTTP or HTTPS server URL without a path, credentials, query, or fragment.");
  await person.look("gate-refused");
  expect(await page.getByLabel("Tavri server URL").inputValue()).toBe(`${services.origin}/api`);
  expect(existsSync(join(userData, "developer-settings.json"))).toBe(false);

  const broken = await startTestServices();
  broken.faults.plan("POST /oauth/token", { kind: "nonsense" });
  await signInAt(person, broken.origin);
  await person.inBrowser(async (browser) => {
    await fillIn(browser, "Create account");
    await page.getByRole("alert").waitFor();
  });
  await button("Retry").waitFor();
  await person.look("gate-down");
  await shows(`Active server: ${broken.origin}`);
  await button("Use production").click();
  await button("Sign in").click();
  await person.opened.next();
  await shows("Signing in…");
  await person.look("gate-pending");
  await button("Restart sign-in").click();
  await person.inBrowser(createAccount);
  await shows("anna@example.com");

  const server = { tavriApiBaseUrl: "https://a.example", authServerUrl: "https://a.example" };
  await expect(page.evaluate((to) => kyrIpc.setDeveloperSettings(to), server)).rejects.toThrow(
    "Sign out before changing the Tavri server.",
  );
});

test("a refused address stays in its field, and a saved key is nowhere to be seen", async () => {
  const { person, shows } = await sitDownWithLease();
  const { page, process: child } = person.app;
  let log = "";
  for (const stream of [child.stdout, child.stderr]) stream?.on("data", (text) => (log += text));
  await person.signIn();
  await page.evaluate(() => {
    const events: unknown[] = [];
    kyrIpc.on((event) => events.push(event));
    Object.assign(globalThis, { events });
  });
  const refuses = async (label: string, address: string, message: string | RegExp) => {
    await page.getByLabel(label).fill(address);
    await page.getByLabel(label).press("Enter");
    await shows(message);
    expect(await page.getByLabel(label).inputValue()).toBe(address);
  };

  await person.button("Settings").click();
  await refuses("Server URL", "notes.example", "Enter a URL starting with https://.");
  await refuses("Server URL", "https://localhost/mcp", "is a loopback hostname");
  await person.look("mcp-refused");
  await shows("No servers.");

  await openProviders(person);
  const nonsense = await serveText("<html>Welcome to the guest network");
  onTestFinished(() => nonsense.close());
  const down = `http://127.0.0.1:${await freePort()}`;
  await refuses("Ollama endpoint", down, `Ollama could not be reached at ${down}`);
  await refuses("Ollama endpoint", nonsense.origin, "does not answer like Ollama");
  await person.look("ollama-refused");
  expect(await page.evaluate(() => kyrIpc.getOllamaStatus())).toHaveProperty("configured", false);

  const key = "a-key-that-nobody-may-see";
  for (const name of ["Anthropic API key", "ZaduVodo AI (Vud)"]) {
    const box = page.getByRole("region", { name });
    await box.getByLabel("Set a key").fill(key);
    await box.getByRole("button", { name: "Save" }).dblclick();
    await box.getByText("Saved on this machine").waitFor();
    expect(await box.getByLabel("Replace the key").inputValue()).toBe("");
  }
  const replies = await page.evaluate(() =>
    Promise.all([
      kyrIpc.getApiKeyStatus(),
      kyrIpc.getVudApiKeyStatus(),
      kyrIpc.getModelAuthStatus(),
    ]),
  );
  const events = JSON.stringify(await page.evaluate("events"));
  expect(events).toContain("vud-api-key-changed");
  expect([events, JSON.stringify(replies), await page.content(), log].join()).not.toContain(key);
});

const LOOKS = [
  { theme: "light", width: 1440, height: 900 },
  { theme: "dark", width: 900, height: 600 },
] as const;

test("every screen is accessible and fits, in a large light window and a small dark one", async () => {
  const { person, shows } = await sitDownWithLease();
  const { button } = person;
  const { page, window } = person.app;
  const inspect = async (screen: string, text: string | RegExp) => {
    for (const look of LOOKS) await inspectAs(look, screen, text);
  };
  const inspectAs = async (look: (typeof LOOKS)[number], name: string, text: string | RegExp) => {
    const { theme, width, height } = look;
    const screen = `${theme}-${name}`;
    await window.setViewportSize({ width, height });
    await window.emulateMedia({ colorScheme: theme });
    await page.locator(theme === "dark" ? "html.dark" : "html:not(.dark)").waitFor();
    await shows(text);
    const violations = await person.accessibilityViolations();
    await person.look(screen);
    expect.soft(violations, screen).toEqual([]);
    const tooWide = await page.evaluate(() =>
      [...document.querySelectorAll("*")]
        .filter((box) => getComputedStyle(box).overflowX === "auto")
        .filter((box) => box.scrollWidth > box.clientWidth)
        .map((box) => box.className),
    );
    expect.soft(tooWide, screen).toEqual([]);
  };

  await inspect("gate", SIGN_IN);
  await button("About").click();
  await inspect("gate-about", "Data folder");
  await button("Close settings").click();
  await button("Tessary").click({ clickCount: 5 });
  await inspect("gate-server", "Active server");
  await button("Sign in").click();
  await person.inBrowser(createAccount);

  await button("Privacy settings").click();
  await button("Dismiss privacy notice").waitFor({ state: "detached" });
  await inspect("privacy", "Share chats");
  const servers = { notes: { url: "https://mcp.notes.example/mcp" } };
  await page.evaluate((list) => kyrIpc.setMcpServers(list), servers);
  await button("MCP servers").click();
  await inspect("mcp", "Not signed in");
  await button("Sandbox").click();
  await inspect("sandbox", "Sandboxed tasks run no commands");
  await button("Tavri account").click();
  await inspect("account", "All products");
  await button("Change plan").click();
  await inspect("plans", "Recommended");
  await button("Buy Plus ↗").press("Enter");
  await inspect("paying", "Copy link");
  await window.keyboard.press("Escape");
  await openProviders(person);
  await inspect("providers", "No key is saved");

  await button("About").click();
  await button("Check for Updates").click();
  await inspect("about", "You're on the latest version.");
  // The confirmation is brief, so the page records it: a poll from outside could miss it.
  const labels = await button("Copy details").evaluateHandle((copy) => {
    const seen: string[] = [];
    const changes = { subtree: true, childList: true, characterData: true };
    new MutationObserver(() => seen.push(copy.textContent)).observe(copy, changes);
    return seen;
  });
  await button("Copy details").press("Enter");
  await expect.poll(() => labels.jsonValue()).toContain("Copied");
  await button("Acknowledgements").press("Enter");
  await page.locator("summary", { hasText: /^react-dom / }).click();
  await inspect("acknowledgements", /^react-dom /);
  await page.getByText("Permission is hereby granted").filter({ visible: true }).waitFor();
  await page.locator("summary", { hasText: "the browser engine" }).click();
  await page.locator("details details summary").first().click();
  await inspect("credits", "source code is published");
  await window.keyboard.press("Escape");
  await button(/^Open a folder/).waitFor();
});

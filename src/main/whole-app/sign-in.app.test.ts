import { execFile } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { promisify } from "node:util";
import { planAction } from "@kyr/desktop-protocol/billing-rules.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { modelProviders } from "@kyr/harness/llm/model-providers.ts";
import { resolveModel } from "@kyr/harness/llm/models.ts";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { signInAt } from "@kyr/local-services/testing/visitor.ts";
import { peekCachedCredentials, writeCachedCredentials } from "@kyr/tavri-auth/credentials.ts";
import { quietLogger } from "@kyr/tavri-auth/logging.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { ModelAuthService, routeSignInThroughAiGateway } from "../account/model-auth-service.ts";
import { TavriAuthService } from "../account/tavri-auth-service.ts";
import { handleTessaryLink } from "../app/deep-links.ts";
import { createDeveloperSettings } from "../settings/developer-settings.ts";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import { type Person, sitDown } from "../testing/person.ts";
import { createAccount, openPersonsBrowser } from "../testing/persons-browser.ts";
import { LAUNCHER_SCRIPT } from "../testing/running-app.ts";
import { processesBelow } from "../testing/strain/process-tree.ts";

declare const kyrIpc: DesktopClient;

/** What two harness processes of the same sign-in get when both ask for a token at once. */
async function tokensOfTwoProcesses(env: NodeJS.ProcessEnv): Promise<string[]> {
  const script = `
    const { getToken } = await import("@kyr/tavri-auth/get-token.ts");
    const { buildOAuthConfig, hostsFromEnv } = await import("@kyr/tavri-auth/oauth-config.ts");
    const hosts = hostsFromEnv({ credentialsPath: "unused", headless: true }, process.env);
    console.log(await getToken(buildOAuthConfig(hosts)));`;
  const run = () =>
    promisify(execFile)(process.execPath, ["--input-type=module", "--eval", script], { env });
  const outputs = await Promise.all([run(), run()]);
  return outputs.map(({ stdout }) => stdout.trim());
}

test("a person signs in, buys a plan and works with the model of the account", async () => {
  const services = await startTestServices();
  const browser = await openPersonsBrowser();
  const home = temporaryFolder();
  vi.stubEnv("VELTRANE_HARNESS_HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    TAVRI_API_BASE_URL: services.origin,
    VELTRANE_TAVRI_CREDENTIALS_PATH: "",
  };
  const settings = createDeveloperSettings(home, env, join(home, "cloud", "credentials.json"));

  // The sign-in, in the browser that the app opens.
  const account = new TavriAuthService({
    credentialsPath: settings.credentialsPath,
    env,
    async openBrowser(url) {
      const page = await browser.newPage();
      await page.goto(url);
      await createAccount(page);
    },
  });
  const models = new ModelAuthService({ openBrowser: () => {}, emit: () => {}, environment: env });
  routeSignInThroughAiGateway(account, models);
  const status = await account.signIn();
  expect(status.identity?.email).toBe("anna@example.com");
  expect(status.account?.shared?.allowance?.used).toBe(0);

  // A plan, bought on the page that the catalogue names.
  const free = await account.billingCatalog("monthly");
  if (free.kind !== "catalog") throw new Error(free.reason);
  const plan = free.catalog.plans.find(({ recommended }) => recommended);
  const choice = planAction(free.catalog, plan?.id ?? "");
  if (!plan || choice.kind !== "choose")
    throw new Error(`The plan can't be bought: ${choice.kind}`);
  const checkout = await browser.newPage();
  await checkout.goto(choice.checkoutUrl);
  await checkout.getByRole("button", { name: `Buy ${plan.name}` }).click();
  const back = await checkout.getByRole("link", { name: "Back to Tessary" }).getAttribute("href");
  const refreshed = Promise.withResolvers<void>();
  handleTessaryLink(back ?? "", {
    showWindow: () => {},
    broadcast: () => {},
    refreshAccount: () => account.getStatus().finally(refreshed.resolve),
    warn: refreshed.reject,
  });
  await refreshed.promise;
  const allowance = account.currentStatus().account?.shared?.allowance;
  expect(allowance?.total).toBe(Number(plan.monthlyIncludedUsd));

  // The model of a new job, which asks for a tool.
  expect((await models.getStatus()).model).toBe("veltrane-m");
  const authFile = models.authFile();
  const { model } = resolveModel({ environment: env, authFile, caller: "test" });
  const stream = modelProviders(authFile).streamSimple(model, {
    messages: [{ role: "user", content: "When is the rent due?", timestamp: 0 }],
    tools: [
      {
        name: "search_documents",
        description: "Searches the documents.",
        parameters: { type: "object", properties: { query: { type: "string" } } },
      },
    ],
  });
  const events: string[] = [];
  for await (const { type } of stream) events.push(type);
  expect(events).toContain("toolcall_delta");
  const { content, stopReason } = await stream.result();
  expect(stopReason).toBe("toolUse");
  expect(content).toContainEqual(
    expect.objectContaining({ type: "toolCall", name: "search_documents" }),
  );
  expect((await account.getStatus()).account?.shared?.allowance?.used).toBeGreaterThan(0);

  // Two harness processes that find the token expired.
  const credentials = peekCachedCredentials(settings.credentialsPath, quietLogger);
  if (!credentials) throw new Error("The sign-in was not stored.");
  writeCachedCredentials(settings.credentialsPath, { ...credentials, expiresAt: 0 });
  const before = services.requestCount("POST /oauth/token");
  const [first, second] = await tokensOfTwoProcesses(env);
  expect(second).toBe(first);
  expect(first).not.toBe(credentials.accessToken);
  expect(services.requestCount("POST /oauth/token") - before).toBe(1);
  expect(await account.viewerToken()).toBe(first);
});

test("after the local services had to move, the person signs in again and works on", async () => {
  const folder = temporaryFolder();
  const sentence = "The tenant pays a deposit of three months' rent.";
  writeFileSync(join(folder, "Lease.pdf"), await samplePdf([paragraph(100, sentence)]));
  const data = temporaryFolder();
  const ownCloud = { TESSARY_CLOUD_API_URL: "", TESSARY_CLOUD_DASHBOARD_URL: "" };
  const env = { ...ownCloud, TESSARY_JUDGE_URL: "", XDG_DATA_HOME: data };
  const person = await sitDown(folder, env, LAUNCHER_SCRIPT);
  await person.signIn();
  const gradedCitation = person.citation("Lease.pdf · p.1 — supported");
  await person.startJob("How much is the deposit?");
  await gradedCitation.waitFor();

  const { port } = JSON.parse(
    readFileSync(join(data, "tessary/local-services/address.json"), "utf8"),
  );
  const services = processesBelow(person.app.process.pid!).find(({ command }) =>
    command.includes("local-services"),
  );
  process.kill(services!.pid, "SIGKILL");
  const other = createServer((socket) => socket.destroy());
  onTestFinished(() => void other.close());
  await untilPasses(() => once(other.listen(port, "127.0.0.1"), "listening"));

  await person.button("Sign in to Veltrane Tavri").click();
  await signInAt(await person.opened.next());
  await person.app.page.locator("aside").getByText("deposit").first().click();
  await person.ask("What is the deposit?");
  await gradedCitation.nth(1).waitFor();
  await (await pdfViewer(person)).getByText("The tenant pays").waitFor();
  await person.look("moved-services");
});

/** As after a night: the next start has to refresh the sign-in. */
function expireSignIn({ configHome }: Person): void {
  const folder = join(configHome, "tessary");
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    const credentials = peekCachedCredentials(path, quietLogger);
    if (credentials) writeCachedCredentials(path, { ...credentials, expiresAt: 0 });
  }
}

test("a person works on in a network that swallows everything, until the server ends their sign-in", async () => {
  const person = await sitDown(temporaryFolder());
  await person.signIn();
  expireSignIn(person);
  const { faults } = person.services;
  faults.plan("GET /.well-known/oauth-authorization-server", { kind: "delay", ms: 60_000 });
  const answer = faults.plan("POST /oauth/token", { kind: "delay", ms: 60_000 });
  await person.restart();
  await person.button(/^Open a folder/).waitFor({ timeout: 4000 });
  await person.app.page.evaluate(() => location.reload());
  await person.button(/^Open a folder/).waitFor({ timeout: 4000 });

  answer();
  const refusal = { kind: "refuse", status: 400, body: { error: "invalid_grant" } } as const;
  faults.plan("POST /oauth/token", refusal);
  await untilPasses(() => person.app.page.evaluate(() => kyrIpc.getAuthStatus()));
  await person.button("Sign in to Veltrane Tavri").waitFor();
});

test("a person whose sign-in the server no longer refreshes signs in again, or leaves that server", async () => {
  const person = await sitDown(temporaryFolder());
  await person.signIn();
  expireSignIn(person);
  const refusal = { kind: "refuse", status: 404, body: "" } as const;
  const endRefusals = person.services.faults.plan("POST /oauth/token", refusal);
  await person.restart();
  const { page } = person.app;
  await page.getByText("Token refresh failed (404)").first().waitFor();
  const server = { tavriApiBaseUrl: person.services.origin, authServerUrl: person.services.origin };
  await page.evaluate((same) => kyrIpc.setDeveloperSettings(same), server);

  await person.button("Sign in to Veltrane Tavri").click();
  const signInPage = await person.opened.next();
  endRefusals();
  await signInAt(signInPage);
  await person.button(/^Open a folder/).waitFor();
});

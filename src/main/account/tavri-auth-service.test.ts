/*
 * Runs the sign-in service against local test servers, from the first sign-in to refusals, expired
 * tokens and a change of server. Each test gets its own service from `start`, which gathers
 * emitted statuses and refusals in one list and logged warnings in another, so their order can be
 * compared exactly. Faults planned on a server's routes make chosen requests fail. Where the order
 * of answers matters, `heldAccount` replaces the account read, and the test settles each read
 * itself.
 */
import { mkdirSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import type { TavriAccountSummary } from "@kyr/desktop-protocol/records.ts";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { signInAt } from "@kyr/local-services/testing/visitor.ts";
import { expireCachedAccessToken } from "@kyr/tavri-auth/credentials.ts";
import { quietLogger } from "@kyr/tavri-auth/logging.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { beforeEach, describe, expect, test, vi } from "vitest";
import {
  SigninInProgressError,
  type TavriAuthOptions,
  TavriAuthService,
} from "./tavri-auth-service.ts";

const NOT_SIGNED_IN = { signedIn: false, required: true };

// Vitest runs the returned function after each test, so the stubbed variable doesn't outlast it.
beforeEach(() => {
  vi.stubEnv("VELTRANE_TAVRI_LOG", "off");
  return () => vi.unstubAllEnvs();
});

/** The service at the local cloud, with all that it emits and logs. */
async function start(options: Partial<TavriAuthOptions> = {}) {
  const services = await startTestServices();
  // The service keeps this very object and reads it at each use. Tests therefore change the server
  // or add a key by writing to it after the service exists.
  const env: Record<string, string | undefined> = {
    AUTH_SERVER_URL: services.origin,
    TAVRI_API_BASE_URL: services.origin,
  };
  const credentialsPath = join(temporaryFolder(), "tessary", "credentials.json");
  const told: string[] = [];
  const warnings: string[] = [];
  const write = (message: string) => void warnings.push(message);
  // `options` is spread last, so a test can replace any default, such as the browser opener.
  const service = new TavriAuthService({
    ...{ credentialsPath, env, openBrowser: signInAt },
    logger: { debug() {}, info() {}, warn: write, error: write },
    ...options,
  });
  // Both listeners push into the same list, which makes the order between a status and a refusal
  // visible.
  service.onStatusChanged(({ signedIn }) => told.push(signedIn ? "in" : "out"));
  service.onRefused(({ product }) => told.push(product));
  return { services, service, env, credentialsPath, told, warnings };
}

/** An account read that each test answers when it wants to. */
function heldAccount() {
  // The resolvers of unanswered reads, oldest first. Answering one removes it, so those behind it
  // move up by one position.
  const answers: ((account: TavriAccountSummary) => void)[] = [];
  const fetchAccount = () => new Promise<TavriAccountSummary>((resolve) => answers.push(resolve));
  // The service awaits its configuration and a token before it reads the account, so a read is not
  // pending as soon as the call returns.
  const asked = (position = 0) =>
    eventually(() => expect(answers.length).toBeGreaterThan(position));
  const answer = async (account: TavriAccountSummary = {}, position = 0) => {
    await asked(position);
    answers.splice(position, 1)[0]?.(account);
  };
  return { fetchAccount, asked, answer };
}

test("signs in, reports the account, opens the services, and signs out", async () => {
  const { service, told, credentialsPath, services } = await start();
  expect(await service.getStatus()).toEqual(NOT_SIGNED_IN);
  await expect(service.assertSignedIn()).rejects.toThrow("sign in before starting a task.");
  await expect(service.viewerToken()).rejects.toThrow("sign in to open a PDF.");
  // Only `getStatus` emitted here. `assertSignedIn` published the same status again, which the
  // emitter drops, and `viewerToken` publishes nothing.
  expect(told).toEqual(["out"]);

  const status = await service.signIn();
  // The order of the keys counts as well: `required` comes last because it is added when the
  // status is published. The emitter compares JSON texts, so a changed order would pass for a new
  // status.
  expect(Object.keys(status)).toEqual(["signedIn", "expiresAt", "account", "identity", "required"]);
  expect(status.identity?.email).toBe("anna@example.com");
  expect(status.account?.products?.map(({ product }) => product)).toEqual([
    "data_extraction",
    "processor",
    "viewer",
    "ai_gateway",
  ]);
  expect(status.account?.shared?.allowance?.used).toBe(0);
  expect(await service.getStatus()).toEqual(status);
  await service.assertSignedIn();
  const gateway = service.aiGatewaySession();
  expect(gateway?.endpoint).toBe(services.origin);
  expect(await gateway?.token()).toBe(await service.viewerToken());
  expect(told).toEqual(["out", "in"]);

  await service.signOut();
  // A second sign-out finds no credentials to delete and must not fail. Its status equals the last
  // one, so "out" is told only once more.
  await service.signOut();
  expect(service.currentStatus()).toEqual(NOT_SIGNED_IN);
  expect(told).toEqual(["out", "in", "out"]);

  // A folder in the file's place is something that can't be deleted so.
  await service.signIn();
  rmSync(credentialsPath);
  mkdirSync(credentialsPath);
  // The deletion throws before the signed-out status is published, so the service goes on
  // reporting the sign-in.
  await expect(service.signOut()).rejects.toThrow("You are still signed in");
  expect(service.currentStatus().signedIn).toBe(true);
});

test("until the server has answered, the stored sign-in counts", async () => {
  const { service, services, env, credentialsPath } = await start();
  const { identity } = await service.signIn();
  // Without a valid access token, each `getStatus` has to call the token route, where the faults
  // below are planned.
  await expireCachedAccessToken({ credentialsPath, logger: quietLogger });
  // A new service on the same file has published nothing yet, so `currentStatus` falls back to the
  // stored credentials.
  const afterRestart = () => new TavriAuthService({ credentialsPath, env, openBrowser: signInAt });
  // Only the 404 counts as the server refusing the sign-in. A dropped connection, a 503 and a 429
  // leave the question open, so the stored sign-in stays.
  const cases = [
    { fault: { kind: "drop", afterBytes: 0 }, stays: true },
    { fault: { kind: "refuse", status: 503 }, stays: true },
    { fault: { kind: "refuse", status: 429 }, stays: true },
    { fault: { kind: "refuse", status: 404 }, stays: false },
  ] as const;
  for (const { fault, stays } of cases) {
    const endFault = services.faults.plan("POST /oauth/token", fault);
    const next = afterRestart();
    const told = vi.fn();
    next.onStatusChanged(told);
    expect(next.currentStatus()).toMatchObject({ signedIn: true, required: true, identity });
    // The call fails in every case, even in the one where the signed-out status is published
    // first.
    await expect(next.getStatus()).rejects.toThrow();
    expect(next.currentStatus().signedIn).toBe(stays);
    expect(told.mock.calls).toEqual(stays ? [] : [[NOT_SIGNED_IN]]);
    endFault();
  }
  await service.signOut();
  expect(afterRestart().currentStatus()).toEqual(NOT_SIGNED_IN);
});

test("a product whose usage can't be read is left out", async () => {
  const { service, services } = await start();
  // Each plan spoils one request, so two of the four products fail, one by an unreadable answer
  // and one by a lost connection. The other two remain.
  services.faults.plan("GET /account/:product/usage", { kind: "nonsense" }, 1);
  services.faults.plan("GET /account/:product/usage", { kind: "drop", afterBytes: 0 }, 1);
  const { account } = await service.signIn();
  expect(account?.products).toHaveLength(2);
});

test("a status that was being read at a sign-out is dropped", async () => {
  const { fetchAccount, asked, answer } = heldAccount();
  const { service, told } = await start({ fetchAccount });
  const signIn = service.signIn();
  await answer();
  await signIn;
  const reading = service.getStatus();
  // Waits until the read is under way, so that the sign-out falls between the token check and the
  // account's answer.
  await asked();
  await service.signOut();
  await answer({ usedCredits: 1 });
  // The sign-in was reading 1, this one is reading 2, and the sign-out published as 3. As 2 is
  // below 3, the late result is discarded and the caller gets the present status.
  expect(await reading).toEqual(NOT_SIGNED_IN);
  expect(told).toEqual(["in", "out"]);
});

test("of two readings at once, the one that began later counts", async () => {
  const { fetchAccount, answer } = heldAccount();
  const { service } = await start({ fetchAccount });
  const signIn = service.signIn();
  await answer();
  await signIn;
  const older = service.getStatus();
  const newer = service.getStatus();
  // Position 1 is the newer read. It is answered first, and the older one, still at position 0,
  // comes too late to replace it.
  await answer({ usedCredits: 2 }, 1);
  expect((await newer).account).toEqual({ usedCredits: 2 });
  await answer({ usedCredits: 1 });
  expect(await older).toEqual(await newer);
  expect(service.currentStatus()).toEqual(await newer);
});

test("a newer sign-in ends the one that waits in the browser", async () => {
  const pages: string[] = [];
  // `push` returns the new length, so the first page is left unanswered and its sign-in hangs.
  // Later pages are signed in at once.
  const openBrowser = (url: string) => (pages.push(url) === 1 ? undefined : signInAt(url));
  const { service } = await start({ openBrowser });
  const first = service.signIn();
  await eventually(() => expect(pages).toHaveLength(1));
  const change = service.changeServer(async () => "unused");
  await expect(change).rejects.toThrow(SigninInProgressError);
  const second = service.signIn();
  // An ended sign-in resolves with the present status instead of rejecting. The second one waits
  // for that before it asks for a token.
  expect(await first).toEqual(NOT_SIGNED_IN);
  expect((await second).signedIn).toBe(true);
  // The first page's address carries the local callback of its sign-in. That the fetch fails shows
  // that nothing listens there any longer.
  const callback = new URL(pages[0] ?? "").searchParams.get("redirect_uri") ?? "";
  await expect(fetch(callback)).rejects.toThrow("fetch failed");
});

test("asks for consent again when the service wants it to show plans", async () => {
  const openBrowser = vi.fn(signInAt);
  const { service, services } = await start({ openBrowser });
  expect(await service.billingCatalog("monthly")).toMatchObject({ reason: "unsupported" });
  await service.signIn();
  await service.signIn();
  // The second sign-in found a usable token, so it needed no browser.
  expect(openBrowser).toHaveBeenCalledTimes(1);

  const refusal = { kind: "refuse", status: 403, body: { error: "insufficient_scope" } } as const;
  services.faults.plan("GET /account/billing/plans", refusal, 1);
  expect(await service.billingCatalog("monthly")).toMatchObject({ reason: "sign-in-again" });
  await service.signIn();
  await service.signIn();
  // The refused catalog makes just the next sign-in ask for consent. Success clears that wish, so
  // the one after it opens nothing: 1 + 1 = 2.
  expect(openBrowser).toHaveBeenCalledTimes(2);
  expect(await service.billingCatalog("monthly")).toMatchObject({ kind: "catalog" });
});

test("signs in without email and plans when the server does not say what it offers", async () => {
  const { service, services, warnings } = await start();
  services.faults.plan("GET /.well-known/oauth-authorization-server", { kind: "nonsense" });
  expect((await service.signIn()).identity).not.toHaveProperty("email");
  expect(await service.billingCatalog("monthly")).toMatchObject({ reason: "unsupported" });
  // Exactly one warning, although the catalog needed the scopes too: a failed discovery is
  // remembered until the next sign-in.
  expect(warnings).toEqual([
    expect.stringContaining(
      `could not read ${services.origin}'s scopes; signing in without email or billing: `,
    ),
  ]);
});

test("a sign-in asks the server again for its scopes if that failed at the start", async () => {
  const { service, services } = await start();
  services.faults.plan("GET /.well-known/oauth-authorization-server", { kind: "nonsense" }, 1);
  // Uses up the single planned fault, so the sign-in below starts from a failed discovery and has
  // to ask again.
  await service.getStatus();
  expect((await service.signIn()).identity?.email).toBe("anna@example.com");
  expect(await service.billingCatalog("monthly")).toMatchObject({ kind: "catalog" });
});

describe("refusals", () => {
  test("are reported after the new balance, once in a while for each product", async () => {
    let now = 0;
    const { fetchAccount, answer } = heldAccount();
    const { service, told } = await start({ now: () => now, fetchAccount });
    const signIn = service.signIn();
    await answer();
    await signIn;
    // Empties the list in place, because the listeners hold on to this array.
    told.length = 0;

    const first = service.noteRefusal({ product: "viewer" });
    now = 3000;
    await service.noteRefusal({ product: "viewer", code: "late" });
    expect(told).toEqual([]);
    await answer({ usedCredits: 1 });
    await first;
    // The balance differs from the one at sign-in, so its status is emitted, and the refusal only
    // after it. The refusal at 3000 fell into the quiet time and left no trace.
    expect(told).toEqual(["in", "viewer"]);

    now = 32_000;
    await service.noteRefusal({ product: "viewer" });
    // The quiet time runs from the emission at 3000, not from the arrival at 0: 32,000 − 3000 =
    // 29,000, still below 30,000. At 34,000 it is 31,000, and the refusal passes.
    expect(told).toHaveLength(2);
    const other = service.noteRefusal({ product: "processor" });
    await answer({ usedCredits: 1 });
    await other;
    now = 34_000;
    const third = service.noteRefusal({ product: "viewer" });
    await answer({ usedCredits: 1 });
    await third;
    expect(told).toEqual(["in", "viewer", "processor", "viewer"]);
  });

  test("don't wait for a slow balance, nor for one that fails", async () => {
    const { fetchAccount, answer } = heldAccount();
    const options = { fetchAccount, balanceWaitMs: 50 };
    const { service, services, told, warnings, credentialsPath } = await start(options);
    const signIn = service.signIn();
    await answer();
    await signIn;
    // Nobody answers this account read, so the refusal is emitted once the 50 ms are over, with no
    // new status before it.
    await service.noteRefusal({ product: "viewer" });
    expect(told).toEqual(["in", "viewer"]);

    await expireCachedAccessToken({ credentialsPath, logger: quietLogger });
    services.faults.plan("POST /oauth/token", { kind: "refuse", status: 503 });
    await service.noteRefusal({ product: "processor" });
    expect(told).toEqual(["in", "viewer", "processor"]);
    const reason =
      "could not re-read the Tavri balance after a refusal: Token refresh failed (503)";
    // The refusal may stop waiting before the failed read is logged, hence the repeated check.
    await eventually(() => expect(warnings).toContain(reason));
  });
});

describe("a change of the server", () => {
  test("is refused to who is signed in, and makes the old server's answers void", async () => {
    const { service, env, told, credentialsPath, services } = await start();
    const other = await startTestServices();
    await service.signIn();
    const activate = vi.fn(async () => {
      env.AUTH_SERVER_URL = other.origin;
      env.TAVRI_API_BASE_URL = other.origin;
      return join(dirname(credentialsPath), "other.json");
    });
    const refused = service.changeServer(activate);
    await expect(refused).rejects.toThrow("Sign out before changing the Tavri server.");
    expect(activate).not.toHaveBeenCalled();

    // The session remembers the endpoint of this moment. Its `token` compares that with the
    // present server, so it rejects after the change.
    const gateway = service.aiGatewaySession();
    await service.signOut();
    await service.noteRefusal({ product: "viewer" });
    const changing = service.changeServer(activate);
    // The change blocks sign-ins from its first synchronous step, before `activate` has run.
    await expect(service.signIn()).rejects.toThrow(SigninInProgressError);
    await changing;
    await expect(gateway?.token()).rejects.toThrow("The Tavri server changed.");
    expect(service.tavriApiBaseUrl()).toBe(other.origin);
    // Adopting a server clears the quiet times, so a second refusal for the same product is told
    // at once.
    await service.noteRefusal({ product: "viewer" });
    expect(told).toEqual(["in", "out", "viewer", "viewer"]);

    const before = services.requestCount("POST /oauth/token");
    await service.signIn();
    expect(services.requestCount("POST /oauth/token")).toBe(before);
    expect(other.requestCount("POST /oauth/token")).toBe(1);
  });
});

test("a sign-in that its server no longer refreshes can be left for another server", async () => {
  const { service, services, credentialsPath } = await start();
  await service.signIn();
  await expireCachedAccessToken({ credentialsPath, logger: quietLogger });
  services.faults.plan("POST /oauth/token", { kind: "refuse", status: 404 });
  // The last published status still says signed in. The change goes ahead only because a status
  // that can't be read counts as signed out.
  await expect(service.getStatus()).rejects.toThrow("Token refresh failed (404)");
  const activate = vi.fn(async () => join(dirname(credentialsPath), "other.json"));
  await service.changeServer(activate);
  expect(activate).toHaveBeenCalledOnce();
});

test("keys in the environment replace the sign-in", async () => {
  const { service, env } = await start();
  env.VELTRANE_TAVRI_PROCESSOR_API_KEY = "key";
  expect(await service.getStatus()).toEqual({ signedIn: true, required: true });
  await service.assertSignedIn();
  expect(service.metersViewer()).toBe(false);
  expect(service.aiGatewaySession()).toBeUndefined();
  expect(await service.billingCatalog("annual")).toMatchObject({ reason: "unsupported" });
  // Static keys don't serve here: the viewer needs a token from a real sign-in, and there is none.
  await expect(service.viewerToken()).rejects.toThrow("sign in to open a PDF.");
  const change = service.changeServer(async () => "unused");
  await expect(change).rejects.toThrow("Sign out before changing the Tavri server.");
});

/*
 * Runs the browser sign-in against local test services, with the test playing the browser.
 * beginSignIn starts the flow and stops once the authorize URL is known. A test then approves the
 * sign-in, sends a redirect to the loopback listener and checks three things: the page shown, how
 * the flow's promise settles, and how often a code was exchanged. Faults planned on the token
 * endpoint make the exchange slow or make it fail.
 */
import { once } from "node:events";
import { get } from "node:http";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { approveSignIn } from "@kyr/local-services/testing/visitor.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { expect, test, vi } from "vitest";
import { CALLBACK_TIMEOUT_MS, performBrowserOAuthFlow } from "./browser-flow.ts";
import type { CachedCredentials } from "./credentials.ts";
import { DEFAULT_SCOPES } from "./oauth-config.ts";
import { configFor } from "./testing/sign-in.ts";

/** A sign-in whose browser waits for the test. */
async function beginSignIn(changes: { signal?: AbortSignal } = {}) {
  const services = await startTestServices();
  const config = { ...configFor(services.origin, false), ...changes };
  // The opener hands the URL to the test instead of showing it, so the flow stays waiting for a
  // redirect.
  const opened = Promise.withResolvers<URL>();
  const signIn = performBrowserOAuthFlow(config, (url) => opened.resolve(new URL(url)));
  // Keeps a rejection that comes before the test awaits signIn from being reported as unhandled.
  // signIn itself still rejects for the test.
  signIn.catch(() => {});
  const authorizeUrl = await opened.promise;
  const redirectUri = new URL(authorizeUrl.searchParams.get("redirect_uri") ?? "");
  const exchanges = () => services.requestCount("POST /oauth/token");
  return { services, config, signIn, authorizeUrl, redirectUri, exchanges };
}

test("asks for the scopes and the API, and brings back credentials that work", async () => {
  const { signIn, authorizeUrl, redirectUri, services } = await beginSignIn();
  // The order is that of the query.set calls. The challenge has 43 characters because a SHA-256
  // hash of 32 bytes takes that many in unpadded base64url, and the state has 32 because 16 random
  // bytes are written in hex.
  expect(authorizeUrl.search).toMatch(
    /^\?response_type=code&client_id=tessary_desktop&redirect_uri=http%3A%2F%2Flocalhost%3A\d+%2Fcallback&code_challenge=[\w-]{43}&code_challenge_method=S256&state=[0-9a-f]{32}&scope=product%3Aprocessor\+/,
  );
  expect(authorizeUrl.searchParams.get("resource")).toBe(services.origin);

  // Neither path may end the sign-in. "//" has no host and can't be parsed as a URL even with a
  // base, so it covers the null result of URL.parse.
  for (const path of ["/favicon.ico", "//"]) {
    const [reply] = await once(get({ port: redirectUri.port, path }), "response");
    expect(reply.resume().statusCode).toBe(404);
  }
  const page = await fetch(await approveSignIn(authorizeUrl));
  expect(page.status).toBe(200);
  expect(await page.text()).toContain("<h1>You're signed in</h1>");

  const credentials: CachedCredentials = await signIn;
  expect(credentials).toMatchObject({ clientId: "tessary_desktop", scopes: DEFAULT_SCOPES });
  expect(credentials.expiresAt).toBeGreaterThan(Date.now() + 3_500_000);
  const headers = { authorization: `Bearer ${credentials.accessToken}` };
  expect((await fetch(`${services.origin}/account/info`, { headers })).status).toBe(200);
  // The listener closes before signIn settles, so a later visit finds nothing on that port.
  await expect(fetch(redirectUri)).rejects.toThrow("fetch failed");
});

// Each row gives the query, the error for the app and the text for the browser. An error without
// the right state is reported as a mismatch, and its own text is not repeated. The description
// with markup stays raw in the error and is escaped in the page.
test.each([
  [
    "?error=access_denied&state=STATE",
    "OAuth authorization failed: access_denied",
    "access_denied",
  ],
  [
    "?error=x&error_description=%3Cb%3Eno%3C/b%3E&state=STATE",
    "OAuth authorization failed: <b>no</b>",
    "&lt;b&gt;no&lt;/b&gt;",
  ],
  ["?code=CODE&state=forged", "OAuth state mismatch", "not the one Tessary opened"],
  ["?code=CODE", "OAuth state mismatch", "not the one Tessary opened"],
  ["?error=Call+555-0100", "OAuth state mismatch", "not the one Tessary opened"],
  ["?state=STATE&code=", "No authorization code received", "No authorization code was received"],
])("refuses the redirect %s and exchanges nothing", async (query, message, shown) => {
  const { signIn, authorizeUrl, redirectUri, exchanges } = await beginSignIn();
  const callback = await approveSignIn(authorizeUrl);
  // STATE and CODE stand for the real values of this sign-in, so a row fails only for the part it
  // leaves out or forges.
  const filled = query
    .replace("STATE", callback.searchParams.get("state") ?? "")
    .replace("CODE", callback.searchParams.get("code") ?? "");
  const page = await fetch(new URL(filled, redirectUri));
  expect(page.status).toBe(400);
  expect(await page.text()).toContain(shown);
  await expect(signIn).rejects.toThrow(message);
  expect(exchanges()).toBe(0);
});

test("a redirect that comes twice spends its code once", async () => {
  const { signIn, authorizeUrl, services, exchanges } = await beginSignIn();
  // The delay keeps the first exchange running while the second redirect arrives, so both requests
  // wait for the same promise.
  services.faults.plan("POST /oauth/token", { kind: "delay", ms: 100 });
  const callback = await approveSignIn(authorizeUrl);
  const pages = await Promise.all([fetch(callback), fetch(callback)]);
  expect(pages.map(({ status }) => status)).toEqual([200, 200]);
  expect(exchanges()).toBe(1);

  const { accessToken } = await signIn;
  const headers = { authorization: `Bearer ${accessToken}` };
  expect((await fetch(`${services.origin}/account/info`, { headers })).status).toBe(200);
});

test.each([
  [{ kind: "refuse", status: 503 }, "Token exchange failed (503)"],
  [{ kind: "nonsense" }, "Token exchange response: Unexpected token '<' in JSON"],
  [{ kind: "nonsense", body: '{"token":1}' }, "Token exchange response malformed"],
] as const)("shows that the exchange failed by %j", async (fault, message) => {
  const { signIn, authorizeUrl, services } = await beginSignIn();
  services.faults.plan("POST /oauth/token", fault);
  const page = await fetch(await approveSignIn(authorizeUrl));
  // A failed exchange is no refusal of the redirect, so it gives 500 and a general text. The
  // details go only to the rejected promise.
  expect(page.status).toBe(500);
  expect(await page.text()).toContain("Something went wrong while signing in.");
  await expect(signIn).rejects.toThrow(message);
});

test("ends with its signal, also during the exchange, without a page", async () => {
  const cancellation = new AbortController();
  const { signIn, authorizeUrl, services, exchanges } = await beginSignIn({
    signal: cancellation.signal,
  });
  services.faults.plan("POST /oauth/token", { kind: "delay", ms: 60_000 });
  const page = fetch(await approveSignIn(authorizeUrl));
  page.catch(() => {});
  // Waits until the token request has arrived, so that the abort falls within the exchange.
  await eventually(() => expect(exchanges()).toBe(1));
  cancellation.abort(new Error("superseded"));
  await expect(signIn).rejects.toThrow("superseded");
  await expect(page).rejects.toThrow("fetch failed");
});

test("ends when no browser opens, and when nobody comes back from it", async () => {
  // No services are needed, since a code is exchanged only after a redirect, and none comes here.
  const config = configFor("http://127.0.0.1:1", false);
  const failing = performBrowserOAuthFlow(config, async () => {
    throw new Error("no browser");
  });
  await expect(failing).rejects.toThrow("no browser");

  // Only setTimeout is faked, which leaves the rest of the listener's work on real time.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  try {
    // The opener runs before the time limit is set. The microtask puts off the jump of 300,000 ms
    // until the flow has gone on to wait.
    const waiting = performBrowserOAuthFlow(config, () =>
      queueMicrotask(() => vi.advanceTimersByTime(CALLBACK_TIMEOUT_MS)),
    );
    await expect(waiting).rejects.toThrow("OAuth authentication timed out after 5 minutes");
  } finally {
    vi.useRealTimers();
  }
});

import { createHash, randomBytes } from "node:crypto";
import type { Server, ServerResponse } from "node:http";
import { startLoopbackServer } from "@kyr/node-kit/loopback-server.ts";
import { withinTime } from "@kyr/node-kit/within-time.ts";
import { callbackPage, escapeHtml } from "./callback-page.ts";
import type { CachedCredentials } from "./credentials.ts";
import type { OAuthFlowConfig } from "./oauth-config.ts";
import { exchangeCodeForToken } from "./token-endpoint.ts";

/**
 * Sign-in in the browser: the authorization-code flow for native apps, with PKCE and a one-shot
 * listener on this machine that takes the browser's redirect.
 */

/** How long the person has for the sign-in. */
export const CALLBACK_TIMEOUT_MS = 5 * 60 * 1000;

/** Shows a page in the person's browser; fails when it can't. */
export type BrowserOpener = (url: string) => unknown;

/** Why a redirect ends the sign-in: for the app, and in HTML for the person in the browser. */
class CallbackRefusal extends Error {
  readonly lines: readonly string[];

  constructor(message: string, ...lines: string[]) {
    super(message);
    this.lines = lines;
  }
}

/** Signs in and returns the new credentials, which are not stored yet. */
export async function performBrowserOAuthFlow(
  config: OAuthFlowConfig,
  openBrowser: BrowserOpener,
): Promise<CachedCredentials> {
  const { clientId, signal, logger } = config;
  if (!clientId) {
    throw new Error("No OAuth client id configured; dynamic client registration is not supported");
  }
  signal?.throwIfAborted();
  const verifier = randomBytes(32).toString("base64url");
  const state = randomBytes(16).toString("hex");
  const { listener, port } = await startCallbackServer();
  const redirectUri = `http://localhost:${port}/callback`;
  const outcome = Promise.withResolvers<CachedCredentials>();

  let exchange: Promise<CachedCredentials> | undefined;
  listener.on("request", async ({ url = "" }, response) => {
    const callback = URL.parse(url, redirectUri);
    if (callback?.pathname !== "/callback") {
      return answer(response, 404, "Not found", "text/plain");
    }
    try {
      const code = readCallback(callback.searchParams, state);
      // A code works once, and the browser may send the same redirect again.
      exchange ??= exchangeCodeForToken(config, clientId, code, verifier, redirectUri);
      const credentials = await exchange;
      signal?.throwIfAborted();
      showPage(response, 200, "You're signed in", [
        "You can close this tab and go back to Tessary.",
      ]);
      outcome.resolve(credentials);
    } catch (error) {
      if (signal?.aborted) return;
      const isRefusal = error instanceof CallbackRefusal;
      showPage(response, isRefusal ? 400 : 500, "Sign-in failed", isRefusal ? error.lines : BROKEN);
      outcome.reject(error);
    }
  });

  const abort = () => {
    outcome.reject(signal?.reason);
    listener.closeAllConnections();
  };
  signal?.addEventListener("abort", abort, { once: true });
  try {
    signal?.throwIfAborted();
    logger.info("OAuth callback server listening", { port, redirectUri });
    const challenge = createHash("sha256").update(verifier).digest("base64url");
    logger.info("Opening browser for Veltrane authentication...");
    const url = buildAuthorizeUrl(config, clientId, redirectUri, challenge, state);
    Promise.try(openBrowser, url).catch(outcome.reject);
    const late = "OAuth authentication timed out after 5 minutes";
    return await withinTime(outcome.promise, CALLBACK_TIMEOUT_MS, late);
  } finally {
    signal?.removeEventListener("abort", abort);
    listener.close();
  }
}

/** Listens for the browser's redirect. */
function startCallbackServer(): Promise<{ listener: Server; port: number }> {
  return startLoopbackServer("Failed to get callback server address");
}

function buildAuthorizeUrl(
  { authorizeUrl, scopes, resource }: OAuthFlowConfig,
  clientId: string,
  redirectUri: string,
  challenge: string,
  state: string,
): string {
  const url = new URL(authorizeUrl);
  const query = url.searchParams;
  query.set("response_type", "code");
  query.set("client_id", clientId);
  query.set("redirect_uri", redirectUri);
  query.set("code_challenge", challenge);
  query.set("code_challenge_method", "S256");
  query.set("state", state);
  if (scopes.length > 0) query.set("scope", scopes.join(" "));
  if (resource) query.set("resource", resource);
  return url.href;
}

/** The code of the redirect, which must answer this sign-in. */
function readCallback(query: URLSearchParams, state: string): string {
  // Check the state first: any web page can send the browser here with an error text of its own.
  if (query.get("state") !== state) {
    throw new CallbackRefusal(
      "OAuth state mismatch",
      "This sign-in link is not the one Tessary opened. Close this tab and sign in again.",
    );
  }
  const error = query.get("error");
  if (error) {
    const description = query.get("error_description") ?? error;
    throw new CallbackRefusal(
      `OAuth authorization failed: ${description}`,
      escapeHtml(description),
      "You can close this tab and try again.",
    );
  }
  const code = query.get("code");
  if (code) return code;
  throw new CallbackRefusal(
    "No authorization code received",
    "No authorization code was received. Close this tab and sign in again.",
  );
}

const BROKEN = ["Something went wrong while signing in. Close this tab and try again."];

function showPage(
  response: ServerResponse,
  status: number,
  title: string,
  lines: readonly string[],
) {
  answer(response, status, callbackPage(title, lines, status !== 200), "text/html; charset=utf-8");
}

function answer(response: ServerResponse, status: number, body: string, type: string): void {
  // An open connection would keep the listener, and with it the process, alive.
  response.writeHead(status, { "content-type": type, connection: "close" }).end(body);
}

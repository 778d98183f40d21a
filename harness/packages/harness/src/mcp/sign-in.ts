import { randomBytes, randomUUID } from "node:crypto";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type {
  OAuthClientProvider,
  OAuthDiscoveryState,
} from "@modelcontextprotocol/sdk/client/auth.js";
import type {
  OAuthClientInformationMixed,
  OAuthTokens,
} from "@modelcontextprotocol/sdk/shared/auth.js";
import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import { fetchChecked, shortAnswer } from "./checked-fetch.ts";
import { followRedirectsGuarded, isRedirect } from "./guarded-redirects.ts";
import { CALLBACK_PATH, CANCELLED, listenForRedirect } from "./loopback.ts";
import { replaceRecord, writeMcpOAuthRecord } from "./oauth-records.ts";
import { assertRemoteMcpUrlAllowed, type UrlGuard } from "./url-guard.ts";

/** How long the person has in the browser, in milliseconds. */
const SIGN_IN_TIMEOUT_MS = 5 * 60 * 1000;

const CLIENT_NAME = "Tessary";
const NO_REGISTRATION = "Incompatible auth server: does not support dynamic client registration";

export interface McpSignInOptions {
  /** The folder of the records. */
  dir: string;
  serverName: string;
  serverUrl: string;
  /** Shows the authorization page to the person. */
  openBrowser: (url: string) => unknown;
  /** Gives the sign-in up. */
  signal?: AbortSignal;
  validateUrl?: UrlGuard;
  timeoutMs?: number;
}

/** What a sign-in has gathered so far. */
interface PendingSignIn {
  client?: OAuthClientInformationMixed;
  tokens?: OAuthTokens;
  codeVerifier?: string;
  discovery?: OAuthDiscoveryState;
}

/** Signs in to an MCP server in the browser, and stores the sign-in when it is complete. */
export async function signInToMcpServer(options: McpSignInOptions): Promise<void> {
  try {
    await signIn({ ...options, validateUrl: options.validateUrl ?? assertRemoteMcpUrlAllowed });
  } catch (cause) {
    const message = `Could not sign in to "${options.serverName}": ${reasonOf(cause, options)}`;
    throw new Error(message, { cause });
  }
}

function reasonOf(error: unknown, { serverUrl, signal }: McpSignInOptions): string {
  if (signal?.aborted) return CANCELLED;
  const message = describeError(error);
  if (message !== NO_REGISTRATION) return message;
  return `${new URL(serverUrl).host} does not let apps register themselves (OAuth dynamic client registration), so Tessary cannot sign in to it.`;
}

type GuardedSignIn = McpSignInOptions & { validateUrl: UrlGuard };

async function signIn(options: GuardedSignIn): Promise<void> {
  const { serverName, serverUrl, signal, timeoutMs = SIGN_IN_TIMEOUT_MS } = options;
  const listener = await listenForRedirect();
  try {
    throwIfCancelled(signal);
    const { auth } = await import("@modelcontextprotocol/sdk/client/auth.js");
    const state = randomBytes(16).toString("hex");
    const redirectUrl = `http://127.0.0.1:${listener.port}${CALLBACK_PATH}`;
    const pending: PendingSignIn = {};
    const provider = authorizationClient(pending, state, redirectUrl, options);
    const flow = { serverUrl, fetchFn: guardedFetch(options) };
    const code = listener.code(state, timeoutMs, signal);
    // Avoids an unhandled rejection before the promise is awaited.
    code.catch(() => {});

    const begun = await auth(provider, flow);
    if (begun !== "REDIRECT") {
      throw new Error(
        `mcp server "${serverName}": the sign-in did not reach the browser step (${begun})`,
      );
    }
    const ended = await auth(provider, { ...flow, authorizationCode: await code });
    await store(pending, ended === "AUTHORIZED", options);
  } finally {
    await listener.close();
  }
}

async function store(
  { client, tokens, discovery }: PendingSignIn,
  isAuthorized: boolean,
  { dir, serverName, serverUrl, signal }: McpSignInOptions,
): Promise<void> {
  if (!isAuthorized || !client || !tokens || !discovery) {
    throw new Error(`mcp server "${serverName}": the sign-in finished without a token`);
  }
  await replaceRecord(dir, serverName, () => {
    throwIfCancelled(signal);
    const signInId = randomUUID();
    writeMcpOAuthRecord(dir, serverName, { serverUrl, signInId, client, tokens, discovery });
  });
}

/** The app as a client of the authorization server: it registers anew for each sign-in. */
function authorizationClient(
  pending: PendingSignIn,
  state: string,
  redirectUrl: string,
  { serverName, openBrowser, signal, validateUrl }: GuardedSignIn,
): OAuthClientProvider {
  return {
    redirectUrl,
    clientMetadata: {
      client_name: CLIENT_NAME,
      redirect_uris: [redirectUrl],
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      token_endpoint_auth_method: "none",
    },
    state: () => state,
    clientInformation: () => pending.client,
    saveClientInformation(client) {
      pending.client = client;
    },
    tokens: () => pending.tokens,
    saveTokens(tokens) {
      pending.tokens = tokens;
    },
    codeVerifier() {
      if (pending.codeVerifier) return pending.codeVerifier;
      throw new Error(
        `mcp server "${serverName}": no code verifier was saved before the code exchange`,
      );
    },
    saveCodeVerifier(codeVerifier) {
      pending.codeVerifier = codeVerifier;
    },
    discoveryState: () => pending.discovery,
    saveDiscoveryState(discovery) {
      pending.discovery = discovery;
    },
    async redirectToAuthorization(url) {
      const checked = await validateUrl(url.href);
      throwIfCancelled(signal);
      await openBrowser(checked.href);
    },
  };
}

/** A request with a body may hold secrets, which no redirect may carry elsewhere. */
function guardedFetch({ validateUrl: validate, signal }: GuardedSignIn): FetchLike {
  return async (url, init) => {
    const request = { ...init, signal: signal ?? null };
    if (!init?.body) {
      return shortAnswer(await followRedirectsGuarded(String(url), request, { validate }));
    }
    const target = await validate(String(url));
    const response = await fetchChecked(target, { ...request, redirect: "manual" });
    if (!isRedirect(response)) return shortAnswer(response);
    await response.body?.cancel();
    throw new Error(`${target.host} redirects where a sign-in may not follow`);
  };
}

function throwIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error(CANCELLED);
}

import { type BrowserOpener, performBrowserOAuthFlow } from "./browser-flow.ts";
import {
  type CachedCredentials,
  isSignedOut,
  isTokenExpired,
  peekCachedCredentials,
  writeCachedCredentials,
} from "./credentials.ts";
import type { OAuthFlowConfig } from "./oauth-config.ts";
import { acquireRotationLock, rotationLockTimeout, whileRotating } from "./rotation-lock.ts";
import { refreshAccessToken } from "./token-endpoint.ts";

/** The harness program's own sign-in. */
const INTERACTIVE_SIGNIN_COMMAND = "veltrane-harness signin";

/** The person must sign in first, and here no browser can be opened for it. */
export class HeadlessAuthError extends Error {
  override readonly name = "HeadlessAuthError";
  readonly command = INTERACTIVE_SIGNIN_COMMAND;

  constructor() {
    super(
      `No valid Tavri credentials and headless mode cannot open a browser. Run \`${INTERACTIVE_SIGNIN_COMMAND}\` to sign in.`,
    );
  }
}

/** The requests for a token that run in this process, by credentials file and headless flag. */
const pendingTokenRequests = new Map<string, Promise<string>>();

/**
 * An access token that works now: the cached one, a refreshed one, or that of a new sign-in in the
 * browser, unless the config is headless or there is no way to open one. Requests for the same file
 * join the one that is running.
 */
export async function getToken(
  config: OAuthFlowConfig,
  openBrowser?: BrowserOpener,
): Promise<string> {
  config.signal?.throwIfAborted();
  const key = JSON.stringify([config.credentialsPath, config.headless]);
  const running = pendingTokenRequests.get(key);
  if (running) return running;
  const request = getTokenUncached(config, openBrowser);
  pendingTokenRequests.set(key, request);
  try {
    return await request;
  } finally {
    if (pendingTokenRequests.get(key) === request) pendingTokenRequests.delete(key);
  }
}

/** The credentials with which `getToken` can succeed without a browser, unless the server refuses them. */
export function silentCredentials(config: OAuthFlowConfig): CachedCredentials | undefined {
  const cached = usableCredentials(config);
  return cached && (cached.refreshToken || !isTokenExpired(cached)) ? cached : undefined;
}

async function getTokenUncached(
  config: OAuthFlowConfig,
  openBrowser?: BrowserOpener,
): Promise<string> {
  const cached = usableCredentials(config);
  if (cached && !isTokenExpired(cached)) return cached.accessToken;
  const refresh = cached && refreshCached(config, cached);

  if (config.headless || !openBrowser) {
    const refreshed = await refresh;
    if (refreshed) return refreshed;
    throw new HeadlessAuthError();
  }
  // A person who signs in must not be held up by old credentials that can't be refreshed.
  const refreshed = await refresh?.catch(() => undefined);
  return refreshed ?? signInWithBrowser(config, openBrowser);
}

/** The cached credentials, if they are what the config asks for. They stay on disk in any case. */
function usableCredentials(config: OAuthFlowConfig): CachedCredentials | undefined {
  const { credentialsPath, logger, headless, reauthorize } = config;
  const cached = peekCachedCredentials(credentialsPath, logger);
  if (!cached) return undefined;
  const refuse = (reason: string) => {
    logger.info(`${reason}, re-authorizing`);
    return undefined;
  };
  if (reauthorize && !headless) {
    return refuse("Server refused the cached credentials for a missing scope");
  }
  if (!coversRequestedScopes(cached, config)) {
    return refuse("Cached credentials do not cover configured scopes");
  }
  if (!issuedToConfiguredClient(cached, config)) {
    return refuse("Cached credentials name no OAuth client or another one");
  }
  return cached;
}

function coversRequestedScopes(
  { scopes = [] }: CachedCredentials,
  config: Pick<OAuthFlowConfig, "scopes">,
): boolean {
  return config.scopes.every((scope) => scopes.includes(scope));
}

function issuedToConfiguredClient(
  { clientId }: CachedCredentials,
  config: Pick<OAuthFlowConfig, "clientId">,
): boolean {
  return !config.clientId || clientId === config.clientId;
}

/**
 * Refreshes the cached token. Undefined when there is no refresh token, or the server rejects it.
 */
async function refreshCached(
  config: OAuthFlowConfig,
  cached: CachedCredentials,
): Promise<string | undefined> {
  const { credentialsPath, logger } = config;
  const clientId = config.clientId ?? cached.clientId;
  if (!cached.refreshToken || !clientId) return undefined;

  const release = await acquireRotationLock(credentialsPath, logger);
  try {
    if (isSignedOut(credentialsPath)) throw new HeadlessAuthError();
    const latest = peekCachedCredentials(credentialsPath, logger);
    const fresh = latest && issuedToConfiguredClient(latest, config) ? latest : undefined;
    // Another process has refreshed meanwhile. Its token is good whoever holds the lock now.
    if (fresh && !isTokenExpired(fresh)) return fresh.accessToken;
    if (!release) throw rotationLockTimeout(credentialsPath);

    const refreshToken = fresh?.refreshToken ?? cached.refreshToken;
    const tokens = await refreshAccessToken(config, clientId, refreshToken);
    if (!tokens) return undefined;
    // Storing the tokens now would sign a person back in who has signed out meanwhile.
    if (isSignedOut(credentialsPath)) throw new HeadlessAuthError();
    writeCachedCredentials(credentialsPath, { ...tokens, clientId, scopes: cached.scopes });
    return tokens.accessToken;
  } finally {
    await release?.();
  }
}

async function signInWithBrowser(
  config: OAuthFlowConfig,
  openBrowser: BrowserOpener,
): Promise<string> {
  const { credentialsPath, logger, signal } = config;
  logger.info("Starting browser OAuth flow");
  const credentials = await performBrowserOAuthFlow(config, openBrowser);
  signal?.throwIfAborted();
  return whileRotating(credentialsPath, logger, () => {
    signal?.throwIfAborted();
    writeCachedCredentials(credentialsPath, credentials);
    return credentials.accessToken;
  });
}

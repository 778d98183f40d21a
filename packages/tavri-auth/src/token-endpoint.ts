/*
 * Posts form-encoded grants to the token endpoint and turns the replies into credentials. Both
 * grants go through `post`, which reads the whole reply, so the callers only have to judge status
 * and text. Redeeming a code ends in credentials or an exception. A refresh has a third outcome,
 * undefined for a refused grant, which lets the caller fall back to a new sign-in. Nothing is
 * stored here.
 */
import { unreachable } from "@kyr/agent-protocol/errors.ts";
import { parseSecretJson } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";
import type { CachedCredentials } from "./credentials.ts";
import { redact } from "./logging.ts";
import type { OAuthFlowConfig } from "./oauth-config.ts";
import { FETCH_TIMEOUT_MS } from "./token-timeout.ts";

/** The two requests of the OAuth token endpoint: tokens for a code, and for a refresh token. */

/** How long a refreshed token works when the server does not say. */
const DEFAULT_TOKEN_TTL_MS = 60 * 60 * 1000;

const TokenResponseSchema = z.object({
  access_token: z.string(),
  refresh_token: z.string().optional(),
  /** In seconds. */
  expires_in: z.number().optional(),
});

/** The reply to a refresh token that is permanently invalid. */
const refusedGrantSchema = z.object({ error: z.literal("invalid_grant") });

/** The server answered, and doesn't refresh the sign-in. Signing in anew may help. */
export class RefreshRefusedError extends Error {
  override readonly name = "RefreshRefusedError";
}

/** Redeems the code that the browser brought. */
export async function exchangeCodeForToken(
  config: OAuthFlowConfig,
  clientId: string,
  code: string,
  verifier: string,
  redirectUri: string,
): Promise<CachedCredentials> {
  const reply = await post(
    config,
    {
      grant_type: "authorization_code",
      client_id: clientId,
      code,
      redirect_uri: redirectUri,
      code_verifier: verifier,
    },
    config.signal,
  );
  if (!reply.ok) {
    // Only the status is logged and thrown; the reply's text stays out of both.
    config.logger.error("Token exchange failed", { status: reply.status });
    throw new Error(`Token exchange failed (${reply.status})`);
  }
  const body = parseSecretJson(reply.text, "Token exchange response");
  const { success, data: tokens } = TokenResponseSchema.safeParse(body);
  if (!success) throw new Error("Token exchange response malformed");
  // An `expires_in` of 3600 sets the expiry one hour from now. If it is missing or 0, `expiresAt`
  // is left out, whereas a refresh assumes a lifetime.
  return {
    accessToken: tokens.access_token,
    ...(tokens.refresh_token !== undefined && { refreshToken: tokens.refresh_token }),
    ...(tokens.expires_in && { expiresAt: Date.now() + tokens.expires_in * 1000 }),
    clientId,
    scopes: [...config.scopes],
  };
}

export type RefreshedTokens = Required<
  Pick<CachedCredentials, "accessToken" | "refreshToken" | "expiresAt">
>;

/** Spends a refresh token; undefined when the server no longer takes it. */
export async function refreshAccessToken(
  config: OAuthFlowConfig,
  clientId: string,
  refreshToken: string,
): Promise<RefreshedTokens | undefined> {
  try {
    const fields = {
      grant_type: "refresh_token",
      client_id: clientId,
      refresh_token: refreshToken,
    };
    // `config.signal` is not passed on, so an abort does not cut off a refresh. The server may
    // have spent the old token by then, and the reply with its successor would be lost.
    return readRefreshed(config, refreshToken, await post(config, fields));
  } catch (error) {
    config.logger.warn("Token refresh failed", { cause: redact(error) });
    throw error;
  }
}

function readRefreshed(
  { logger }: OAuthFlowConfig,
  refreshToken: string,
  { ok, status, statusText, text }: Reply,
): RefreshedTokens | undefined {
  const message = `Token refresh failed (${status})`;
  // A server that is in trouble or has too much to do says nothing about the sign-in.
  const isBusy = status >= 500 || status === 408 || status === 429;
  // A 503 gives a plain error and a 403 a `RefreshRefusedError`. A 400 or 401 is decided further
  // down, by its body.
  const failure = isBusy ? new Error(message) : new RefreshRefusedError(message);
  const mayBeRefusal = status === 400 || status === 401;
  if (!ok && !mayBeRefusal) throw failure;

  const body = jsonOf(text);
  if (mayBeRefusal) {
    // Only `invalid_grant` means that the refresh token is dead. A 400 with another error code
    // throws instead of returning undefined.
    if (!refusedGrantSchema.safeParse(body).success) throw failure;
    const cause = redact({ status, statusText, body });
    logger.warn("Token refresh failed, falling back", { cause });
    return undefined;
  }
  const { success, data: tokens } = TokenResponseSchema.safeParse(body);
  if (!success) throw malformedRefresh();
  const lifetime = tokens.expires_in ? tokens.expires_in * 1000 : DEFAULT_TOKEN_TTL_MS;
  // A server that sends no new refresh token leaves the old one in use, so it is carried over.
  return {
    accessToken: tokens.access_token,
    refreshToken: tokens.refresh_token ?? refreshToken,
    expiresAt: Date.now() + lifetime,
  };
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // The parser's own message can quote the text, which may contain tokens, so it is dropped.
    throw malformedRefresh();
  }
}

function malformedRefresh(): Error {
  return new Error("Token refresh response malformed");
}

type Reply = Pick<Response, "ok" | "status" | "statusText"> & { text: string };

async function post(
  { tokenUrl }: OAuthFlowConfig,
  fields: Record<string, string>,
  signal?: AbortSignal,
): Promise<Reply> {
  // The limit also covers reading the body, because the same signal governs `response.text()`.
  const timeout = AbortSignal.timeout(FETCH_TIMEOUT_MS);
  try {
    const response = await fetch(tokenUrl, {
      method: "POST",
      headers: { "Content-Type": "application/x-www-form-urlencoded" },
      body: new URLSearchParams(fields).toString(),
      signal: signal ? AbortSignal.any([timeout, signal]) : timeout,
    });
    const { ok, status, statusText } = response;
    return { ok, status, statusText, text: await response.text() };
  } catch (error) {
    // If the caller aborted, its reason is thrown, not an error that blames the server.
    signal?.throwIfAborted();
    throw unreachable(tokenUrl, error);
  }
}

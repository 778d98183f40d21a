import { fetchChecked } from "@kyr/harness/mcp/checked-fetch.ts";
import { followRedirectsGuarded } from "@kyr/harness/mcp/guarded-redirects.ts";
import {
  type McpOAuthRecord,
  REFRESH_TIMEOUT_MS,
  usableMcpOAuthRecord,
  whileRecordLocked,
  writeMcpOAuthRecord,
} from "@kyr/harness/mcp/oauth-records.ts";
import type { UrlGuard } from "@kyr/harness/mcp/url-guard.ts";
import { refreshAuthorization } from "@modelcontextprotocol/sdk/client/auth.js";
import { OAuthError } from "@modelcontextprotocol/sdk/server/auth/errors.js";
import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";

/** How one MCP server is reached. */
export interface McpAccess {
  serverName: string;
  url: string;
  /** The server needs no sign-in. */
  public?: true;
  /** Where the stored sign-ins lie. */
  dir: string;
  /** Checks every address before something is sent there. */
  validate: UrlGuard;
}

/** The person has to sign in to the server, for the first time or again. */
export class McpSignInNeededError extends Error {}

/** Sends requests with the stored sign-in, which is renewed when the server no longer takes it. */
export function mcpFetch(access: McpAccess): FetchLike {
  const { validate } = access;
  const send = (url: string | URL, init: RequestInit = {}, token?: string) => {
    const headers = new Headers(init.headers);
    if (token) headers.set("authorization", `Bearer ${token}`);
    return followRedirectsGuarded(String(url), { ...init, headers }, { validate });
  };
  return async (url, init) => {
    const token = access.public ? undefined : storedSignIn(access).tokens.access_token;
    const response = await send(url, init, token);
    if (response.status !== 401) return response;
    await response.body?.cancel();
    if (token === undefined) throw signInNeeded(access);
    const retried = await send(url, init, await renewToken(access, token));
    if (retried.status === 401) throw signInNeeded(access);
    return retried;
  };
}

function storedSignIn({ dir, serverName, url }: McpAccess) {
  const record = usableMcpOAuthRecord(dir, serverName);
  if (record?.serverUrl === url && record.tokens) return { ...record, tokens: record.tokens };
  throw signInNeeded({ serverName });
}

/** Renews the token. Only one process does so at a time; the others reuse its result. */
function renewToken(access: McpAccess, refused: string): Promise<string> {
  const { dir, serverName } = access;
  return whileRecordLocked(dir, serverName, async () => {
    const record = storedSignIn(access);
    const { tokens } = record;
    if (tokens.access_token !== refused) return tokens.access_token;
    const renewed = await askForTokens(access, record);
    writeMcpOAuthRecord(dir, serverName, { ...record, tokens: { ...tokens, ...renewed } });
    return renewed.access_token;
  });
}

async function askForTokens(access: McpAccess, { client, tokens, discovery }: McpOAuthRecord) {
  if (!client || !tokens?.refresh_token || !discovery) throw signInNeeded(access);
  const { authorizationServerUrl, authorizationServerMetadata, resourceMetadata } = discovery;
  // The request holds the person's sign-in, which no redirect may carry elsewhere.
  const fetchFn: FetchLike = async (url, init) =>
    fetchChecked(await access.validate(String(url)), {
      ...init,
      redirect: "manual",
      signal: AbortSignal.timeout(REFRESH_TIMEOUT_MS),
    });
  try {
    return await refreshAuthorization(authorizationServerUrl, {
      ...(authorizationServerMetadata && { metadata: authorizationServerMetadata }),
      ...(resourceMetadata && { resource: resourceMetadata.resource }),
      clientInformation: client,
      refreshToken: tokens.refresh_token,
      fetchFn,
    });
  } catch (error) {
    throw error instanceof OAuthError ? signInNeeded(access) : error;
  }
}

function signInNeeded({ serverName }: Pick<McpAccess, "serverName">): McpSignInNeededError {
  return new McpSignInNeededError(`${serverName} needs a sign-in.`);
}

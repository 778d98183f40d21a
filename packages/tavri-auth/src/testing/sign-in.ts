import { join } from "node:path";
import { tokensOf } from "@kyr/local-services/testing/visitor.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { type CachedCredentials, writeCachedCredentials } from "../credentials.ts";
import type { Logger } from "../logging.ts";
import {
  buildOAuthConfig,
  DEFAULT_SCOPES,
  hostsFromEnv,
  type OAuthFlowConfig,
} from "../oauth-config.ts";

/** Keeps what is logged, one line each, as a log would show it. */
function recordingLogger(): Logger & { lines: string[] } {
  const lines: string[] = [];
  const write = (message: string, details?: unknown) => {
    lines.push(details === undefined ? message : `${message} ${JSON.stringify(details)}`);
  };
  return { lines, debug: write, info: write, warn: write, error: write };
}

/** A sign-in configuration for a server, with a credentials file that does not exist yet. */
export function configFor(server: string, headless = true) {
  const logger = recordingLogger();
  const credentialsPath = join(temporaryFolder(), "tessary", "credentials.json");
  const env = { AUTH_SERVER_URL: server, TAVRI_API_BASE_URL: server };
  const hosts = hostsFromEnv({ credentialsPath, headless, logger }, env);
  return { ...buildOAuthConfig(hosts), logger };
}

/** Stores the credentials of a new sign-in, expired, with the changes that a test wants. */
export async function storeExpired(
  config: OAuthFlowConfig,
  changes: Partial<CachedCredentials> = {},
): Promise<CachedCredentials> {
  const { access_token, refresh_token } = await tokensOf(new URL(config.tokenUrl).origin);
  const credentials = {
    accessToken: access_token,
    refreshToken: refresh_token,
    expiresAt: Date.now() - 1,
    clientId: "tessary_desktop",
    scopes: [...DEFAULT_SCOPES],
    ...changes,
  };
  writeCachedCredentials(config.credentialsPath, credentials);
  return credentials;
}

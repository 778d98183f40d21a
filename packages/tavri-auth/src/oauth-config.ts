import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { type CredentialsPlace, TAVRI_CREDENTIALS_PATH_ENV } from "./credentials.ts";
import { consoleLogger, type Logger } from "./logging.ts";

/** The app's client id at the sign-in server. A native app has no client secret. */
export const TESSARY_DESKTOP_CLIENT_ID = "tessary_desktop";

/** What every sign-in asks for. */
export const DEFAULT_SCOPES: readonly string[] = [
  "product:processor",
  "product:data_extraction",
  "product:viewer",
  "product:ai_gateway",
  "offline_access",
];

/** The options that the caller of a sign-in chooses. */
export interface SignInInputs {
  /** The environment's path overrides this one. */
  credentialsPath: string;
  /** No browser may be opened. Default: false. */
  headless?: boolean;
  logger?: Logger;
  /** Default: `DEFAULT_SCOPES`. */
  scopes?: readonly string[];
}

/** The servers to sign in to, with the inputs. Addresses are origins without a slash at the end. */
export interface SignInHosts extends SignInInputs {
  authServerUrl: string;
  tavriApiBaseUrl: string;
  clientId: string;
  headless: boolean;
}

/** All that a request for a token depends on. */
export interface OAuthFlowConfig extends CredentialsPlace {
  authorizeUrl: string;
  tokenUrl: string;
  clientId?: string;
  scopes: readonly string[];
  /** The API that the tokens are for. */
  resource?: string;
  headless: boolean;
  /** Ends a sign-in in the browser. */
  signal?: AbortSignal;
  /** Asks the person again, although the cached credentials look good. */
  reauthorize?: boolean;
}

/** The servers that the environment names, by default those of the maker's cloud. */
export function hostsFromEnv(
  { credentialsPath, headless = false, logger, scopes }: SignInInputs,
  env: Environment,
): SignInHosts {
  return {
    authServerUrl: env.AUTH_SERVER_URL || SERVICE_ADDRESSES.cloudApi,
    tavriApiBaseUrl: env.TAVRI_API_BASE_URL || SERVICE_ADDRESSES.cloudApi,
    clientId: TESSARY_DESKTOP_CLIENT_ID,
    credentialsPath: env[TAVRI_CREDENTIALS_PATH_ENV] || credentialsPath,
    headless,
    ...(logger && { logger }),
    ...(scopes && { scopes: [...scopes] }),
  };
}

export function buildOAuthConfig(hosts: SignInHosts): OAuthFlowConfig {
  const { authServerUrl, tavriApiBaseUrl, clientId, credentialsPath, headless } = hosts;
  return {
    authorizeUrl: `${authServerUrl}/oauth/authorize`,
    tokenUrl: `${authServerUrl}/oauth/token`,
    clientId,
    scopes: hosts.scopes ?? DEFAULT_SCOPES,
    credentialsPath,
    resource: tavriApiBaseUrl,
    headless,
    logger: hosts.logger ?? consoleLogger,
  };
}

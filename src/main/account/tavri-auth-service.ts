import { describeError } from "@kyr/agent-protocol/errors.ts";
import {
  BILLING_READ_SCOPE,
  type BillingCatalogResult,
  type BillingPeriod,
} from "@kyr/desktop-protocol/billing.ts";
import type { TavriProductName, TavriRefusal } from "@kyr/desktop-protocol/products.ts";
import type { TavriAccountSummary, TavriAuthStatus } from "@kyr/desktop-protocol/records.ts";
import type { AiGatewaySession } from "@kyr/harness/llm/ai-gateway.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { withinTime } from "@kyr/node-kit/within-time.ts";
import { fetchBillingCatalog } from "@kyr/tavri-auth/billing-catalog.ts";
import type { BrowserOpener } from "@kyr/tavri-auth/browser-flow.ts";
import {
  type CachedCredentials,
  invalidateCachedToken,
  peekCachedCredentials,
} from "@kyr/tavri-auth/credentials.ts";
import { discoverSupportedScopes, EMAIL_SCOPE } from "@kyr/tavri-auth/discovery.ts";
import { getToken, HeadlessAuthError, silentCredentials } from "@kyr/tavri-auth/get-token.ts";
import { decodeSessionIdentity } from "@kyr/tavri-auth/identity.ts";
import { type Logger, quietLogger } from "@kyr/tavri-auth/logging.ts";
import {
  buildOAuthConfig,
  DEFAULT_SCOPES,
  hostsFromEnv,
  type OAuthFlowConfig,
  type SignInHosts,
  type SignInInputs,
} from "@kyr/tavri-auth/oauth-config.ts";
import { RefreshRefusedError } from "@kyr/tavri-auth/token-endpoint.ts";
import { hasStaticTavriKey } from "@kyr/tavri-ops/static-keys.ts";
import { StatusEmitter } from "./status-emitter.ts";
import { fetchAccountFromTavri } from "./tavri-usage.ts";

/** After a refusal, further refusals for the same product are suppressed for this long. */
const REFUSAL_QUIET_MS = 30_000;
/** How long a refusal waits for the balance that explains it. */
const REFUSAL_BALANCE_WAIT_MS = 5000;

export class SigninInProgressError extends Error {
  override readonly name = "SigninInProgressError";

  constructor() {
    super("startSignin: a sign-in flow is already in progress");
  }
}

export interface TavriAuthOptions {
  /** The credentials file of the present server. The environment can name another. */
  credentialsPath: string;
  openBrowser: BrowserOpener;
  /** By default only warnings and errors are written. */
  logger?: Logger;
  /** Read afresh at each use, because a change of the server is written into it. */
  env?: Environment;
  fetchAccount?: (config: OAuthFlowConfig, apiBaseUrl: string) => Promise<TavriAccountSummary>;
  discoverScopes?: (authServerUrl: string) => Promise<ReadonlySet<string>>;
  /** The time in milliseconds. */
  now?: () => number;
  /** By default `REFUSAL_BALANCE_WAIT_MS`. */
  balanceWaitMs?: number;
}

interface RunningSignin {
  cancellation: AbortController;
  completion: Promise<TavriAuthStatus>;
}

const SIGNED_OUT: TavriAuthStatus = { signedIn: false, required: true };

/**
 * The sign-in to the cloud service: its status, its tokens, its plans and its refusals. It keeps no
 * credentials itself; they are in a file that harness processes share.
 */
export class TavriAuthService {
  readonly #logger: Logger;
  readonly #env: Environment;
  readonly #options: TavriAuthOptions;
  readonly #statuses = new StatusEmitter<TavriAuthStatus>();
  readonly #refusals = new StatusEmitter<TavriRefusal>();
  /** When each product's latest refusal came or was emitted. */
  readonly #refusedAt = new Map<TavriProductName, number>();
  #credentialsPath: string;
  #status = SIGNED_OUT;
  #signin: RunningSignin | undefined;
  #isChangingServer = false;
  /** Counts the readings of the status, in the order in which they began. */
  #readings = 0;
  /** The reading that produced `#status`. Results of earlier readings are stale. */
  #publishedReading = 0;
  /** Resolves to undefined when the server did not say what it offers. */
  #optionalScopes: Promise<string[] | undefined> | undefined;
  /** The service wants the person's consent to show plans. The next sign-in asks for it. */
  #needsBillingConsent = false;

  constructor(options: TavriAuthOptions) {
    this.#options = options;
    this.#credentialsPath = options.credentialsPath;
    this.#logger = options.logger ?? quietLogger;
    this.#env = options.env ?? process.env;
  }

  /**
   * The status as far as it is known by now. Until the server has answered, which may take long or never
   * happen, the stored sign-in counts.
   */
  currentStatus(): TavriAuthStatus {
    if (this.#publishedReading > 0) return this.#status;
    const hosts = this.#hosts({ headless: true, logger: this.#logger, scopes: DEFAULT_SCOPES });
    const stored = silentCredentials(buildOAuthConfig(hosts));
    return stored ? { ...describeSession(stored), required: true } : this.#status;
  }

  onStatusChanged(listener: (status: TavriAuthStatus) => void): () => void {
    return this.#statuses.subscribe(listener);
  }

  /** Called at most once in `REFUSAL_QUIET_MS` for each product. */
  onRefused(listener: (refusal: TavriRefusal) => void): () => void {
    return this.#refusals.subscribe(listener);
  }

  /** Reads the status anew, with the balance. It never opens a browser. */
  async getStatus(): Promise<TavriAuthStatus> {
    if (this.#hasStaticKeys()) return this.#publish({ signedIn: true });
    const reading = ++this.#readings;
    const config = await this.#flowConfig();
    try {
      const status = (await hasToken(config)) ? await this.#readSession(config) : SIGNED_OUT;
      return this.#publish(status, reading);
    } catch (error) {
      // Somebody whose sign-in was never confirmed has to sign in again. Others may go on.
      if (error instanceof RefreshRefusedError && this.#publishedReading === 0) {
        this.#publish(SIGNED_OUT, reading);
      }
      throw error;
    }
  }

  /** Signs in, in the browser if need be. A newer sign-in ends an older one, which then changes nothing. */
  async signIn(): Promise<TavriAuthStatus> {
    if (this.#isChangingServer) throw new SigninInProgressError();
    const previous = this.#signin;
    previous?.cancellation.abort();
    const cancellation = new AbortController();
    const completion = this.#runSignin(cancellation.signal, previous?.completion);
    const signin = { cancellation, completion };
    this.#signin = signin;
    try {
      return await completion;
    } finally {
      if (this.#signin === signin) this.#signin = undefined;
    }
  }

  async #runSignin(
    signal: AbortSignal,
    previous: Promise<unknown> | undefined,
  ): Promise<TavriAuthStatus> {
    // Wait for the old sign-in, or the new one would join its token request.
    await previous?.catch(() => {});
    try {
      signal.throwIfAborted();
      // The server may have been out of reach when the app started.
      if ((await this.#optionalScopes) === undefined) this.#optionalScopes = undefined;
      const reauthorize = this.#needsBillingConsent;
      const config = { ...(await this.#flowConfig({ headless: false })), signal };
      signal.throwIfAborted();
      await getToken({ ...config, reauthorize }, this.#options.openBrowser);
      signal.throwIfAborted();
      if (reauthorize) this.#needsBillingConsent = false;

      const reading = ++this.#readings;
      const status = await this.#readSession(config);
      signal.throwIfAborted();
      return this.#publish(status, reading);
    } catch (error) {
      if (signal.aborted) return this.#status;
      throw error;
    }
  }

  /** Fails, and the person stays signed in, when the credentials can't be deleted. */
  async signOut(): Promise<void> {
    const { credentialsPath } = this.#hosts();
    invalidateCachedToken({ credentialsPath, logger: this.#logger });
    this.#publish({ signedIn: false });
  }

  /** Throws unless the person is signed in. */
  async assertSignedIn(): Promise<void> {
    if (this.#hasStaticKeys() || (await hasToken(await this.#flowConfig()))) return;
    this.#publish({ signedIn: false });
    throw new Error("Not signed in to Veltrane Tavri — sign in before starting a task.");
  }

  /** The token that opens hosted viewer sessions. */
  async viewerToken(): Promise<string> {
    try {
      return await getToken(await this.#flowConfig());
    } catch (error) {
      if (!(error instanceof HeadlessAuthError)) throw error;
      throw new Error("Not signed in to Veltrane Tavri — sign in to open a PDF.", { cause: error });
    }
  }

  /** Whether viewer sessions are paid by the account. */
  metersViewer(): boolean {
    return !this.#hasStaticKeys();
  }

  /** The API of the present server. */
  tavriApiBaseUrl(): string {
    return this.#hosts().tavriApiBaseUrl;
  }

  /**
   * The AI gateway session of the present server; its tokens stop working when the server changes.
   */
  aiGatewaySession(): AiGatewaySession | undefined {
    if (this.#hasStaticKeys()) return undefined;
    const endpoint = this.tavriApiBaseUrl();
    return {
      endpoint,
      token: async () => {
        const config = await this.#flowConfig();
        if (config.resource === endpoint) return getToken(config);
        throw new Error(
          "The Tavri server changed. Sign in to the selected server before using its AI Gateway.",
        );
      },
    };
  }

  /** The plans that the account can choose from, or why there are none to show. */
  async billingCatalog(period: BillingPeriod): Promise<BillingCatalogResult> {
    const session = await this.#billingSession();
    if (!session) return { kind: "unavailable", reason: "unsupported" };
    const answer = await fetchBillingCatalog(session.baseUrl, session.token, period);
    if (answer.kind === "unavailable" && answer.reason === "sign-in-again") {
      this.#needsBillingConsent = true;
    }
    return answer;
  }

  async #billingSession(): Promise<{ baseUrl: string; token: string } | undefined> {
    if (this.#hasStaticKeys()) return undefined;
    const config = await this.#flowConfig();
    if (!config.scopes.includes(BILLING_READ_SCOPE)) return undefined;
    const token = await tokenIfSignedIn(config);
    return token === undefined ? undefined : { baseUrl: this.#apiOf(config), token };
  }

  /**
   * Emits that the service refused a request for lack of balance, after reloading the balance.
   * Further refusals of the product are dropped for a while.
   */
  async noteRefusal(refusal: TavriRefusal): Promise<void> {
    const last = this.#refusedAt.get(refusal.product);
    if (last !== undefined && this.#now() - last < REFUSAL_QUIET_MS) return;
    this.#refusedAt.set(refusal.product, this.#now());

    const limit = this.#options.balanceWaitMs ?? REFUSAL_BALANCE_WAIT_MS;
    // The refusal is emitted even when the balance is late.
    await withinTime(this.#readBalance(), limit, "no balance yet").catch(() => {});
    this.#refusedAt.set(refusal.product, this.#now());
    this.#refusals.publish(refusal, true);
  }

  async #readBalance(): Promise<void> {
    try {
      await this.getStatus();
    } catch (error) {
      const reason = describeError(error);
      this.#logger.warn(`could not re-read the Tavri balance after a refusal: ${reason}`);
    }
  }

  /**
   * Changes the cloud server while the person is signed out. `activate` makes the change and
   * returns the path of the new server's credentials.
   */
  async changeServer(activate: () => Promise<string>): Promise<void> {
    if (this.#isChangingServer || this.#signin) throw new SigninInProgressError();
    this.#isChangingServer = true;
    try {
      if (await this.#isSignedIn()) throw new Error("Sign out before changing the Tavri server.");
      this.#adoptServer(await activate());
      this.#publish({ signedIn: false });
    } finally {
      this.#isChangingServer = false;
    }
  }

  /** Takes note that the server has moved. Where it is now, the person has to sign in again. */
  followServer(credentialsPath: string): void {
    // Its page in the browser belongs to the former address.
    this.#signin?.cancellation.abort();
    this.#adoptServer(credentialsPath);
    this.#publish({ signedIn: false });
  }

  #adoptServer(credentialsPath: string): void {
    this.#credentialsPath = credentialsPath;
    this.#optionalScopes = undefined;
    this.#refusedAt.clear();
  }

  /**
   * False also when the status can't be read, because the server is gone or refuses to refresh the
   * sign-in. Changing the server is then the way out.
   */
  async #isSignedIn(): Promise<boolean> {
    try {
      return (await this.getStatus()).signedIn;
    } catch {
      return false;
    }
  }

  /** Keeps the status, unless a newer one is known, and emits it when it has changed. */
  #publish(status: Omit<TavriAuthStatus, "required">, reading = ++this.#readings): TavriAuthStatus {
    if (reading < this.#publishedReading) return this.#status;
    this.#publishedReading = reading;
    this.#status = { ...status, required: true };
    return this.#statuses.publish(this.#status);
  }

  async #readSession(config: OAuthFlowConfig): Promise<Omit<TavriAuthStatus, "required">> {
    const cached = peekCachedCredentials(config.credentialsPath, this.#logger);
    const account = await this.#readAccount(config);
    const session = describeSession(cached, account);
    if (cached && !session.identity) {
      this.#logger.warn(
        "Tavri access token carries no readable identity claims; account identity hidden",
      );
    }
    return session;
  }

  async #readAccount(config: OAuthFlowConfig): Promise<TavriAccountSummary | undefined> {
    const fetchAccount = this.#options.fetchAccount ?? fetchAccountFromTavri;
    try {
      return await fetchAccount(config, this.#apiOf(config));
    } catch (error) {
      this.#logger.warn(`could not read Tavri account info: ${describeError(error)}`);
      return undefined;
    }
  }

  async #flowConfig({ headless = true } = {}): Promise<OAuthFlowConfig> {
    const scopes = await this.#requestedScopes();
    return buildOAuthConfig(this.#hosts({ headless, logger: this.#logger, scopes }));
  }

  /** The present server, by the environment of this moment. */
  #hosts(inputs: Omit<SignInInputs, "credentialsPath"> = {}): SignInHosts {
    return hostsFromEnv({ ...inputs, credentialsPath: this.#credentialsPath }, this.#env);
  }

  /**
   * The scopes that a sign-in requests. The server is asked once for those it offers besides the
   * default, and again at a sign-in if that failed.
   */
  async #requestedScopes(): Promise<string[]> {
    this.#optionalScopes ??= this.#discoverOptionalScopes();
    return [...DEFAULT_SCOPES, ...((await this.#optionalScopes) ?? [])];
  }

  async #discoverOptionalScopes(): Promise<string[] | undefined> {
    const { authServerUrl } = this.#hosts();
    try {
      const discover = this.#options.discoverScopes ?? discoverSupportedScopes;
      const offered = await discover(authServerUrl);
      if (!offered.has(EMAIL_SCOPE)) {
        this.#logger.warn(
          `${authServerUrl} does not offer the email scope; traces carry no user id until it does`,
        );
      }
      return [EMAIL_SCOPE, BILLING_READ_SCOPE].filter((scope) => offered.has(scope));
    } catch (error) {
      const reason = describeError(error);
      this.#logger.warn(
        `could not read ${authServerUrl}'s scopes; signing in without email or billing: ${reason}`,
      );
      return undefined;
    }
  }

  /** Keys in the environment stand in for the sign-in. */
  #hasStaticKeys(): boolean {
    return hasStaticTavriKey(this.#env);
  }

  #apiOf({ resource }: OAuthFlowConfig): string {
    return resource ?? this.tavriApiBaseUrl();
  }

  #now(): number {
    return this.#options.now?.() ?? Date.now();
  }
}

function describeSession(
  cached: CachedCredentials | undefined,
  account?: TavriAccountSummary,
): Omit<TavriAuthStatus, "required"> {
  const identity = cached && decodeSessionIdentity(cached.accessToken);
  return {
    signedIn: true,
    ...(cached?.expiresAt !== undefined && { expiresAt: cached.expiresAt }),
    ...(account && { account }),
    ...(identity && { identity }),
  };
}

async function hasToken(config: OAuthFlowConfig): Promise<boolean> {
  return (await tokenIfSignedIn(config)) !== undefined;
}

async function tokenIfSignedIn(config: OAuthFlowConfig): Promise<string | undefined> {
  try {
    return await getToken(config);
  } catch (error) {
    if (error instanceof HeadlessAuthError) return undefined;
    throw error;
  }
}

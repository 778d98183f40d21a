import { createServer } from "node:net";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import {
  type CodexLoginEvent,
  DEFAULT_OLLAMA_ENDPOINT,
  type ModelAuthStatus,
  type TavriAuthStatus,
} from "@kyr/desktop-protocol/records.ts";
import type { AiGatewayStatus, ModelOption, OllamaStatus } from "@kyr/desktop-protocol/results.ts";
import {
  type AiGatewaySession,
  connectAiGateway,
  DEFAULT_AI_GATEWAY_ENDPOINT,
  readSavedAiGateway,
  retireAiGateway,
  setAiGatewaySession,
} from "@kyr/harness/llm/ai-gateway.ts";
import { listModelOptions } from "@kyr/harness/llm/model-options.ts";
import { resolveModel } from "@kyr/harness/llm/models.ts";
import { connectOllama, disconnectOllama, readOllamaConfig } from "@kyr/harness/llm/ollama.ts";
import {
  type AuthEvent,
  type AuthInteraction,
  type AuthPrompt,
  loginOpenAiCodex,
  logoutOpenAiCodex,
} from "@kyr/harness/llm/provider-logins.ts";
import { credentialStatus, modelAuthFile } from "@kyr/harness/llm/provider-status.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { withinTime } from "@kyr/node-kit/within-time.ts";
import { CALLBACK_TIMEOUT_MS } from "@kyr/tavri-auth/browser-flow.ts";
import { StatusEmitter } from "./status-emitter.ts";

/** How long jobs wait for the gateway after a sign-in. */
const ADOPTION_TIMEOUT_MS = 20_000;
/** Where the browser returns to after a ChatGPT sign-in. */
const CODEX_LOGIN_PORT = 1455;

export interface ModelAuthOptions {
  /** Opens a page in the person's browser. */
  openBrowser: (url: string) => unknown;
  /** Receives the progress events and prompts of the ChatGPT sign-in. */
  emit: (event: CodexLoginEvent) => void;
  /** Names the harness home; by default the process's environment. */
  environment?: Environment;
  /** Signs in to ChatGPT in place of the model library. */
  login?: typeof loginOpenAiCodex;
  /** By default `ADOPTION_TIMEOUT_MS`. */
  adoptionTimeoutMs?: number;
}

interface PendingLogin {
  cancellation: AbortController;
  /** Waits for the code that the person pastes. */
  code?: PromiseWithResolvers<string>;
  /** Settles once this attempt has ended and its port is free. */
  ended: Promise<ModelAuthStatus>;
  /** The result for the caller: that of a newer attempt, if one has taken this one's place. */
  outcome: Promise<ModelAuthStatus>;
}

/** The model providers: which are connected, what they offer, and how to connect them. */
export class ModelAuthService {
  readonly #options: ModelAuthOptions;
  readonly #environment: Environment;
  readonly #statuses = new StatusEmitter<ModelAuthStatus>();
  #pendingLogin: PendingLogin | undefined;
  /** While the gateway is being connected. */
  #adoption: { endpoint: string; end: Promise<void> } | undefined;
  #adoptionFailure: { endpoint: string; message: string } | undefined;

  constructor(options: ModelAuthOptions) {
    this.#options = options;
    this.#environment = options.environment ?? process.env;
  }

  onStatusChanged(listener: (status: ModelAuthStatus) => void): () => void {
    return this.#statuses.subscribe(listener);
  }

  authFile(): string {
    return modelAuthFile(this.#environment);
  }

  async getOllamaStatus(): Promise<OllamaStatus> {
    const config = readOllamaConfig(this.authFile());
    const modelCount = config?.models.length ?? 0;
    const endpoint = config?.endpoint ?? DEFAULT_OLLAMA_ENDPOINT;
    return { endpoint, configured: modelCount > 0, modelCount };
  }

  async connectOllama(endpoint: string): Promise<OllamaStatus> {
    await connectOllama(this.authFile(), endpoint);
    this.publish(true);
    return this.getOllamaStatus();
  }

  async disconnectOllama(): Promise<OllamaStatus> {
    disconnectOllama(this.authFile());
    this.publish(true);
    return this.getOllamaStatus();
  }

  async getAiGatewayStatus(): Promise<AiGatewayStatus> {
    const saved = readSavedAiGateway(this.authFile());
    return {
      enabled: saved?.enabled ?? false,
      endpoint: saved?.endpoint ?? DEFAULT_AI_GATEWAY_ENDPOINT,
      keySaved: saved?.apiKey !== undefined,
      chatModels: saved?.chatModels ?? [],
      unsyncedChatModels: saved?.unsyncedChatModels ?? [],
      systemOneModels: saved?.systemOneModels ?? [],
    };
  }

  /** Refuses: the gateway is always that of the signed-in server. */
  async connectAiGateway(_endpoint: string, _apiKey: string): Promise<never> {
    throw new Error(
      "The AI Gateway uses your signed-in Tavri server. Sign out to change the server on the login screen.",
    );
  }

  /**
   * Connects the gateway of the server that the person is signed in to. It never throws: a failure
   * is reported by `assertAvailable`. While it runs, a second call for the same server joins it, and one
   * for another server follows it.
   */
  adoptAiGateway(endpoint: string): Promise<void> {
    const earlier = this.#adoption;
    if (earlier?.endpoint === endpoint) return earlier.end;
    const end = Promise.resolve(earlier?.end)
      .then(() => this.#adopt(endpoint))
      .finally(() => {
        if (this.#adoption?.end === end) this.#adoption = undefined;
      });
    this.#adoption = { endpoint, end };
    return end;
  }

  async #adopt(endpoint: string): Promise<void> {
    const limit = this.#options.adoptionTimeoutMs ?? ADOPTION_TIMEOUT_MS;
    try {
      const late = `no answer within ${limit / 1000} seconds`;
      await withinTime(this.#connectSignedInGateway(endpoint), limit, late);
      this.#adoptionFailure = undefined;
    } catch (error) {
      this.#adoptionFailure = { endpoint, message: describeError(error) };
      console.error(
        "[model-auth] could not connect the AI Gateway on the Veltrane sign-in:",
        error,
      );
    }
  }

  async #connectSignedInGateway(endpoint: string): Promise<void> {
    const authFile = this.authFile();
    try {
      await connectAiGateway(authFile, endpoint);
    } catch (error) {
      retireAiGateway(authFile, endpoint);
      throw error;
    }
    this.publish(true);
  }

  /** Refuses: the gateway stays connected as long as the person is signed in. */
  async disableAiGateway(): Promise<never> {
    throw new Error(
      "The AI Gateway follows your Tavri sign-in. Choose another configured provider in the model picker.",
    );
  }

  async getStatus(): Promise<ModelAuthStatus> {
    await this.#adoption?.end;
    return this.readStatus();
  }

  /** The status at this moment, also while a gateway is being connected. */
  readStatus(): ModelAuthStatus {
    const authFile = this.authFile();
    const providers = credentialStatus(authFile);
    if (!providers.some((provider) => provider.configured)) return { providers, model: null };
    const { modelId } = resolveModel({
      environment: this.#environment,
      authFile,
      caller: "getModelAuthStatus",
    });
    return { providers, model: modelId };
  }

  async listModelOptions(): Promise<ModelOption[]> {
    await this.#adoption?.end;
    return listModelOptions(this.authFile());
  }

  /** Emits the status when it has changed, or in any case with `force`. */
  publish(force = false): ModelAuthStatus {
    return this.#statuses.publish(this.readStatus(), force);
  }

  /** The prompts and progress events of the ChatGPT sign-in. */
  interaction(pending: PendingLogin): AuthInteraction {
    return {
      signal: pending.cancellation.signal,
      prompt: (prompt) => this.#answer(pending, prompt),
      notify: (event) => this.#reportProgress(event),
    };
  }

  async #answer(pending: PendingLogin, prompt: AuthPrompt): Promise<string> {
    if (prompt.type === "select") return "browser";
    if (prompt.type !== "manual_code") {
      throw new Error(
        `startCodexLogin: the sign-in asked for "${prompt.type}", which this window cannot answer`,
      );
    }
    const code = Promise.withResolvers<string>();
    pending.code = code;
    prompt.signal?.addEventListener("abort", () => {
      if (pending.code === code) delete pending.code;
    });
    this.#options.emit({ kind: "manual-code", message: prompt.message });
    return code.promise;
  }

  #reportProgress(event: AuthEvent): void {
    const { emit } = this.#options;
    switch (event.type) {
      case "auth_url":
        emit({ kind: "auth-url", url: event.url });
        void this.#openBrowser(event.url);
        break;
      case "device_code": {
        const { userCode, verificationUri } = event;
        emit({ kind: "device-code", userCode, verificationUri });
        break;
      }
      case "info":
      case "progress":
        emit({ kind: "message", message: event.message });
    }
  }

  /** The person can still follow the address that the window shows. */
  async #openBrowser(url: string): Promise<void> {
    try {
      await this.#options.openBrowser(url);
    } catch (error) {
      console.error("[model-auth] could not open the browser:", error);
    }
  }

  /**
   * Signs in to ChatGPT. It takes the place of an attempt that is under way, whose caller then gets
   * this one's result: the person may have closed the page in the browser.
   */
  startCodexLogin(): Promise<ModelAuthStatus> {
    const previous = this.#pendingLogin;
    const ended = Promise.withResolvers<ModelAuthStatus>();
    const pending: PendingLogin = {
      cancellation: new AbortController(),
      ended: ended.promise,
      outcome: ended.promise.catch((error) => {
        const next = this.#pendingLogin;
        if (next) return next.outcome;
        throw error;
      }),
    };
    this.#pendingLogin = pending;
    if (previous) cancelLogin(previous);
    ended.resolve(this.#runCodexLogin(pending, previous?.ended));
    return pending.outcome;
  }

  async #runCodexLogin(
    pending: PendingLogin,
    previous: Promise<unknown> | undefined,
  ): Promise<ModelAuthStatus> {
    await previous?.catch(() => {});
    try {
      pending.cancellation.signal.throwIfAborted();
      if (!this.#options.login) await assertLoginPortFree();
      const login = this.#options.login ?? loginOpenAiCodex;
      const work = login({ authFile: this.authFile(), interaction: this.interaction(pending) });
      await withinTime(work, CALLBACK_TIMEOUT_MS, "The ChatGPT sign-in took over 5 minutes.");
    } finally {
      cancelLogin(pending);
      if (this.#pendingLogin === pending) this.#pendingLogin = undefined;
    }
    return this.publish();
  }

  /** Hands on the code that the person pasted, when the sign-in waits for one. */
  async submitCodexLoginCode(code: string): Promise<void> {
    this.#pendingLogin?.code?.resolve(code);
  }

  async cancelCodexLogin(): Promise<void> {
    if (this.#pendingLogin) cancelLogin(this.#pendingLogin);
  }

  async signOutCodex(): Promise<ModelAuthStatus> {
    await logoutOpenAiCodex({ authFile: this.authFile() });
    return this.publish();
  }

  /** Throws unless a job could run now. A gateway that could not be connected gets one more try. */
  async assertAvailable(): Promise<void> {
    await this.#adoption?.end;
    if (this.#adoptionFailure) await this.adoptAiGateway(this.#adoptionFailure.endpoint);
    if (this.readStatus().model !== null) return;
    throw new Error(
      this.#adoptionFailure
        ? `No model is available — the Veltrane AI Gateway could not be connected: ${this.#adoptionFailure.message}`
        : "No model is available — sign in to your Tavri server to connect its AI Gateway, or configure another model provider.",
    );
  }
}

/** Ends an attempt, which frees its port. Does nothing once it has ended. */
function cancelLogin({ code, cancellation }: PendingLogin): void {
  const reason = new Error("startCodexLogin: cancelled");
  code?.reject(reason);
  cancellation.abort(reason);
}

/** Throws when the address that the browser returns to is taken. */
export function assertLoginPortFree(port = CODEX_LOGIN_PORT): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const listener = createServer();
  listener.once("error", (error: NodeJS.ErrnoException) => {
    if (error.code !== "EADDRINUSE") return reject(error);
    reject(
      new Error(
        `Codex sign-in cannot start: 127.0.0.1:${port} is already in use. Another sign-in is running, or a cancelled one left its listener behind (lsof -nP -iTCP:${port}).`,
      ),
    );
  });
  listener.listen(port, "127.0.0.1", () => listener.close(() => resolve()));
  return promise;
}

/** What the cloud account offers to the model providers. */
export interface GatewaySignIn {
  /** Undefined when the sign-in has no gateway. */
  aiGatewaySession(): AiGatewaySession | undefined;
  onStatusChanged(listener: (status: TavriAuthStatus) => void): () => void;
}

/** Connects the AI gateway of the cloud server at every sign-in, from now on. */
export function routeSignInThroughAiGateway(signIn: GatewaySignIn, models: ModelAuthService): void {
  const session = signIn.aiGatewaySession();
  if (!session) return;
  setAiGatewaySession(session);
  let wasSignedIn = false;
  signIn.onStatusChanged(({ signedIn }) => {
    if (signedIn && !wasSignedIn) {
      const next = signIn.aiGatewaySession();
      setAiGatewaySession(next);
      if (next) void models.adoptAiGateway(next.endpoint);
    }
    wasSignedIn = signedIn;
  });
}

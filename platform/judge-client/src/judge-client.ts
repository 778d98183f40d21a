import { setTimeout as sleep } from "node:timers/promises";

/** A question that the judge answers with the probability that it is true. */
export interface JudgeQuestion {
  type: "noul";
  instructions: string;
  criteria: { true: string; false: string };
}

export interface JudgeRequest {
  /** What the questions are about: named texts. */
  state: Record<string, string>;
  /** The questions by name; the answers come back under the same names. */
  questions: Record<string, JudgeQuestion>;
}

/** The judge's answers by question name. Their members are as they came: the caller checks them. */
export interface JudgeReply {
  answers: Record<string, { type?: unknown; noul?: unknown } | null | undefined>;
}

export interface JudgeCallOptions {
  signal?: AbortSignal;
  /** Statuses after which the request is sent again, at most twice. Without it nothing is retried. */
  retry?: { httpStatuses: readonly number[] };
}

export interface JudgeClientOptions {
  apiKey: string;
  /** The address that the request's path "/v1/systemone" is added to. */
  baseUrl: string;
  /** The model to ask; without it the service chooses. */
  defaultModel?: string;
  /** Sends the requests in place of `fetch`, for callers that authenticate each one themselves. */
  request?: (url: string, init: RequestInit) => Promise<Response>;
}

const RETRY_DELAYS_MS = [250, 1000];

/** The judge refused or could not answer; `status` is its HTTP status. */
class JudgeError extends Error {
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.name = "JudgeError";
    this.status = status;
  }
}

/** The judge has had too many requests. */
export class JudgeRateLimitError extends JudgeError {
  /** How long to wait before the next request, when the service said so. */
  readonly retryAfterMs?: number;

  constructor(retryAfterMs?: number) {
    super("the judgment model is rate-limited", 429);
    this.name = "JudgeRateLimitError";
    if (retryAfterMs !== undefined) this.retryAfterMs = retryAfterMs;
  }
}

/** Asks the judge how probable statements about a few given texts are. */
export class JudgeClient {
  readonly #options: JudgeClientOptions;

  constructor(options: JudgeClientOptions) {
    this.#options = options;
  }

  async systemOne(
    request: JudgeRequest,
    { signal, retry }: JudgeCallOptions = {},
  ): Promise<JudgeReply> {
    for (const delay of RETRY_DELAYS_MS) {
      const response = await this.#post(request, signal);
      if (!retry?.httpStatuses.includes(response.status)) return readReply(response);
      await response.body?.cancel();
      await sleep(delay, undefined, { signal });
    }
    return readReply(await this.#post(request, signal));
  }

  #post(request: JudgeRequest, signal?: AbortSignal): Promise<Response> {
    const { apiKey, baseUrl, defaultModel, request: send = fetch } = this.#options;
    return send(`${baseUrl.replace(/(?<!\/)\/+$/, "")}/v1/systemone`, {
      method: "POST",
      headers: { Authorization: `Bearer ${apiKey}`, "Content-Type": "application/json" },
      body: JSON.stringify({ model: defaultModel, ...request }),
      signal: signal ?? null,
    });
  }
}

async function readReply(response: Response): Promise<JudgeReply> {
  if (!response.ok) {
    await response.body?.cancel();
    if (response.status === 429)
      throw new JudgeRateLimitError(parseRetryAfter(response.headers.get("retry-after")));
    throw new JudgeError(
      `the judgment model could not be asked (HTTP ${response.status})`,
      response.status,
    );
  }
  const reply: unknown = await response.json().catch((error: unknown) => {
    if (error instanceof SyntaxError) return undefined;
    throw error;
  });
  if (!isRecord(reply) || !isRecord(reply.answers)) {
    throw new JudgeError("the judgment model's reply holds no answers", response.status);
  }
  return { answers: reply.answers } as JudgeReply;
}

/** Reads a Retry-After header, which holds either whole seconds or a date. */
function parseRetryAfter(value: string | null): number | undefined {
  if (value === null) return undefined;
  if (/^\s*\d+\s*$/.test(value)) return Number(value) * 1000;
  const date = Date.parse(value);
  return Number.isNaN(date) ? undefined : Math.max(0, date - Date.now());
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

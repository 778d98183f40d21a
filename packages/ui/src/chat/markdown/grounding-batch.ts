import type { CitationResolution, GroundingQuery } from "@kyr/desktop-protocol/grounding.ts";
import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

/** Looks up and grades citations of one document; one resolution for each query, in order. */
export type ResolveGrounding = (
  docPath: string,
  queries: GroundingQuery[],
) => Promise<readonly CitationResolution[]>;

const MAX_RATE_LIMIT_RETRIES = 3;
const RATE_LIMIT_RETRY_SLACK_MS = 1000;
const CHECKING_SERVICE_BUSY = "the checking service is busy";

/** Citations with equal keys share one request and one result. */
export function groundingKey(docPath: string, blockId: string, claim: string | undefined): string {
  return JSON.stringify([docPath, blockId, claim ?? null]);
}

interface Request {
  readonly key: string;
  readonly docPath: string;
  readonly query: GroundingQuery;
  /** The text that the citation stands in. Equal claims form a sentence only within one scope. */
  readonly scope: string;
}

/**
 * Gathers the grounding requests of one rendering pass into one call for each document, and keeps
 * the results. A batch belongs to one resolver: when answers may be stale, its owner makes a new one.
 */
export class GroundingBatch {
  readonly #resolve: ResolveGrounding;
  readonly #grounded = new Map<string, CitationResolution>();
  readonly #claimed = new Set<string>();
  readonly #retries = new Map<string, number>();
  readonly #listeners = new HandlerSet<[]>();
  #pending: Request[] = [];
  #isMounted = true;

  constructor(resolve: ResolveGrounding) {
    this.#resolve = resolve;
  }

  /** Returns a function that drops all later answers and retries, until the next call of this. */
  mount(): () => void {
    this.#isMounted = true;
    return () => {
      this.#isMounted = false;
    };
  }

  /** The latest result for a key. */
  get(key: string): CitationResolution | undefined {
    return this.#grounded.get(key);
  }

  /** Calls the listener whenever results have arrived. */
  subscribe(listener: () => void): () => void {
    return this.#listeners.add(listener);
  }

  /** Asks for a citation's result, unless its key has been asked for before. */
  requestGrounding(key: string, docPath: string, query: GroundingQuery, scope: string): void {
    if (this.#claimed.has(key)) return;
    this.#claimed.add(key);
    this.#enqueue({ key, docPath, query, scope });
  }

  #enqueue(request: Request): void {
    if (this.#pending.length === 0) queueMicrotask(() => this.#flush());
    this.#pending.push(request);
  }

  #flush(): void {
    const requests = withSentences(this.#pending);
    this.#pending = [];
    for (const [docPath, ofDocument] of Map.groupBy(requests, (request) => request.docPath)) {
      this.#ask(docPath, ofDocument).catch((error) =>
        console.error(`[chat] citation grounding failed for ${docPath}`, error),
      );
    }
  }

  async #ask(docPath: string, requests: readonly Request[]): Promise<void> {
    const resolutions = await this.#resolve(
      docPath,
      requests.map(({ query }) => query),
    );
    if (!this.#isMounted) return;
    const due: Request[] = [];
    let longestWaitMs = 0;
    for (const [index, request] of requests.entries()) {
      const resolution = resolutions[index];
      const waitMs = resolution && this.#settle(request.key, resolution);
      if (waitMs === undefined) continue;
      due.push(request);
      longestWaitMs = Math.max(longestWaitMs, waitMs);
    }
    if (due.length > 0) {
      setTimeout(() => {
        if (this.#isMounted) for (const request of due) this.#enqueue(request);
      }, longestWaitMs + RATE_LIMIT_RETRY_SLACK_MS);
    }
    this.#listeners.call();
  }

  /** Stores a result. Returns how long to wait if the judge's rate limit calls for another try. */
  #settle(key: string, resolution: CitationResolution): number | undefined {
    this.#grounded.set(key, resolution);
    if (!resolution.ok || !resolution.support || !("error" in resolution.support)) return undefined;
    const { retryAfterMs } = resolution.support;
    if (retryAfterMs === undefined) return undefined;
    const retries = this.#retries.get(key) ?? 0;
    if (retries === MAX_RATE_LIMIT_RETRIES) {
      this.#grounded.set(key, { ...resolution, support: { error: CHECKING_SERVICE_BUSY } });
      return undefined;
    }
    this.#retries.set(key, retries + 1);
    return retryAfterMs;
  }
}

/** Lists all citations of a sentence in each of their queries. A retry keeps its original list. */
function withSentences(requests: readonly Request[]): Request[] {
  const sentences = new Map<Request, GroundingQuery["sentence"]>();
  for (const inScope of Map.groupBy(requests, ({ scope }) => scope).values()) {
    for (const [claim, group] of Map.groupBy(inScope, ({ query }) => query.claim)) {
      if (claim === undefined || group.length < 2) continue;
      const sentence = group.map(({ docPath, query }) => ({ docPath, blockId: query.blockId }));
      for (const request of group) sentences.set(request, sentence);
    }
  }
  return requests.map((request) => {
    const sentence = request.query.sentence ?? sentences.get(request);
    return sentence ? { ...request, query: { ...request.query, sentence } } : request;
  });
}

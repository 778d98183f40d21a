import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { SupportVerdict } from "@kyr/desktop-protocol/grounding.ts";
import { isVudRateLimit, type VudClient } from "@kyr/harness/llm/vud-client.ts";
import { Slots } from "@kyr/node-kit/slots.ts";
import { withinTime } from "@kyr/node-kit/within-time.ts";
import {
  relevanceName,
  type SupportPassage,
  type SupportState,
  supportQuestions,
  supportState,
} from "./support-question.ts";

/** The most characters of passages that are judged at once. */
const MAX_SUPPORT_PASSAGE_CHARS = 6000;
const MAX_CONCURRENT_REQUESTS = 6;
/** The time limit of one request, not counting its wait in the queue. */
export const JUDGMENT_BUDGET_MS = 10_000;
/** HTTP statuses after which the client may ask again by itself. */
const TRANSIENT_STATUSES = [408, 500, 502, 503, 504];
/** How long a failure is returned again in place of a new request. */
const FAILURE_MEMORY_MS = 60_000;
/** The cache is cleared when it holds this many verdicts. */
export const MAX_CACHED_VERDICTS = 2000;

/**
 * Grades how far a passage supports the claim that it is cited for: `passages[index]`, all of which
 * the same sentence cites. Undefined when there is no judge, or too much to judge. Never fails.
 */
export type CitationSupportJudge = (
  claim: string,
  passages: readonly SupportPassage[],
  index: number,
) => Promise<SupportVerdict | undefined>;

export interface JudgeOptions {
  /** The time in milliseconds. */
  now?: () => number;
  budgetMs?: number;
}

/**
 * Creates the judge. `vud` returns the client for the next request, if there is one, and may fail.
 */
export function createCitationSupportJudge(
  vud: () => VudClient | undefined,
  options: JudgeOptions = {},
): CitationSupportJudge {
  const judge = new SupportJudge(vud, options);
  return (claim, passages, index) => judge.judge(claim, passages, index);
}

/** One request, whose answer has a verdict for each of its passages. */
interface Judgment {
  verdicts: Promise<SupportVerdict[]>;
  failure?: Timespan;
}

interface Timespan {
  start: number;
  length: number;
}

class SupportJudge {
  readonly #vud: () => VudClient | undefined;
  readonly #now: () => number;
  readonly #budgetMs: number;
  readonly #judgments = new Map<string, Judgment>();
  readonly #slots = new Slots(MAX_CONCURRENT_REQUESTS);
  /** While it lasts, the service takes no requests. */
  #pause: Timespan = { start: 0, length: 0 };

  constructor(
    vud: () => VudClient | undefined,
    { now = Date.now, budgetMs = JUDGMENT_BUDGET_MS }: JudgeOptions,
  ) {
    this.#vud = vud;
    this.#now = now;
    this.#budgetMs = budgetMs;
  }

  async judge(
    claim: string,
    passages: readonly SupportPassage[],
    index: number,
  ): Promise<SupportVerdict | undefined> {
    const length = passages.reduce((sum, { text }) => sum + text.length, 0);
    if (length > MAX_SUPPORT_PASSAGE_CHARS) {
      return passages.length > 1 ? this.judge(claim, [passages[index]!], 0) : undefined;
    }
    const state = supportState(claim, passages);
    const key = JSON.stringify(state);
    const known = this.#judgments.get(key);
    if (known && (!known.failure || this.#remaining(known.failure) > 0)) {
      return (await known.verdicts)[index];
    }
    let client: VudClient | undefined;
    try {
      client = this.#vud();
    } catch (error) {
      return { error: describeError(error) };
    }
    if (!client) return undefined;
    if (this.#judgments.size >= MAX_CACHED_VERDICTS) this.#judgments.clear();
    const judgment = this.#request(client, state, passages.length);
    this.#judgments.set(key, judgment);
    return (await judgment.verdicts)[index];
  }

  /** How much is left of a timespan; a clock that was set back ends it. */
  #remaining({ start, length }: Timespan): number {
    const elapsed = this.#now() - start;
    return elapsed < 0 ? 0 : Math.max(0, length - elapsed);
  }

  #request(client: VudClient, state: SupportState, passageCount: number): Judgment {
    const verdicts = this.#slots.run(() => this.#ask(client, state, passageCount));
    const judgment: Judgment = {
      verdicts: verdicts.catch((error: unknown) => {
        const wait = error instanceof RateLimited ? { retryAfterMs: error.retryAfterMs } : {};
        judgment.failure = {
          start: this.#now(),
          length: wait.retryAfterMs ?? FAILURE_MEMORY_MS,
        };
        return Array<SupportVerdict>(passageCount).fill({ error: describeError(error), ...wait });
      }),
    };
    return judgment;
  }

  async #ask(
    client: VudClient,
    state: SupportState,
    passageCount: number,
  ): Promise<SupportVerdict[]> {
    const pause = this.#remaining(this.#pause);
    if (pause > 0) throw new RateLimited(pause);
    const request = { state, questions: supportQuestions(passageCount) };
    const retry = { httpStatuses: TRANSIENT_STATUSES };
    const end = new AbortController();
    const reply = client.systemOne(request, { signal: end.signal, retry });
    const late = `the judgment model gave no answer within ${this.#budgetMs / 1000} seconds`;
    const { answers } = await withinTime(reply, this.#budgetMs, late)
      .catch((error: unknown) => {
        if (!isVudRateLimit(error)) throw error;
        const length = error.retryAfterMs ?? FAILURE_MEMORY_MS;
        this.#pause = { start: this.#now(), length };
        throw new RateLimited(length);
      })
      .finally(() => end.abort());
    const p = probability(answers.supported);
    if (passageCount === 1) return [{ p }];
    return Array.from({ length: passageCount }, (_, index) => ({
      p,
      relevance: probability(answers[relevanceName(index)]),
    }));
  }
}

function probability(answer: { type?: unknown; noul?: unknown } | null | undefined): number {
  const value = answer?.type === "noul" ? answer.noul : undefined;
  if (typeof value === "number" && value >= 0 && value <= 1) return value;
  throw new Error("the judgment model returned no probability");
}

class RateLimited extends Error {
  readonly retryAfterMs: number;

  constructor(retryAfterMs: number) {
    const seconds = Math.ceil(retryAfterMs / 1000);
    super(`the judgment model is rate-limited; asking again in ${seconds} seconds`);
    this.retryAfterMs = retryAfterMs;
  }
}

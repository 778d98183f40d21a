/*
 * Tests the judge that estimates how likely it is that quoted passages support a claim. Most tests
 * run it against a local HTTP service that counts requests and can be told to fail, with a clock
 * moved by hand so that waiting periods pass at once. The others pass in a stub client, where the
 * number of calls or the timing matters. Comparing verdicts with request counts shows which
 * answers were repeated from memory and which were asked for anew.
 */
import { vudFor } from "@kyr/harness/llm/vud-client.ts";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { tokensOf } from "@kyr/local-services/testing/visitor.ts";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import {
  createCitationSupportJudge,
  JUDGMENT_BUDGET_MS,
  type JudgeOptions,
  MAX_CACHED_VERDICTS,
} from "./citation-support-judge.ts";
import type { SupportPassage } from "./support-question.ts";

const ENDPOINT = "POST /v1/systemone";

/** A judge at the other end of HTTP, with a clock that only the test moves. */
async function judgeAt(options: JudgeOptions = {}) {
  // Every call starts services of its own, so request counts and planned faults don't carry over
  // between tests.
  const services = await startTestServices();
  const { access_token: key } = await tokensOf(services.origin);
  const environment = { ZADUVODO_API_KEY: key, ZADUVODO_BASE_URL: services.origin };
  const clock = { now: 1_000_000 };
  const judge = createCitationSupportJudge(vudFor(environment, "/nowhere/auth.json"), {
    // The options are spread after the clock, so a test can set a budget and keep the controlled
    // time.
    now: () => clock.now,
    ...options,
  });
  const requests = () => services.requestCount(ENDPOINT);
  return { judge, clock, requests, faults: services.faults, environment };
}

const RENT: SupportPassage = { text: "The rent is 900 euros a month.", docPath: "lease.pdf" };
const DEPOSIT: SupportPassage = { text: "The deposit is 1,800 euros.", docPath: "lease.pdf" };
const sleep = (milliseconds: number) =>
  new Promise<void>((resolve) => setTimeout(resolve, milliseconds));
/**
 * Each number makes a different claim and so a question that has not been asked yet, which keeps
 * remembered verdicts out of the way.
 */
const claimNo = (number: number) => `Claim ${number} is about something else.`;

test("grades a passage, and several together, asking once for each question", async () => {
  const { judge, requests } = await judgeAt();
  const rent = RENT.text;
  const both = "The rent is 900 euros a month and the deposit is 1,800 euros.";
  // Six calls make four questions. The first two are identical, and the fourth and fifth differ
  // only in the index of the passage, which is answered from the same reply.
  const verdicts = await Promise.all([
    judge(rent, [RENT], 0),
    judge(rent, [RENT], 0),
    judge("The rent is 700 euros a month.", [RENT], 0),
    judge(both, [RENT, DEPOSIT], 0),
    judge(both, [RENT, DEPOSIT], 1),
    judge(rent, [RENT, DEPOSIT], 1),
  ]);
  // With zero digits, closeTo accepts a difference below 0.5, so these two only tell which side of
  // one half a probability is on.
  const likely = expect.closeTo(1, 0);
  const unlikely = expect.closeTo(0, 0);
  expect(verdicts).toEqual([
    { p: likely },
    { p: likely },
    { p: unlikely },
    { p: likely, relevance: likely },
    { p: likely, relevance: likely },
    { p: likely, relevance: unlikely },
  ]);
  expect(requests()).toBe(4);
});

test("judges too many characters one passage at a time, or not at all", async () => {
  const { judge, requests } = await judgeAt();
  const long = (text: string, length: number) => ({ ...RENT, text: text.padEnd(length, ". ") });
  // A single passage of 6001 characters is too long even alone, so no request is made.
  expect(await judge(RENT.text, [long("", 6001)], 0)).toBeUndefined();
  expect(requests()).toBe(0);
  // Together these have 6002 characters, but each fits by itself. The verdict has no relevance, as
  // for a question about one passage.
  const passages = [long(DEPOSIT.text, 3001), long(RENT.text, 3001)];
  expect(await judge(RENT.text, passages, 1)).toEqual({ p: expect.any(Number) });
});

test("leaves a claim ungraded without a client, and says why there is none", async () => {
  const vud = vi.fn();
  // The same judge and claim are used for all three outcomes, so neither a missing client nor a
  // failure to create one may be remembered as the verdict.
  const judge = createCitationSupportJudge(vud);
  expect(await judge(RENT.text, [RENT], 0)).toBeUndefined();
  vud.mockImplementation(() => {
    throw new Error("The key can't be read.");
  });
  expect(await judge(RENT.text, [RENT], 0)).toEqual({ error: "The key can't be read." });
  const systemOne = async () => ({ answers: { supported: { type: "noul", noul: 0.5 } } });
  vud.mockImplementation(() => ({ systemOne }));
  expect(await judge(RENT.text, [RENT], 0)).toEqual({ p: 0.5 });
});

test("sends nothing for as long as the service asks it to wait", async () => {
  const { judge, clock, requests, faults } = await judgeAt();
  const limit = { kind: "refuse", status: 429, headers: { "retry-after": "5" } } as const;
  faults.plan(ENDPOINT, limit, 1);
  const refused = (seconds: number, retryAfterMs: number) => ({
    error: `the judgment model is rate-limited; asking again in ${seconds} seconds`,
    retryAfterMs,
  });
  expect(await judge(claimNo(1), [RENT], 0)).toEqual(refused(5, 5000));
  // After 1500 of the 5000 ms, a new claim is told the 3500 ms that remain, rounded up to 4
  // seconds. The first claim gets its stored refusal back unchanged, still saying 5.
  clock.now += 1500;
  expect(await judge(claimNo(2), [RENT], 0)).toEqual(refused(4, 3500));
  expect(await judge(claimNo(1), [RENT], 0)).toEqual(refused(5, 5000));
  expect(requests()).toBe(1);
  // This completes the 5000 ms, so the stored refusal has run out and the claim is asked again.
  clock.now += 3500;
  expect(await judge(claimNo(1), [RENT], 0)).toEqual({ p: expect.any(Number) });

  // Without a retry-after header the wait is 60 seconds.
  faults.plan(ENDPOINT, { kind: "refuse", status: 429 }, 1);
  expect(await judge(claimNo(3), [RENT], 0)).toEqual(refused(60, 60_000));
});

describe("a failure is repeated for a minute", () => {
  test.each([
    [{ kind: "refuse", status: 400 }, "the judgment model could not be asked (HTTP 400)"],
    [{ kind: "nonsense" }, "the judgment model's reply holds no answers"],
    [{ kind: "nonsense", body: '{"answers":{}}' }, "the judgment model returned no probability"],
    [
      { kind: "nonsense", body: '{"answers":{"supported":{"type":"noul","noul":1.5}}}' },
      "the judgment model returned no probability",
    ],
    [{ kind: "delay", ms: 5000 }, "the judgment model gave no answer within 1 seconds"],
    [{ kind: "drop", afterBytes: 0 }, "fetch failed"],
  ] as const)("%j", async (fault, error) => {
    // The delayed reply takes 5000 ms, so a budget of 1000 ms makes it time out without a long
    // test.
    const { judge, clock, requests, faults } = await judgeAt(
      fault.kind === "delay" ? { budgetMs: 1000 } : {},
    );
    faults.plan(ENDPOINT, fault, 1);
    const verdict = () => judge(RENT.text, [RENT, DEPOSIT], 1);
    expect(await verdict()).toEqual({ error });
    // One millisecond short of the minute the stored error is still returned and the count stays
    // at one. The next millisecond releases it, and since the fault was planned for one request,
    // the new one succeeds.
    clock.now += 59_999;
    expect(await verdict()).toEqual({ error });
    expect(requests()).toBe(1);
    clock.now += 1;
    expect(await verdict()).toMatchObject({ p: expect.any(Number) });
  });
});

test("has six requests under way at most, each with its whole time", async () => {
  vi.useFakeTimers();
  // Registered before anything can fail, so that later tests get real timers back in any case.
  onTestFinished(() => void vi.useRealTimers());
  const answers = { supported: { type: "noul", noul: 1 } };
  const systemOne = vi.fn(async () => {
    // Each request ends 1 ms before its budget runs out. If time spent waiting for a free place
    // counted, the last two of the eight would time out.
    await sleep(JUDGMENT_BUDGET_MS - 1);
    return { answers };
  });
  const judge = createCitationSupportJudge(() => ({ systemOne }));
  const verdicts = Array.from({ length: 8 }, (_, number) => judge(claimNo(number), [RENT], 0));
  // At this moment none of the first requests has finished, so six calls mean that two claims are
  // waiting. They start 1 ms later and end exactly when the second advance does.
  await vi.advanceTimersByTimeAsync(JUDGMENT_BUDGET_MS - 2);
  expect(systemOne).toHaveBeenCalledTimes(6);
  await vi.advanceTimersByTimeAsync(JUDGMENT_BUDGET_MS);
  expect(await Promise.all(verdicts)).toEqual(Array(8).fill({ p: 1 }));
});

test("forgets its verdicts when there are too many", async () => {
  const systemOne = vi.fn(async () => ({ answers: { supported: { type: "noul", noul: 1 } } }));
  const judge = createCitationSupportJudge(() => ({ systemOne }));
  const ask = (number: number) => judge(claimNo(number), [RENT], 0);
  for (let number = 0; number < MAX_CACHED_VERDICTS; number++) await ask(number);
  // The memory is exactly full here, and the first claim is still answered from it without a new
  // call.
  await ask(0);
  expect(systemOne).toHaveBeenCalledTimes(MAX_CACHED_VERDICTS);
  // One claim more goes over the limit. Claim 0 then has to be asked again, which makes two calls
  // beyond the maximum.
  await ask(-1);
  await ask(0);
  expect(systemOne).toHaveBeenCalledTimes(MAX_CACHED_VERDICTS + 2);
});

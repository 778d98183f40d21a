import type { ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { expect, test } from "vitest";
import { JudgeClient, JudgeRateLimitError, type JudgeRequest } from "./judge-client.ts";

const REQUEST: JudgeRequest = {
  state: { claim: "The rent is 900 €.", passage: "Rent: 900 €", source: "lease.pdf" },
  questions: {
    supported: {
      type: "noul",
      instructions: "It does.",
      criteria: { true: "Stated.", false: "Not stated." },
    },
  },
};

/** Starts a service that gives these answers in turn, the last one again and again. */
async function startJudge(...answers: ((response: ServerResponse) => void)[]) {
  const seen: { path?: string; authorization?: string; body: unknown }[] = [];
  const { origin } = await startTestServer(async (request, response) => {
    const body: unknown = JSON.parse(await text(request));
    seen.push({ path: request.url, authorization: request.headers.authorization, body });
    answers[Math.min(seen.length, answers.length) - 1]?.(response);
  });
  return { seen, baseUrl: `${origin}/ai/` };
}

const status =
  (code: number, headers = {}, body = "") =>
  (response: ServerResponse) =>
    response.writeHead(code, headers).end(body);
const answered = status(
  200,
  {},
  JSON.stringify({ answers: { supported: { type: "noul", noul: 0.93 } } }),
);

test("asks the default model with the key and gives the answers by name", async () => {
  const { seen, baseUrl } = await startJudge(answered);
  const client = new JudgeClient({ apiKey: "k1", baseUrl, defaultModel: "veltrane-systemone" });
  expect(await client.systemOne(REQUEST)).toEqual({
    answers: { supported: { type: "noul", noul: 0.93 } },
  });
  expect(seen).toEqual([
    {
      path: "/ai/v1/systemone",
      authorization: "Bearer k1",
      body: { model: "veltrane-systemone", ...REQUEST },
    },
  ]);
});

test("retries only the statuses that the caller names, a limited number of times", async () => {
  const passing = await startJudge(status(503), answered);
  const retry = { httpStatuses: [503] };
  await new JudgeClient({ apiKey: "k", baseUrl: passing.baseUrl }).systemOne(REQUEST, { retry });
  expect(passing.seen).toHaveLength(2);

  const down = await startJudge(status(503));
  const client = new JudgeClient({ apiKey: "k", baseUrl: down.baseUrl });
  await expect(client.systemOne(REQUEST)).rejects.toThrow("HTTP 503");
  expect(down.seen).toHaveLength(1);
  await expect(client.systemOne(REQUEST, { retry })).rejects.toThrow("HTTP 503");
  expect(down.seen).toHaveLength(4);
});

test("reports a rate limit with the wait that the service asks for", async () => {
  const inAMinute = new Date(Date.now() + 60_000).toUTCString();
  const { baseUrl } = await startJudge(
    status(429, { "retry-after": "5" }),
    status(429, { "retry-after": inAMinute }),
    status(429),
  );
  const client = new JudgeClient({ apiKey: "k", baseUrl });
  const waits: (number | undefined)[] = [];
  for (let i = 0; i < 3; i++) {
    const error = await client.systemOne(REQUEST).catch((reason: unknown) => reason);
    expect(error).toBeInstanceOf(JudgeRateLimitError);
    waits.push((error as JudgeRateLimitError).retryAfterMs);
  }
  expect(waits[0]).toBe(5000);
  expect(waits[1]).toBeGreaterThan(55_000);
  expect(waits[2]).toBeUndefined();
});

test("refuses a reply that is no answer, and stops when the caller aborts", async () => {
  const { baseUrl } = await startJudge(
    status(200, {}, "<html>"),
    status(200, {}, '{"answers":[]}'),
    () => {},
  );
  const client = new JudgeClient({ apiKey: "k", baseUrl });
  await expect(client.systemOne(REQUEST)).rejects.toThrow("holds no answers");
  await expect(client.systemOne(REQUEST)).rejects.toThrow("holds no answers");
  const reason = new Error("no answer within 10 seconds");
  const controller = new AbortController();
  const call = client.systemOne(REQUEST, { signal: controller.signal });
  setTimeout(() => controller.abort(reason), 50);
  await expect(call).rejects.toBe(reason);
});

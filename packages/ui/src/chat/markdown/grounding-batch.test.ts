/*
 * Drives GroundingBatch with fake timers and a mock resolver, covering grouping, retries,
 * unmounting and failed calls. Requests made without an await between them are flushed together in
 * one microtask, so the tests queue them first and then advance the clock to let answers and
 * retries happen.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { found } from "../testing/chat-records.ts";
import { GroundingBatch, groundingKey, type ResolveGrounding } from "./grounding-batch.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Mounts the batch at once and derives each key from the same values that the request sends, as
 * equal keys are what merges requests.
 */
function start(answer: ResolveGrounding) {
  const resolve = vi.fn(answer);
  const batch = new GroundingBatch(resolve);
  const request = (docPath: string, blockId: string, claim?: string, scope = "part") => {
    const key = groundingKey(docPath, blockId, claim);
    batch.requestGrounding(key, docPath, { blockId, claim }, scope);
    return key;
  };
  return { resolve, batch, request, unmount: batch.mount() };
}

test("one pass makes one call for each document, and names the citations of a sentence", async () => {
  const { resolve, batch, request } = start(async (_, queries) =>
    queries.map(({ blockId }) => found(undefined, blockId)),
  );
  request("A", "1", "claim");
  request("B", "2", "claim");
  const third = request("A", "3", "claim");
  // This repeats the first key and is dropped. The next request has the same claim but another
  // scope, so it stays out of the sentence; the last two have no claim and form none.
  request("A", "1", "claim");
  request("B", "4", "claim", "another part");
  request("B", "5");
  request("B", "6");
  await vi.runAllTimersAsync();
  // Sentences are formed before the requests are split by document, so the queries for A also list
  // the passage in B.
  const sentence = [
    { docPath: "A", blockId: "1" },
    { docPath: "B", blockId: "2" },
    { docPath: "A", blockId: "3" },
  ];
  const shared = { claim: "claim", sentence };
  expect(resolve.mock.calls).toEqual([
    [
      "A",
      [
        { blockId: "1", ...shared },
        { blockId: "3", ...shared },
      ],
    ],
    [
      "B",
      [
        { blockId: "2", ...shared },
        { blockId: "4", claim: "claim" },
        { blockId: "5" },
        { blockId: "6" },
      ],
    ],
  ]);
  expect(batch.get(third)).toEqual(found(undefined, "3"));
});

test("rate-limited citations are asked again three times, after the longest wait", async () => {
  // Citation 3 gets an error without a wait, so it is not asked again.
  const waits: Record<string, number> = { 1: 2000, 2: 5000 };
  const { resolve, batch, request } = start(async (_, queries) =>
    queries.map(({ blockId }) => found({ error: "slow down", retryAfterMs: waits[blockId] })),
  );
  const key = request("A", "1", "claim");
  request("A", "2", "claim");
  request("A", "3", "claim");
  // The retry is due after the longest wait plus the slack, 5000 + 1000 = 6000 ms, so nothing
  // happens at 5999.
  await vi.advanceTimersByTimeAsync(5999);
  expect(resolve).toHaveBeenCalledTimes(1);
  expect(batch.get(key)).toEqual(found({ error: "slow down", retryAfterMs: 2000 }));
  await vi.advanceTimersByTimeAsync(1);
  // The retried queries keep their first sentence list, which still names citation 3 although only
  // two are sent.
  expect(resolve.mock.calls[1]?.[1]).toEqual(resolve.mock.calls[0]?.[1].slice(0, 2));
  await vi.runAllTimersAsync();
  // One first call and three retries make four; the last answer's error is then replaced by the
  // fixed text, without a wait.
  expect(resolve).toHaveBeenCalledTimes(4);
  expect(batch.get(key)).toEqual(found({ error: "the checking service is busy" }));
});

test("an unmounted batch asks no more", async () => {
  const { resolve, request, unmount } = start(async () => [found({ error: "x", retryAfterMs: 1 })]);
  request("A", "1");
  // By now the answer has arrived and a retry is scheduled for about a second later. Unmounting
  // leaves that timer running, but it queues nothing.
  await vi.advanceTimersByTimeAsync(1);
  unmount();
  await vi.runAllTimersAsync();
  expect(resolve).toHaveBeenCalledTimes(1);
});

test("a failed call is logged, and its citations are not asked for again", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const failure = new Error("offline");
  const { resolve, request } = start(() => Promise.reject(failure));
  for (let round = 0; round < 2; round++) {
    request("A", "1");
    await vi.runAllTimersAsync();
  }
  // A key stays claimed even when its call fails, so the second round sends nothing.
  expect(resolve).toHaveBeenCalledTimes(1);
  expect(log.mock.calls).toEqual([["[chat] citation grounding failed for A", failure]]);
});

/*
 * Drives the outbox with a fake clock and a fake page that takes events only when a test says so.
 * Sends are recorded as short strings in the order they start, and their promises stay open until
 * take() resolves them, so a test decides how slow the page is.
 */
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { EventOutbox } from "./event-outbox.ts";

let sent: string[];
let taken: (() => void)[];
let outbox: EventOutbox;

beforeEach(() => {
  vi.useFakeTimers();
  sent = [];
  taken = [];
  outbox = new EventOutbox((event) => {
    sent.push(event.type === "chat-updated" ? textOf(event) : event.type);
    return new Promise<void>((resolve) => taken.push(resolve));
  });
});
afterEach(() => vi.useRealTimers());

function textOf({ messageId, parts: [part] }: Extract<DesktopEvent, { type: "chat-updated" }>) {
  return `${messageId}: ${part?.kind === "text" ? part.text : ""}`;
}

function grow(messageId: string, text: string): void {
  const parts = [{ kind: "text" as const, text, streaming: true }];
  outbox.add({ type: "chat-updated", agentId: "a", messageId, parts });
}

const take = () => taken.splice(0).forEach((resolve) => void resolve());

// The 999 later states replace one another under one key, and the pause after the send is capped
// at 100 ms however long the page took.
test("a growing message waits until the page has taken its last state, and then goes as it is", async () => {
  for (let length = 1; length <= 1000; length++) grow("m", "x".repeat(length));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sent).toEqual(["m: x"]);
  take();
  await vi.advanceTimersByTimeAsync(100);
  expect(sent).toEqual(["m: x", `m: ${"x".repeat(1000)}`]);
});

// A send is taken before the clock moves on, so the pause is the lower bound of 50 ms: sends at 0,
// 50 and so on up to 1000 make 21.
test("a quick page gets a growing message at most every 50 ms", async () => {
  for (let time = 0; time < 1000; time++) {
    grow("m", String(time));
    take();
    await vi.advanceTimersByTimeAsync(1);
  }
  // One at the start, and one after each interval.
  expect(sent).toHaveLength(21);
  await vi.advanceTimersByTimeAsync(50);
  expect(sent.at(-1)).toBe("m: 999");
});

// The rewind flushes the waiting states of m and n although the first send is still open. All of
// it happens synchronously, so no timer has to advance.
test("every other event goes at once, after the changes that came before it", () => {
  grow("m", "1");
  grow("m", "2");
  grow("n", "3");
  outbox.add({ type: "chat-rewound", agentId: "a", messages: [] });
  expect(sent).toEqual(["m: 1", "m: 2", "n: 3", "chat-rewound"]);
});

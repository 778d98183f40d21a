/*
 * Checks how a job's transcript is put together from fetched messages, live reports and desktop
 * events, first as a plain merge and then through the store and its hooks. Expected results are
 * mostly written as one line of ids, so order, duplicates and replaced texts show in a single
 * comparison. The hook tests run in sequence on one mounted hook, where each step starts from the
 * state that the previous one left.
 */
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { StrictMode } from "react";
import { expect, test, vi } from "vitest";
import { renderHook } from "vitest-browser-react";
import {
  reconcileChatMessages,
  Transcript,
  useSeededTranscript,
  useTranscript,
} from "./use-transcript.ts";

/**
 * The text defaults to the id, so `shown` prints a bare id unless a test passes another text.
 */
function message(id: string, createdAt: number, text = id): ChatMessage {
  return { id, role: "assistant", parts: [{ kind: "text", text }], createdAt };
}

/** Writes a list as "a b:new": the ids, with each text that differs from its id. */
function shown(messages: readonly ChatMessage[]): string {
  const words = messages.map(({ id, parts: [part] }) =>
    part?.kind === "text" && part.text !== id ? `${id}:${part.text}` : id,
  );
  return words.join(" ");
}

// A time of 0 means none, and such a message stays behind its predecessor in its own list. In the
// third case `live-ask` follows `c` at 2, so both come before `b` at 3. In the last case the
// fetched order outranks the times: `next` at 3 stays behind `answer` at 11.
test.each<[string, ChatMessage[], ChatMessage[], string]>([
  [
    "by time, the fetched copy first",
    [message("a", 1), message("b", 3, "fetched")],
    [message("b", 3, "live"), message("c", 2)],
    "a c b:fetched",
  ],
  [
    "fetched before live at one time",
    [message("a", 1)],
    [message("b", 1), message("c", 1)],
    "a b c",
  ],
  [
    "one without a time behind the message that it followed",
    [message("a", 1), message("ask", 0), message("b", 3)],
    [message("c", 2), message("live-ask", 0), message("d", 4)],
    "a ask c live-ask b d",
  ],
  [
    "also when that message is in both lists",
    [message("a", 1), message("b", 2)],
    [message("a", 1), message("ask", 0)],
    "a ask b",
  ],
  [
    "a conversation during which the clock was set back",
    [message("question", 10), message("answer", 11), message("next", 3), message("reply", 4)],
    [message("next", 3), message("live", 5)],
    "question answer next reply live",
  ],
])("merges %s", (_, fetched, live, merged) => {
  expect(shown(reconcileChatMessages(fetched, live))).toBe(merged);
});

test("keeps only what is reported of the followed job", async () => {
  const { result, rerender, act } = await renderHook((agentId?: string) => useTranscript(agentId), {
    initialProps: "one",
    wrapper: StrictMode,
  });
  const first = result.current;
  // The second `a` adds no second entry, and the message for `two` is dropped because `one` is
  // followed.
  await act(() => {
    first.append("one", message("a", 1));
    first.append("one", message("a", 1, "again"));
    first.append("two", message("x", 1));
    first.update("one", "a", [{ kind: "text", text: "new" }]);
  });
  expect(shown(result.current.messages)).toBe("a:new");

  // Changes without effect must leave the very same object, even after another render.
  const before = result.current;
  await act(() => {
    before.update("one", "unknown", []);
    before.follow("one");
  });
  await rerender("one");
  expect(result.current).toBe(before);
  // The list is replaced on a change but the functions are not, so callers may hold on to them.
  const { messages, ...operations } = before;
  expect(messages).not.toBe(first.messages);
  expect(first).toMatchObject(operations);

  // Following `two` takes effect before the prop changes, and the render that catches up must not
  // clear `early`.
  await act(() => {
    before.follow("two");
    before.append("one", message("late", 2));
    before.append("two", message("early", 3));
  });
  expect(shown(result.current.messages)).toBe("early");
  await rerender("two");
  expect(shown(result.current.messages)).toBe("early");
  // Returning to a job starts empty, as its earlier messages are not kept.
  await rerender("one");
  expect(result.current.messages).toEqual([]);
  await rerender(undefined);
  await act(() => before.append("one", message("b", 2)));
  expect(result.current.messages).toEqual([]);
});

test("an agent's quick steps are announced together, and what it says at once", () => {
  vi.useFakeTimers();
  try {
    const transcript = new Transcript("one");
    const listener = vi.fn();
    transcript.subscribe(listener);
    const { append, update } = transcript.read();
    const step = { kind: "tool-call", toolCallId: "1", toolName: "edit", args: {} } as const;
    for (let count = 0; count < 100; count++) {
      append("one", { ...message(`${count}`, 1), parts: [{ ...step, status: "running" }] });
      update("one", `${count}`, [{ ...step, status: "ok" }]);
    }
    // The first of the 200 changes is announced at once, and the other 199 share one later call.
    expect(listener).toHaveBeenCalledTimes(1);
    vi.advanceTimersByTime(1000);
    expect(listener).toHaveBeenCalledTimes(2);
    update("one", "99", [{ ...step, status: "error" }]);
    append("one", message("Done.", 2));
    // No time passes between these two changes, yet each is announced, so a text does not wait
    // behind a step.
    expect(listener).toHaveBeenCalledTimes(4);
    expect(transcript.read().messages).toHaveLength(101);
  } finally {
    // Fake timers left on would stall later tests that wait for real ones.
    vi.useRealTimers();
  }
});

test("fetches the list of the job and follows its events", async () => {
  // Holding each answer open lets the test settle fetches late or out of order.
  const answers = new Map<string, PromiseWithResolvers<ChatMessage[]>>();
  const listeners = new Set<(event: DesktopEvent) => void>();
  const ipc = {
    getChat: vi.fn((agentId: string) => {
      const answer = Promise.withResolvers<ChatMessage[]>();
      answers.set(agentId, answer);
      return answer.promise;
    }),
    on(listener: (event: DesktopEvent) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const { result, rerender, act, unmount } = await renderHook(
    (agentId?: string) => useSeededTranscript(ipc, agentId),
    { initialProps: "one" },
  );
  const emit = (event: DesktopEvent) =>
    act(() => {
      for (const listener of listeners) listener(event);
    });
  const now = () => shown(result.current.messages);

  await act(() => result.current.append("one", message("live", 5)));
  await act(async () => answers.get("one")!.resolve([message("a", 1), message("b", 2)]));
  expect(now()).toBe("a b live");
  await emit({ type: "chat-seeded", agentId: "one", messages: [message("c", 3)] });
  await emit({ type: "chat-seeded", agentId: "two", messages: [message("x", 3)] });
  expect(now()).toBe("a b c live");
  // A rewind replaces the list; a merge would have kept `b`, `c` and `live`.
  await emit({ type: "chat-rewound", agentId: "one", messages: [message("a", 1)] });
  expect(now()).toBe("a");

  await rerender("two");
  const late = answers.get("two")!;
  await rerender("three");
  // The answer for `two` arrives after the switch to `three` and must not appear there.
  await act(async () => late.resolve([message("late", 1)]));
  // A failed fetch does not stop later events from filling the list.
  await act(async () => answers.get("three")!.reject(new Error("gone")));
  await emit({ type: "chat-seeded", agentId: "three", messages: [message("y", 1)] });
  expect(now()).toBe("y");

  await rerender(undefined);
  expect(ipc.getChat.mock.calls.flat()).toEqual(["one", "two", "three"]);
  // Without a job nothing is fetched, but the one subscription stays until unmount.
  expect(listeners.size).toBe(1);
  await unmount();
  expect(listeners.size).toBe(0);
});

/*
 * Builds conversations out of wire entries, a live record and prompts, and checks the chat that
 * they turn into. The small builders number the entries with one running counter, and `chat`
 * reduces a projection to short strings without those numbers, so that a test doesn't depend on
 * the ones before it. The last two tests use one projector repeatedly and compare it with a fresh
 * projection, since what it keeps must not change the result.
 */
import { expect, test } from "vitest";
import { frameDeskSelection, frameNotice } from "./notice-frame.ts";
import { type Conversation, createProjector, projectConversation } from "./projection.ts";
import type { JsonObject, PendingPrompt, WireEntry } from "./wire.ts";

let nextId = 0;
/**
 * The id is counted up first, so the timestamp equals it, and `createdAt` can be compared with the
 * entry's id. A message may override the role, as results must: without "toolResult" they are
 * ignored.
 */
function entry(kind: string, message: object): WireEntry {
  return { id: ++nextId, kind, model: [{ role: "x", timestamp: nextId, ...message }] };
}
const user = (content: string) => entry("pi.user", { content });
/**
 * A plain string becomes a text block, since a reply whose content is no list shows no text.
 * `more` comes last and may replace the content.
 */
const reply = (content: unknown, more: object = {}) =>
  entry("pi.assistant", {
    content: typeof content === "string" ? [text(content)] : content,
    ...more,
  });
const failed = (errorMessage?: string) =>
  reply("", { content: [], stopReason: "error", ...(errorMessage && { errorMessage }) });
const result = (toolCallId: string, content: unknown, isError = false) =>
  entry("pi.tool-result", { role: "toolResult", toolCallId, content, isError });
const text = (value: string) => ({ type: "text", text: value });
const call = (id: string) => ({ type: "toolCall", id, name: "read", arguments: { path: "a" } });
const prompt = (createdAt: number, toolCallId?: string): PendingPrompt => ({
  method: "confirm",
  title: `at ${createdAt}`,
  createdAt,
  ...(toolCallId && { toolCallId }),
});

/**
 * The entries stand in the view alone. `prompts` may give just one of the two groups; the other
 * stays empty.
 */
function conversation(entries: WireEntry[], live?: JsonObject, prompts = {}): Conversation {
  const docs: Record<string, JsonObject> = live ? { "pi.live": live } : {};
  return {
    view: { conversation: { id: 1 }, entries, docs },
    history: [],
    prompts: { pending: {}, resolved: {}, ...prompts },
  };
}

/** The chat in short: each message as its id and what its parts say. */
function chat(of: Conversation) {
  return projectConversation(of).messages.map(({ id, parts }) => {
    const words = parts.map((part) => {
      if (part.kind === "tool-call") return `${part.status}:${part.result ?? ""}`;
      if (part.kind === "permission")
        return `${part.resolved ? "answered" : "asks"} ${part.request.id}`;
      return "text" in part ? part.text : "message" in part ? part.message : part.kind;
    });
    // The ids of users' messages and notes end in the entry's number, so "user:7" becomes "user:".
    // A reply's number counts the replies of its own conversation and is kept.
    return [id.replace(/\d+$/, (digits) => (id.startsWith("assistant") ? digits : "")), ...words];
  });
}

test("an empty conversation is an idle one", () => {
  const empty = { view: { conversation: { id: 1 }, entries: [], docs: {} }, history: [] };
  expect(projectConversation(empty)).toEqual({ messages: [], pendingRequests: [], state: "idle" });
});

test("an entry found twice is shown once, from the history's copy", () => {
  const old = user("old");
  const both = { ...conversation([{ ...user("new"), id: old.id }]), history: [old] };
  expect(chat(both)).toEqual([["user:", "old"]]);
});

test("a person's message loses its envelopes and keeps its entry and selection", () => {
  // The viewer context is outermost, so it has to come off before the selection can be found at
  // the start of the text.
  const sent = `<viewer-context>\nPage 3\n</viewer-context>\n\n${frameDeskSelection("Hi", ["a/"])}`;
  const entry = user(sent);
  expect(projectConversation(conversation([entry])).messages).toEqual([
    {
      id: `user:${entry.id}`,
      role: "user",
      parts: [{ kind: "text", text: "Hi" }],
      createdAt: entry.id,
      entryId: entry.id,
      selection: ["a/"],
    },
  ]);
});

test("notices are shown as messages of the system, except those for the agent alone", () => {
  const notices = [
    user(frameNotice("canvas-opened", "a.pdf was opened.")),
    user(frameNotice("document-restored", "a.pdf was cut back. Read it again.")),
    user(frameNotice("canvas-submitted", "Form sent.")),
    entry("tessary.notice", { content: "Unframed" }),
  ];
  // "canvas-opened" is one of the unshown tags. The last entry has no frame and counts as a notice
  // by its kind.
  expect(chat(conversation(notices))).toEqual([
    ["note:", "a.pdf was cut back. Read it again."],
    ["note:", "Form sent."],
    ["note:", "Unframed"],
  ]);
});

test("a failed attempt vanishes once another attempt follows, and leaves no gap", () => {
  const entries = [user("a"), failed("busy"), reply("done"), user("b"), failed("down")];
  // Going backwards, "done" marks "busy" as replaced, and the message "b" ends that search, so
  // "down" stays. Replaced attempts are dropped before the replies are numbered, hence 0 and 1.
  expect(chat(conversation(entries))).toEqual([
    ["user:", "a"],
    ["assistant:0", "done"],
    ["user:", "b"],
    ["assistant:1", "down"],
  ]);
  // While a turn runs, another attempt is expected, so the last failure is left out too.
  expect(chat(conversation(entries, { run: 1 })).at(-1)).toEqual(["user:", "b"]);
});

// The error page is cut to 5,000 characters: "<p>" fits 1,666 times, which makes 4,998, so "<p"
// and the ellipsis end it. A run counts as running whatever its value, unless it is undefined.
test.each([
  ["a failed last reply", [user("a"), failed("down")], undefined, "error", "down"],
  [
    "one whose server answered with a page",
    [user("a"), failed("<p>".repeat(300_000))],
    undefined,
    "error",
    expect.stringMatching(/^(<p>)+<p…$/),
  ],
  ["one that gives no reason", [user("a"), failed()], undefined, "error", "The model call failed."],
  ["the person has written since", [failed("down"), user("b")], undefined, "idle", undefined],
  ["a turn runs", [user("a"), failed("down")], { run: {} }, "working", undefined],
])("the state when there is %s", (_, entries, live, state, error) => {
  expect(projectConversation(conversation(entries, live))).toMatchObject({
    state,
    ...(error && { error }),
  });
});

test("replies say how they ended", () => {
  const entries = [
    reply("cut", { stopReason: "length" }),
    reply("half", { stopReason: "aborted" }),
  ];
  // A stopped part has neither text nor message, so `chat` gives its kind.
  expect(chat(conversation(entries))).toEqual([
    ["assistant:0", "cut", expect.stringContaining("output limit")],
    ["assistant:1", "half", "stopped"],
  ]);
});

test("tool calls show their results, then their output so far, then that they did not complete", () => {
  const entries = [
    reply([call("1"), call("2"), call("3")]),
    result("1", [text("one "), { type: "image", mimeType: "image/png" }, { type: "image" }]),
    result("2", "no such file", true),
    result("unknown", "lost"),
  ];
  // Call 1 already has its result, so the late output for it changes nothing.
  const live = {
    run: 1,
    tools: [
      { callId: "3", output: "so far" },
      { callId: "1", output: "late" },
    ],
  };
  const done = ["ok:one [image: image/png][image]", "error:no such file"];
  expect(chat(conversation(entries, live))).toEqual([["assistant:0", ...done, "running:so far"]]);
  // With no turn running, call 3 can't finish any more and fails with a fixed text. The result for
  // "unknown" has no call to go to and is dropped.
  expect(chat(conversation(entries))).toEqual([
    ["assistant:0", ...done, "error:The tool call did not complete."],
  ]);
});

test("a call that was stopped as it was written doesn't run again in the next turn", () => {
  const entries = [reply([call("1")], { stopReason: "aborted" }), user("Go on")];
  // The call was failed when its stopped reply was added, so it is no longer open when the next
  // turn runs.
  expect(chat(conversation(entries, { run: 1 }))[0]).toEqual([
    "assistant:0",
    "error:The tool call did not complete.",
    "stopped",
  ]);
});

test("each call shows its own result, also where a server gives several the same id", () => {
  // A result goes to the first call with its id that is still running: "one" settles the first, so
  // "two" finds the second.
  const entries = [reply([call(""), call("")]), result("", "one"), result("", "two", true)];
  expect(chat(conversation(entries))).toEqual([["assistant:0", "ok:one", "error:two"]]);
});

test("only the last block of a streaming reply grows, and only when it is a text", () => {
  const streaming = (content: JsonObject[]) =>
    projectConversation(
      conversation([reply("before")], { run: 1, generation: { message: { content } } }),
    ).messages.at(-1);
  // The settled reply took number 0, so the streaming one gets 1.
  expect(streaming([text("a"), text("b")])).toMatchObject({
    id: "assistant:1",
    parts: [
      { kind: "text", text: "a" },
      { kind: "text", text: "b", streaming: true },
    ],
  });
  expect(JSON.stringify(streaming([text("a"), call("1")]))).not.toContain("streaming");
});

test("question cards follow their tool call in the order of asking; others come last", () => {
  const entries = [user("a"), reply([call("1"), text("then")]), reply("last")];
  const prompts = {
    pending: { late: prompt(9, "1"), early: prompt(3, "1"), free: prompt(5) },
    resolved: { old: prompt(1, "1"), gone: prompt(2) },
  };
  const running = conversation(entries, { run: 1 }, prompts);
  // Answered cards are placed before pending ones, each group by time, so call 1 gets those of 1,
  // 3 and 9 ahead of its reply's text. "gone" is answered and names no call, so it is left out;
  // "free" goes to the last reply.
  expect(chat(running).slice(1)).toEqual([
    ["assistant:0", "running:", "answered old", "asks early", "asks late", "then"],
    ["assistant:1", "last", "asks free"],
  ]);
  const { state, pendingRequest, pendingRequests } = projectConversation(running);
  // A waiting question outweighs the running turn.
  expect(state).toBe("needs-input");
  expect(pendingRequest).toEqual({ id: "early", method: "confirm", title: "at 3" });
  expect(pendingRequests.map(({ id }) => id)).toEqual(["early", "free", "late"]);
});

test("question cards follow their call in a streaming reply, and are a message of their own after a person's", () => {
  const live = { run: 1, generation: { message: { content: [call("9")] } } };
  const pending = { a: prompt(1, "9"), b: prompt(2, "9"), c: prompt(3) };
  // Call 9 exists in the live record alone, so its cards can be placed only after the streaming
  // reply has been added.
  expect(chat(conversation([user("x")], live, { pending })).at(-1)).toEqual([
    "assistant:0",
    "running:",
    "asks a",
    "asks b",
    "asks c",
  ]);
  // Without that reply the last message is the person's, which takes no cards. The first card
  // opens a message named after it, and the other two join it.
  const [, own] = projectConversation(conversation([user("x")], {}, { pending })).messages;
  expect(own).toMatchObject({ id: "prompts:a", createdAt: 0, parts: [{}, {}, {}] });
});

test.each([
  [
    { generation: { retry: { error: "Busy." }, attempt: 2 }, compactions: [{ reason: "manual" }] },
    "Retrying after an error — attempt 2. Busy.",
  ],
  [
    { compactions: [{ reason: "overflow" }] },
    "Compacting the conversation to free up context — the context is full",
  ],
  [
    { compactions: [{ reason: "manual" }] },
    "Compacting the conversation to free up context, as requested",
  ],
  [{ compactions: [{ reason: "threshold" }] }, "Compacting the conversation to free up context…"],
  [{ compactions: [] }, undefined],
  [{ compactions: 3, generation: "?", tools: { a: 1 } }, undefined],
])("the notice of %j", (live, notice) => {
  // A retry is reported ahead of a compaction. In the last case the members have the wrong shape
  // and count as absent.
  expect(projectConversation(conversation([], { run: 1, ...live })).notice).toBe(notice);
});

test("projecting again while a reply streams keeps the settled messages and gives the same chat", () => {
  const entries = [user("a"), reply([call("1")])];
  const prompts = { pending: { free: prompt(5, "2") } };
  const project = createProjector();
  const first = conversation(entries, { run: 1, tools: [{ callId: "1", output: "x" }] }, prompts);
  const live = { run: 1, generation: { message: { content: [call("2"), text("b")] } } };
  // Entries, history and prompts stay the same objects, so the projector reuses its settled chat.
  // The card first stands at the end of the settled reply, then behind call 2 in the streaming
  // one. It would show twice if it had been added to the settled message instead of a copy.
  const second = { ...first, view: { ...first.view, docs: { "pi.live": live } } };
  const [before, after] = [project(first), project(second)];
  expect(before).toEqual(projectConversation(first));
  expect(after).toEqual(projectConversation(second));
  expect(after.messages[0]).toBe(before.messages[0]);
});

test("a conversation that goes on gives the same chat as one that is projected anew", () => {
  // "busy" is shown until "done" replaces it, which makes the transcript start anew. Call 1 comes
  // twice: its card stays with the first, while "again" goes to the second. The result of call 2
  // arrives after the person's next message.
  const entries = [
    user("a"),
    reply([call("1"), call("2")]),
    result("1", "one"),
    failed("busy"),
    reply("done"),
    user("b"),
    reply([call("1")]),
    result("2", "late"),
    result("1", "again"),
    failed("down"),
  ];
  const prompts = { resolved: { old: prompt(1, "1") }, pending: { new: prompt(2, "2") } };
  const project = createProjector();
  // Each entry is added with a turn running and then without one, so ten entries make 20 steps.
  // The clone keeps what a step returned for the comparison below.
  const steps = entries.flatMap((_, last) =>
    [{ run: 1 }, undefined].map((live) => {
      const now = conversation(entries.slice(0, last + 1), live, prompts);
      const projected = project(now);
      expect(projected).toEqual(projectConversation(now));
      return { projected, asItWas: structuredClone(projected) };
    }),
  );
  // Later steps must leave earlier results as they were, because a caller may still hold them.
  for (const { projected, asItWas } of steps) expect(projected).toEqual(asItWas);
  // These two steps are both without a running turn and differ by the last entry, so the first
  // message must have been carried over, not rebuilt.
  expect(steps.at(-1)?.projected.messages[0]).toBe(steps.at(-3)?.projected.messages[0]);
});

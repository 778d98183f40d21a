/*
 * Runs a JobServer and an AppSide in one process and checks what a person would see after prompts,
 * stops, rewinds, failures and a full disk. Frames and requests pass between them as JSON text, so
 * both directions go through the wire format. The text of a prompt doubles as the script for the
 * model: lines such as think, call, say, fail and stumble decide its reply. A restart is a second
 * start on the same SessionStore, which shows what was saved. Tests that act in the middle of a
 * turn wait for a visible sign first.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { contentText } from "@earendil-works/pi-ai";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { JobServer } from "./job-server.ts";
import { modelMessages } from "./model/model-context.ts";
import { SessionStore } from "./session/session-store.ts";
import { AppSide } from "./testing/app-side.ts";
import { fillDisk } from "./testing/full-disk.ts";
import { scriptedModels } from "./testing/scripted-model.ts";
import { askTool } from "./tools/ask-tool.ts";
import { obj, str } from "./tools/parameters.ts";
import { defineTool } from "./tools/tool.ts";

const TASK = { jobId: "job-1", workdir: "/w", title: "Read", createdAt: 1 };

const echo = defineTool({
  name: "echo",
  description: "",
  parameters: obj({ text: str() }),
  run: async ({ text }) => text,
});

/** Waits until it is stopped, before or after it has begun its change. */
const change = defineTool({
  name: "change",
  description: "",
  parameters: obj({ steps: str() }),
  // Plays its steps in order. With "begin wait" the stop comes after the change has begun, so the
  // tool still returns its text; with "wait begin" the stop comes first, and beginChange then
  // throws.
  async run({ steps }, { signal, show, beginChange }) {
    for (const step of steps.split(" ")) {
      if (step === "begin") beginChange();
      else {
        // Tests wait for this text before they stop the turn. The listener is added in the same
        // synchronous run, so it is there in time; an abort event fired earlier would be missed
        // and the wait would not end.
        show("at work");
        await new Promise((resolve) => signal.addEventListener("abort", resolve));
      }
    }
    return "changed";
  },
});

/**
 * A store that already holds a job is opened instead of filled, so passing on the store of an
 * earlier start acts as a restart.
 */
async function start(store = new SessionStore(temporaryFolder()), tokensPerSecond?: number) {
  const session = store.list().length > 0 ? store.open("job-1") : store.create(TASK);
  const task: JobServer = new JobServer({
    session,
    models: scriptedModels(tokensPerSecond ? { tokensPerSecond } : {}),
    // app is declared further down, so no frame may be sent before that. This is why announce,
    // which sends the hello frame, is called after AppSide exists.
    send: (frame) => app.receiveLine(JSON.stringify(frame)),
    equipper: async (questions) => ({
      equip: async () => ({ systemPrompt: "You help.", tools: [echo, change, askTool(questions)] }),
    }),
  });
  const app = new AppSide((line) => void task.receive(line));
  await task.announce();
  return { app, task, store };
}

test("a prompt is answered with thoughts, tool calls and text, and survives a restart", async () => {
  const { app, store } = await start();
  // The order that announce keeps: hello, the waiting questions, the view of the conversation, the
  // document naming the active conversation, and last the model.
  expect(app.frames.map((frame) => frame.type)).toEqual(["hello", "doc", "view", "doc", "agent"]);
  // The doubled backslash leaves \t in the JSON, which parses to a real tab, so the result shows
  // that the arguments were decoded before the tool ran.
  const said = await app.ask('think Hm.\ncall echo {"text":"a\\tb"}\nsay Done.');
  expect(said).toEqual([
    'user: think Hm.\ncall echo {"text":"a\\tb"}\nsay Done.',
    "assistant: Hm.",
    "echo: ok a\tb",
    "assistant: Done.",
  ]);
  expect(app.chat.state).toBe("idle");
  expect((await start(store)).app.transcript).toEqual(said);
});

test("a turn counts from its prompt on, also when its model is found late", async () => {
  const { resolve } = scriptedModels();
  const [turns, found]: [number[], number[]] = [[], []];
  const task: JobServer = new JobServer({
    session: new SessionStore(temporaryFolder()).create(TASK),
    models: {
      async resolve(wanted) {
        await sleep(20);
        found.push(Date.now());
        return resolve(wanted);
      },
    },
    send: (frame) => app.receiveLine(JSON.stringify(frame)),
    equipper: async () => ({
      async equip(askedAt) {
        turns.push(askedAt);
        return { systemPrompt: "You help.", tools: [] };
      },
    }),
  });
  const app = new AppSide((line) => void task.receive(line));
  await task.announce();
  // announce has already resolved a model for the new session. That time is dropped, so that
  // found[0] belongs to the prompt; turns is still empty, since nothing is equipped before the
  // first prompt.
  found.length = 0;
  await app.ask("say Done.");
  expect(turns[0]).toBeLessThan(found[0]!);
});

test("while a reply streams in, only its new text is sent", async () => {
  const { app } = await start(undefined, 500);
  const long = "word ".repeat(400).trim();
  await app.ask(`say ${long}`);
  expect(app.transcript.at(-1)).toBe(`assistant: ${long}`);
  const streamed = app.frames.filter((frame) => frame.type === "ops");
  expect(streamed.length).toBeGreaterThan(10);
  // The prompt, the pieces in their frames, and the finished reply.
  const envelopes = 150 * streamed.length;
  // long has 400 * 5 - 1 = 1999 characters, so 7996 are allowed plus 150 a frame. If frames
  // repeated the whole text so far, 100 of them would carry about 100,000 characters, far above
  // 7996 + 15,000.
  expect(JSON.stringify(streamed).length).toBeLessThan(4 * long.length + envelopes);
});

test("a question waits for the person, or goes when the person writes something else", async () => {
  const { app } = await start();
  const script = 'call ask {"question":"Which one?","options":["A","B"]}\nsay Thanks.';
  await app.request({ type: "prompt", text: script });
  const { id, options } = await app.until(() => app.chat.pendingRequest);
  expect(options).toEqual(["A", "B"]);
  await app.request({ type: "answer", promptId: id, answer: { value: "B" } });
  await app.until(() => app.chat.state === "idle");
  expect(app.transcript.slice(1)).toEqual([
    "ask: ok The person answered: B",
    "asks: Which one?",
    "assistant: Thanks.",
  ]);
  await expect(
    app.request({ type: "answer", promptId: id, answer: { value: "A" } }),
  ).rejects.toThrow("no question");

  await app.request({ type: "prompt", text: script });
  await app.until(() => app.chat.pendingRequest);
  // A prompt without whenBusy dismisses the waiting question, but not before the agent has taken
  // the new text. A followUp would leave the question open.
  await app.request({ type: "prompt", text: "say Neither, then." });
  await app.until(() => app.chat.state === "idle");
  expect(app.transcript.at(-1)).toBe("assistant: Neither, then.");
});

test.each([
  ["as long as a book", { question: "a".repeat(20_000) }],
  ["with a thousand options", { question: "Which one?", options: Array(1000).fill("A") }],
])("a question %s goes back to the model", async (_, args) => {
  const { app } = await start();
  const said = await app.ask(`call ask ${JSON.stringify(args)}\nsay Well.`);
  expect(said.slice(1)).toEqual([
    expect.stringMatching(/^ask: error .*shorter/),
    "assistant: Well.",
  ]);
});

test("what is said during a reply comes after it; a follow-up waits for the whole turn", async () => {
  const { app } = await start(undefined, 500);
  const slow = "one two three four five six seven eight nine ten ".repeat(4).trim();
  await app.request({ type: "prompt", text: `say ${slow}` });
  await app.until(() => app.transcript.length > 1);
  // The follow-up is sent before "say second", so mere order of arrival would put third ahead of
  // second.
  await app.request({ type: "prompt", text: "say third", whenBusy: "followUp" });
  await app.request({ type: "prompt", text: "say second" });
  await app.until(() => app.chat.state === "idle");
  expect(app.transcript).toEqual([
    `user: say ${slow}`,
    `assistant: ${slow}`,
    "user: say second",
    "assistant: second",
    "user: say third",
    "assistant: third",
  ]);
});

test("what was said before a full disk ended the process comes before what is said then", async () => {
  const store = new SessionStore(temporaryFolder());
  const session = store.create(TASK);
  session.append("pi.user", { role: "user", content: "say One.", timestamp: 1 });
  session.hold("pi.user", { role: "user", content: "say Two.", timestamp: 2 });
  const makeRoom = fillDisk();
  const { app } = await start(store);
  // The refused prompt must leave nothing behind: the same text is sent again below, and said
  // lists it once. The held message takes its place before it, and neither One nor Two gets a
  // reply of its own.
  await expect(app.request({ type: "prompt", text: "say Three." })).rejects.toThrow("ENOSPC");
  makeRoom();
  const said = ["user: say One.", "user: say Two.", "user: say Three.", "assistant: Three."];
  expect(await app.ask("say Three.")).toEqual(said);
  expect((await start(store)).app.transcript).toEqual(said);
});

test("going back to before what was said on a full disk leaves out all that came after it", async () => {
  const store = new SessionStore(temporaryFolder());
  const session = store.create(TASK);
  const { id } = session.append("pi.user", { role: "user", content: "say One.", timestamp: 1 });
  session.hold("pi.user", { role: "user", content: "say Two.", timestamp: 2 });
  const makeRoom = fillDisk();
  const { app } = await start(store);
  makeRoom();
  // The server makes the agent first, which gives the held message its place after One, and then
  // goes back to before One. In the other order the held message would land in the new
  // conversation and show up before Three.
  await app.request({ type: "rewind", entryId: id });
  expect(await app.ask("say Three.")).toEqual(["user: say Three.", "assistant: Three."]);
});

test("a full disk also ends the process while its turn is being stopped", async () => {
  const { app, store } = await start(undefined, 200);
  await app.request({ type: "prompt", text: `say ${"word ".repeat(500)}` });
  await app.until(() => app.transcript[1]?.includes("word"));
  await app.request({ type: "prompt", text: "say later" });
  const makeRoom = fillDisk();
  // The listener has to be there before the abort, because the same failure shows twice: as the
  // refusal of the request and as an unhandled rejection.
  const end = nextUnhandledError();
  await expect(app.request({ type: "abort" })).rejects.toThrow("ENOSPC");
  expect(String(await end)).toContain("ENOSPC");
  makeRoom();
  expect((await start(store)).app.transcript.at(-1)).toBe("user: say later");
});

/** Resolves with an error that would end the process. */
function nextUnhandledError(): Promise<unknown> {
  const others = process.listeners("unhandledRejection");
  // Vitest listens for unhandled rejections too and would fail the run on this expected one, so
  // the other listeners step aside. They return when the error arrives, so call this just before
  // an error that is sure to come.
  process.removeAllListeners("unhandledRejection");
  return new Promise((resolve) => {
    process.once("unhandledRejection", (error) => {
      for (const other of others) process.on("unhandledRejection", other);
      resolve(error);
    });
  });
}

test("a stopped turn keeps what was there, and what was said meanwhile", async () => {
  const { app, store } = await start(undefined, 200);
  await app.request({ type: "prompt", text: `say ${"word ".repeat(500)}` });
  await app.until(() => app.transcript[1]?.includes("word"));
  await app.request({ type: "prompt", text: "say later" });
  await app.request({ type: "abort" });
  await app.until(() => app.chat.state === "idle");
  // The waiting message is added after the mark of the stop but gets no reply: the chat turns idle
  // instead of starting a turn for it.
  expect(app.transcript.slice(2)).toEqual(["stopped", "user: say later"]);
  expect((await start(store)).app.transcript).toEqual(app.transcript);
  // The model knows its half answer, so that it can go on from there.
  const { model } = await scriptedModels().resolve({});
  // Index 0 is the prompt. The mark of the stop has no message of its own here, so the half answer
  // is followed directly by what was said later.
  const [, half, next] = modelMessages(store.open("job-1").entries, undefined, model);
  expect(contentText(half!.content).trim()).toBe(
    app.transcript[1]!.slice("assistant: ".length).trim(),
  );
  expect(next).toMatchObject({ content: "say later" });
});

test("a change that has begun when the turn is stopped is waited for, and no other begins", async () => {
  const { app } = await start();
  const said = async (steps: string) => {
    await app.request({ type: "prompt", text: `call change ${JSON.stringify({ steps })}` });
    await app.until(() => JSON.stringify(app.chat).includes("at work"));
    await app.request({ type: "abort" });
    return app.transcript;
  };
  expect((await said("begin wait")).at(1)).toBe("change: ok changed");
  expect((await said("wait begin")).at(-2)).toBe("change: error This operation was aborted");
});

test("what is said while a stopped turn still finishes its change is answered", async () => {
  const { app } = await start();
  await app.request({ type: "prompt", text: 'call change {"steps":"begin wait"}' });
  await app.until(() => JSON.stringify(app.chat).includes("at work"));
  // Not awaited, so that the next message is sent while the change is still finishing. That
  // message gets a reply, unlike one that was already waiting when the stop came.
  const stopped = app.request({ type: "abort" });
  expect((await app.ask("say Sorry.")).slice(-2)).toEqual([
    "user: say Sorry.",
    "assistant: Sorry.",
  ]);
  await stopped;
});

test("goes back to before a message of the person, and on from there", async () => {
  const { app, store } = await start();
  await app.ask("say one");
  await app.ask("say two");
  const second = app.chat.messages[2] as { entryId?: number };
  const data = await app.request({ type: "rewind", entryId: second.entryId! });
  // Going back opens a new conversation, numbered 2, and leaves conversation 1 as it was. So a
  // restart shows the new branch, while attach can still bring back the second exchange.
  expect(data).toEqual({ conversationId: 2 });
  expect(app.transcript).toEqual(["user: say one", "assistant: one"]);
  await app.ask("say three");
  expect((await start(store)).app.transcript.slice(2)).toEqual([
    "user: say three",
    "assistant: three",
  ]);
  await app.request({ type: "attach", conversationId: 1 });
  expect(app.transcript.slice(2)).toEqual(["user: say two", "assistant: two"]);
});

test("notices are shown as messages of the application", async () => {
  const { app } = await start();
  await app.request({ type: "note", text: "The form was sent.", tag: "canvas-submitted" });
  await app.request({ type: "note", text: "lease.pdf", tag: "canvas-opened" });
  // toMatchObject also compares the lengths of arrays, so this shows that the canvas-submitted
  // note becomes a message and the canvas-opened one does not.
  expect(app.chat.messages).toMatchObject([
    { role: "system", parts: [{ text: "The form was sent." }] },
  ]);
});

test("a failed reply shows why, and the next prompt starts anew", async () => {
  const { app } = await start();
  await app.ask("fail The key is not valid.");
  expect(app.chat).toMatchObject({ state: "error", error: "The key is not valid." });
  await app.ask("say Better.");
  expect(app.chat.state).toBe("idle");
});

test("a reply that failed for a temporary reason is requested again, and the person sees why", async () => {
  const { app } = await start();
  await app.request({ type: "prompt", text: "stumble 503 overloaded\nsay At last." });
  // The notice is part of the chat's state and not of the transcript, so it is awaited before the
  // turn ends. The failed attempt leaves no entry behind.
  const notice = await app.until(() => app.chat.notice);
  expect(notice).toMatch(/^Retrying after an error — attempt 2\. .*503 overloaded/);
  await app.until(() => app.chat.state === "idle");
  expect(app.transcript.slice(1)).toEqual(["assistant: At last."]);
});

test("a model that ends without a word is asked once more, and then the person learns of it", async () => {
  const { app } = await start();
  // Thoughts alone don't count as an answer. The second request plays the same script again, hence
  // two equal entries before the error.
  expect((await app.ask("think Hm.")).slice(1)).toEqual([
    ...["assistant: Hm.", "assistant: Hm."],
    "error: The model gave no answer. Ask again, or choose another model.",
  ]);
  expect((await app.ask("say Yes.")).at(-1)).toBe("assistant: Yes.");
});

test("the model and its thinking can be changed, to what there is", async () => {
  const { app, store } = await start();
  await app.request({ type: "set_model", provider: "scripted", modelId: "scripted-2" });
  await app.request({ type: "set_thinking_level", level: "high" });
  const agent = { type: "agent", model: { provider: "scripted", modelId: "scripted-2" } };
  expect(app.frames).toContainEqual({ ...agent, thinkingLevel: "high" });
  // An unknown model makes resolve fail before setModel runs, and an unknown level is refused
  // before it is stored, so the restart below still finds the last valid pair.
  await expect(
    app.request({ type: "set_model", provider: "scripted", modelId: "x" }),
  ).rejects.toThrow("no model scripted/x");
  await expect(app.request({ type: "set_thinking_level", level: "huge" })).rejects.toThrow("huge");
  expect((await start(store)).app.frames.at(-1)).toEqual({ ...agent, thinkingLevel: "high" });
});

// A string id decides the form of the refusal: without one there is no request to answer, so a
// fault is sent. The last case has a proper shape and fails because there is no entry 99.
test.each([
  ["not JSON", { type: "fault" }],
  ["[1]", { type: "fault" }],
  ['{"id":"a","type":"dance"}', { type: "response", id: "a", ok: false }],
  ['{"id":"b","type":"rewind","entryId":99}', { type: "response", id: "b", ok: false }],
])("answers a bad request: %s", async (line, answer) => {
  const { app, task } = await start();
  await task.receive(line);
  expect(app.frames.at(-1)).toMatchObject(answer);
});

/*
 * Drives the agent manager from outside, with worker processes that run small scripted agents, and
 * checks what its listeners and callers get to see. Most tests start from one helper, which
 * records the manager's events as short strings and keeps the latest agent and inbox. The text of
 * a prompt tells the agent what to do, such as to answer, hang or die. A prompt is accepted before
 * its turn is over, so tests wait for an answer or a state before they compare. For races and
 * failures they pass in a session store, worker options or hooks of their own.
 */
import { rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { AgentDescriptor, InboxItem } from "@kyr/agent-protocol/domain.ts";
import { frameNotice } from "@kyr/agent-protocol/notice-frame.ts";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { signalFolderHelper } from "@kyr/test-kit/silent-folders.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startManager } from "../testing/start-manager.ts";
import { JobWorker } from "../worker/job-worker.ts";
import type { AgentManager } from "./agent-manager.ts";
import type { SpawnOptions } from "./launcher.ts";
import { NO_SESSION_STORE, type SessionSummary } from "./session-store.ts";

/** The options of a worker whose process never gets ready. */
const NEVER_READY = {
  bin: join(import.meta.dirname, "../testing/scripted-agent.ts"),
  env: { AGENT_STEPS: '[{"stay":true}]' },
  disposeKillTimeoutMs: 50,
};

/** A manager over the small agent, with a record of its events. */
function setUp(...options: Parameters<typeof startManager>) {
  // The options go through unchanged: the first argument configures the manager, the second its
  // workers.
  const started = startManager(...options);
  const { manager } = started;
  const events: string[] = [];
  let inbox: InboxItem[] = [];
  let latest: AgentDescriptor | undefined;
  manager.onAgentUpdated((agent) => {
    // Holds the last agent reported, whichever it was. With several tasks in one test, waiting for
    // a state therefore means the state of the one that changed last.
    latest = agent;
    events.push(`agent ${agent.state ?? agent.status}`);
  });
  manager.onAgentRemoved(() => events.push("removed"));
  manager.onChatSeeded((_, messages) => events.push(`seeded ${messages.length}`));
  manager.onChatRewound((_, messages) => events.push(`rewound ${messages.length}`));
  manager.onChatAppended((_, message) => events.push(`appended ${message.id}`));
  manager.onChatUpdated((_, id, parts) =>
    events.push(`updated ${id} ${parts.map((part) => ("text" in part ? part.text : part.kind))}`),
  );
  manager.onInboxUpdated((items) => {
    inbox = items;
    events.push("inbox");
  });

  async function create(more: Partial<SpawnOptions> = {}) {
    // Each task gets a folder of its own unless the test names one.
    const workspaceRoot = temporaryFolder();
    return (await manager.createAgent({ title: "Task", workspaceRoot, ...more })).id;
  }
  const until = (state: string) => eventually(() => expect(latest?.state).toBe(state));
  async function chat(id: string) {
    return (await manager.getChat(id)).map(textOfChatMessage);
  }
  return {
    ...started,
    events,
    create,
    until,
    chat,
    // Leaves out the ids and the time, which differ from run to run, so that whole items can be
    // compared.
    inbox: () => inbox.map(({ id: _, agentId: __, createdAt: ___, ...item }) => item),
    latest: () => latest,
    /** Waits until the job has answered with this text. */
    answered: (id: string, text: string) =>
      eventually(async () => expect((await chat(id)).at(-1)).toBe(text)),
  };
}

test("a new task streams its answer and reports each change once", async () => {
  const { manager, events, create, answered, latest } = setUp();
  const id = await create({ model: "m1" });
  // Creating a task makes exactly these two events, in this order, so a listener knows the agent
  // before its chat arrives.
  expect(events).toEqual(["agent idle", "seeded 0"]);
  expect(latest()).toMatchObject({ status: "running", model: "m1", thinkingLevel: "medium" });
  events.length = 0;
  await manager.sendPrompt(id, "say one two");
  await answered(id, "one two");
  await eventually(() => expect(latest()?.state).toBe("idle"));
  // Events of the agent are left out, since this test fixes just the order of those for the chat
  // and the inbox.
  expect(events.filter((event) => !event.startsWith("agent"))).toEqual([
    "appended user:1",
    "appended assistant:0",
    "inbox",
    "updated assistant:0 one two",
    "updated assistant:0 one two",
    "inbox",
  ]);
  expect(latest()).toMatchObject({ seen: false });
});

test("the documents of an answer are looked up without holding up anything else", async () => {
  const { manager, create, until, answered, events } = setUp();
  const id = await create();
  // Keeps warnings about the missing document out of the test's output.
  vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
  await manager.sendPrompt(id, "say [It](document://gone.pdf) is gone.");
  // The document doesn't exist, so its link is replaced by the plain label.
  await answered(id, "It is gone.");

  // Freezes the helper process that examines folders, so a look-up of a document stays unanswered
  // until the process may go on.
  signalFolderHelper("SIGSTOP");
  // Also runs when the test fails halfway, so that the helper isn't left frozen.
  onTestFinished(() => signalFolderHelper("SIGCONT"));
  const text = "[This](document://lost.pdf) may be.";
  await manager.sendPrompt(id, `say ${text}`);
  await answered(id, text);
  await until("idle");
  const { parts } = (await manager.getChat(id)).at(-1)!;
  // The turn is over, but the part keeps its raw text and still counts as streaming while the
  // look-up is pending.
  expect(parts).toEqual([{ kind: "text", text, streaming: true }]);
  // Once the helper answers, the link in the finished message is replaced after all.
  signalFolderHelper("SIGCONT");
  await answered(id, "This may be.");

  signalFolderHelper("SIGSTOP");
  await manager.sendPrompt(id, `say ${text} Or not.`);
  await answered(id, `${text} Or not.`);
  await until("idle");
  // The task is deleted while a look-up for its last answer is still waiting.
  await manager.deleteJob(id);
  events.length = 0;
  signalFolderHelper("SIGCONT");
  // There is nothing to wait for when no event is expected, so a fixed time has to do. A late
  // result must not bring back a chat that is gone.
  await sleep(200);
  expect(events).toEqual([]);
});

test("streamed words alone publish the task's record once a second", async () => {
  let time = 0;
  // The clock moves 10 milliseconds with each look at it, so the limit of once a second is tested
  // without waiting. The fixed id spares the test from keeping the one that is returned.
  const { manager } = startManager(
    { idFactory: () => "job", now: () => (time += 10) },
    { bin: join(import.meta.dirname, "../testing/streaming-agent.ts") },
  );
  await manager.createAgent({ title: "Long", workspaceRoot: temporaryFolder() });
  const [words, records] = [vi.fn(), vi.fn()];
  manager.onChatUpdated(words);
  manager.onAgentUpdated(records);
  // The agent says a word with each request.
  for (let word = 0; word < 150; word++) await manager.abortAgent("job");
  await expect.poll(() => words.mock.calls.length).toBeGreaterThan(100);
  expect(records.mock.calls.length).toBeGreaterThan(0);
  // If each word published the record too, this count would be near that of the words, which is
  // over 100.
  expect(records.mock.calls.length).toBeLessThan(10);
});

test("a question reaches the inbox, and its answer the agent", async () => {
  const { manager, create, until, answered, inbox } = setUp();
  const id = await create();
  await manager.sendPrompt(id, "ask Which one?");
  await until("needs-input");
  const question = { kind: "question", title: "Which one?", resolved: false };
  expect(inbox()).toEqual([question]);
  const answer = { kind: "value", value: "This" } as const;
  // "toString" is a name that plain objects inherit. A simple look-up by key would find something
  // there, though no such request is pending.
  await expect(manager.respondToRequest(id, "toString", answer)).rejects.toThrow(
    `agent ${id} has no pending request toString`,
  );
  await manager.respondToRequest(id, "question", answer);
  // The agent repeats the answer it was given, which shows that it arrived in full.
  await answered(id, '{"value":"This"}');
  // An answered question stays in the inbox and is marked as resolved.
  expect(inbox()).toEqual([{ ...question, resolved: true }]);
});

test("a killed process is reported, and the next prompt continues the conversation", async () => {
  const { manager, create, until, answered, chat, inbox, launches, events } = setUp();
  const id = await create();
  await manager.sendPrompt(id, "say before");
  await answered(id, "before");
  await manager.sendPrompt(id, "die");
  await until("error");
  expect(inbox()).toEqual([
    {
      kind: "notify",
      title: "Task failed",
      detail: "harness exited with signal SIGKILL",
      resolved: false,
    },
  ]);
  // Forgets the events so far, so that the check for a rewind below covers just the reconnection.
  events.length = 0;
  await manager.sendPrompt(id, "say after");
  await answered(id, "after");
  // The prompt that ended the process stays in the chat without an answer, and no message is lost
  // or doubled by the restart.
  expect(await chat(id)).toEqual(["say before", "before", "die", "say after", "after"]);
  // The new process resumes the saved session and doesn't begin an empty one.
  expect(launches.at(-1)).toMatchObject({ resume: true, unsafe: false, title: "Task" });
  // The next prompt also clears the report of the failure.
  expect(inbox()).toEqual([]);
  // The chat held three messages at the crash. Taking up the session again must not look like a
  // rewind to them.
  expect(events).not.toContain("rewound 3");

  await manager.sendPrompt(id, "die");
  await until("error");
  const wireText = frameNotice("canvas-submitted", "Order");
  // A prompt from the application revives a dead process just as one from the person does.
  await manager.promptFromApplication(id, { displayText: "Order", wireText, sincePress: 0 });
  await eventually(async () => expect(await chat(id)).toContain("Order"));
});

test.each([
  ["prompt", (manager: AgentManager, id: string) => manager.sendPrompt(id, "say one")],
  ["rewind", (manager: AgentManager, id: string) => manager.rewindToMessage(id, "user:1")],
])(
  "a process that doesn't take a %s is ended, so that it can't act on it later",
  async (type, ask) => {
    // A process that hangs won't leave when asked, so the time until it is killed is kept short.
    const { manager, create, answered, latest, chat } = setUp({}, { disposeKillTimeoutMs: 50 });
    const id = await create();
    await manager.sendPrompt(id, "hang");
    // The process writes nothing after this.
    await answered(id, "hang");
    // Fakes nothing but setTimeout and lets it run on with real time. The process and the polling
    // still work, while the long wait can be skipped.
    vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
    // The expectation is attached before the time is moved, or the rejection would come with
    // nobody handling it.
    const unanswered = expect(ask(manager, id)).rejects.toThrow(
      `The harness did not acknowledge ${type} within 30 seconds.`,
    );
    await vi.advanceTimersByTimeAsync(30_000);
    await unanswered;
    vi.useRealTimers();
    expect(latest()).toMatchObject({ state: "error", error: expect.stringContaining("hung") });
    await manager.sendPrompt(id, "say two");
    await answered(id, "two");
    // The request that failed leaves no trace: "say one" isn't in the chat, and the rewind hasn't
    // removed "hang".
    expect(await chat(id)).toEqual(["hang", "say two", "two"]);
  },
);

test("Stop ends a process that hangs, and the next prompt starts another", async () => {
  const { manager, create, answered, latest } = setUp({}, { disposeKillTimeoutMs: 50 });
  const id = await create();
  await manager.sendPrompt(id, "hang");
  await answered(id, "hang");
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  // Two stops at once both succeed. Unlike a prompt, a stop doesn't fail when the process gives no
  // answer, because ending the process also ends the turn.
  const stopped = Promise.all([manager.abortAgent(id), manager.abortAgent(id)]);
  await vi.advanceTimersByTimeAsync(30_000);
  await stopped;
  vi.useRealTimers();
  expect(latest()).toMatchObject({ state: "error", error: expect.stringContaining("hung") });
  // The error state doesn't block the task, as the next prompt gets a new process.
  await manager.sendPrompt(id, "say two");
  await answered(id, "two");
});

test("a process that ends in the middle of a turn leaves nothing running", async () => {
  const { manager, create, until, inbox, answered } = setUp();
  const id = await create();
  await manager.sendPrompt(id, "say fine");
  await answered(id, "fine");
  await manager.sendPrompt(id, "exit 0");
  // An exit with code 0 counts as finished work, even in the middle of a turn, so the inbox asks
  // for a review and reports no failure.
  await until("done");
  expect(inbox()).toEqual([{ kind: "review", title: "Task finished", resolved: false }]);
  // No process is left to take the notice, and posting it must succeed all the same.
  await manager.postNotice(id, "x");
});

test("a task that was never saved can't go on", async () => {
  const { manager, create, until, saved, latest } = setUp();
  const id = await create();
  // Removes the saved session, so there is nothing a new process could resume.
  saved.length = 0;
  await manager.sendPrompt(id, "die");
  await until("error");
  const message =
    "This task stopped before its conversation was saved. Start a new task to continue.";
  await expect(manager.sendPrompt(id, "Hi")).rejects.toThrow(message);
  // The caller gets the reason as a rejection, and the task keeps the same text as its error for
  // whoever looks at it later.
  expect(latest()).toMatchObject({ status: "running", state: "error", error: message });
});

test("what is on screen goes before the person's text, once it has been saved", async () => {
  const steps: string[] = [];
  const { manager, create, answered } = setUp({
    beforeTurn: async () => void steps.push("saved"),
    // push returns the new length. With "saved" already in the list it gives 2, so the text is
    // "Page 3"; described before saving, it would be "Page 2".
    turnContext: async () => `Page ${steps.push("described") + 1}`,
  });
  const id = await create();
  await manager.sendPrompt(id, "Hello");
  // This agent answers with the whole prompt, which shows the order: the context, an empty line,
  // the person's text.
  await answered(id, "Page 3\n\nHello");
  expect(steps).toEqual(["saved", "described"]);
});

test("the application prompts in its own name, and alone when the agent is busy", async () => {
  const turnContext = vi.fn(async () => "Page 3");
  const { manager, create, until, chat } = setUp({ turnContext });
  const id = await create();
  await manager.sendPrompt(id, "work");
  // The application's prompt has to come while the turn runs, so the test waits until it does.
  await until("working");
  await manager.promptFromApplication(id, {
    displayText: "work",
    wireText: frameNotice("canvas-submitted", "work"),
    sincePress: 0,
  });
  await eventually(async () => expect(await chat(id)).toContain("work"));
  // It stands second in the chat with the role "system", so it can't be taken for the person's own
  // words despite the same text.
  expect((await manager.getChat(id))[1]).toMatchObject({
    role: "system",
    parts: [{ text: "work" }],
  });
  // The context was asked for once, for the person's prompt. The one from the application went
  // without it.
  expect(turnContext).toHaveBeenCalledTimes(1);
  // The frame holds "b" while the chat would show "a". What the person sees and what the agent
  // gets must be the same, so this is refused.
  const wireText = frameNotice("t", "b");
  await expect(
    manager.promptFromApplication(id, { displayText: "a", wireText, sincePress: 0 }),
  ).rejects.toThrow("an application prompt's wireText must be frameNotice(tag, displayText)");
});

test("the application can't keep an agent busy for longer than the person looks after it", async () => {
  let time = 0;
  const { manager, create, until } = setUp({ now: () => time });
  const id = await create();
  const load = { displayText: "Load", wireText: frameNotice("canvas-submitted", "Load") };
  // sincePress tells how many milliseconds ago the person last pressed something. Infinity means
  // that no press stands behind the prompt.
  const prompt = (sincePress: number) => manager.promptFromApplication(id, { ...load, sincePress });
  const refusal = "Pages can't start this agent on their own any more";
  const promptAlone = async () => {
    // Twenty prompts without a press are let through. The next is refused, even with a press 5000
    // milliseconds ago, which is too old to count.
    for (let count = 0; count < 20; count++) await prompt(Infinity);
    await expect(prompt(5000)).rejects.toThrow(refusal);
  };
  await manager.sendPrompt(id, "work");
  await until("working");
  await promptAlone();
  // One millisecond less is recent enough. The prompt passes and the count starts again, so
  // another twenty follow.
  await prompt(4999);
  await promptAlone();
  // A prompt by the person starts the count again as well.
  await manager.sendPrompt(id, "work");
  await promptAlone();

  await manager.sendPrompt(id, "work");
  await manager.abortAgent(id);
  await until("idle");
  // The stop was at time 0 and it is now 100. A press 100 milliseconds ago is no later than the
  // stop and doesn't count; one 99 milliseconds ago came at time 1 and does.
  time += 100;
  await expect(prompt(100)).rejects.toThrow(refusal);
  await prompt(99);
});

test("a task is rewound to a message, whose text comes back", async () => {
  const { manager, create, answered, until, chat, events } = setUp();
  const id = await create();
  for (const word of ["one", "two"]) {
    await manager.sendPrompt(id, `say ${word}`);
    await answered(id, word);
  }
  // A rewind is refused during a turn, so the last one has to be over, not just its text complete.
  await until("idle");
  await expect(manager.rewindToMessage(id, "user:99")).rejects.toThrow("has no message user:99");
  await expect(manager.rewindToMessage(id, "assistant:0")).rejects.toThrow(
    "message assistant:0 is a assistant message; only a user message can be rewound to",
  );
  // Returns the text of the message so that it can be edited and sent again. The message goes with
  // all that follows it, and the two before it stay.
  expect(await manager.rewindToMessage(id, "user:3")).toEqual({ text: "say two" });
  expect(await chat(id)).toEqual(["say one", "one"]);
  expect(events).toContain("rewound 2");
  await manager.sendPrompt(id, "work");
  await until("working");
  // While the agent works, the conversation can't be cut under it.
  await expect(manager.rewindToMessage(id, "user:1")).rejects.toThrow("while a turn is in flight");
  await manager.abortAgent(id);
  await until("idle");
});

test("a change of access takes effect with the next turn, even one that comes meanwhile", async () => {
  const { manager, create, launches, onLaunch, answered } = setUp();
  const id = await create();
  await manager.setAgentAccessMode(id, "full-access");
  await manager.setAgentAccessMode(id, "full-access");
  // A new access mode alone starts no process, and setting it twice changes nothing. The
  // replacement waits for the next prompt.
  expect(launches).toHaveLength(1);
  // Runs once, during the launch that the prompt causes, so access changes again while the process
  // for the first change is still starting.
  onLaunch.mockImplementationOnce(() => {
    manager.refreshGrantsBeforeNextTurn(id);
    void manager.setAgentAccessMode(id, "sandboxed");
  });
  await manager.sendPrompt(id, "say hi");
  await answered(id, "hi");
  // The process with full access was outdated before it could take the turn, so a third one,
  // sandboxed, answers. Launching for the turn must therefore check again for changes made
  // meanwhile.
  expect(launches.map(({ unsafe }) => unsafe)).toEqual([undefined, true, false]);
});

test("two prompts at once after a change of access share one new process", async () => {
  const { manager, create, launches, workers } = setUp();
  const id = await create();
  await manager.setAgentAccessMode(id, "full-access");
  // Both prompts find the process outdated. The second has to wait for the replacement that the
  // first has begun and not start one more.
  await Promise.all([manager.sendPrompt(id, "say one"), manager.sendPrompt(id, "say two")]);
  expect(launches.map(({ unsafe }) => unsafe)).toEqual([undefined, true]);
  await manager.setAgentAccessMode(id, "sandboxed");
  await manager.closeAgent(id);
  // Closing ends the current process without starting another for the pending change of access.
  expect(workers.map(({ hasExited }) => hasExited)).toEqual([true, true]);
});

test("a job that is sandboxed while its turn is prepared takes the turn sandboxed", async () => {
  const { manager, create, launches, answered } = setUp({
    // The return type is written out because the function refers to the manager that the same
    // statement declares, which TypeScript couldn't infer.
    beforeTurn: (agentId): Promise<void> => manager.setAgentAccessMode(agentId, "sandboxed"),
  });
  const id = await create({ unsafe: true });
  await manager.sendPrompt(id, "say hi");
  // The access is compared after the preparation of the turn. Checked before it, the process with
  // full access would have taken the prompt.
  expect(launches.map(({ unsafe }) => unsafe)).toEqual([true, false]);
  await answered(id, "hi");
});

test("a job can't be resumed while it is being deleted", async () => {
  const { manager, create, launches } = setUp();
  const id = await create();
  // Not awaited, so that the attempt to resume falls into the middle of the deletion.
  const deletion = manager.deleteJob(id);
  await expect(manager.resumeAgent(id)).rejects.toThrow("This task is being deleted.");
  await deletion;
  expect(launches).toHaveLength(1);
});

test("a saved job whose folder can't be examined is listed as disappeared", async () => {
  const { manager, saved } = setUp();
  const workspaceRoot = join(temporaryFolder(), "loop");
  // The link points to itself, so the system fails with an error about too many links and not with
  // the one for a missing file.
  symlinkSync(workspaceRoot, workspaceRoot);
  saved.push({ agentId: "a", sessionPath: "/a", workspaceRoot, title: "A", lastActivityAt: 1 });
  // A folder that takes too long to answer counts as being there.
  await eventually(async () =>
    expect(await manager.listAgents()).toMatchObject([{ id: "a", status: "disappeared" }]),
  );
});

test("the model's changes follow each other", async () => {
  const { manager, create, latest } = setUp();
  const id = await create();
  // The second choice is made before the first is answered. They have to be applied in the order
  // of the calls, so that "b" is the one that stays.
  const choices = ["a", "b"].map((modelId) =>
    manager.setAgentModel(id, { provider: "p", modelId }),
  );
  await Promise.all(choices);
  await eventually(() => expect(latest()).toMatchObject({ model: "b" }));
});

test("closed tasks stay listed until they are deleted", async () => {
  const { manager, create, events, saved, notes } = setUp();
  const [open, closed, gone] = [await create(), await create(), await create()];
  await manager.closeAgent(closed);
  await manager.closeAgent(gone);
  // The third session belongs to the task called gone, as sessions are saved in the order of
  // creation. Without its folder it can't be resumed.
  rmSync(saved[2]!.workspaceRoot, { recursive: true });
  await eventually(async () =>
    expect((await manager.listAgents()).map(({ id, status }) => [id, status])).toEqual([
      [open, "running"],
      [closed, "idle-resumable"],
      [gone, "disappeared"],
    ]),
  );
  await manager.postNotice(closed, "Restored.");
  // A closed task has no process, so the notice is written straight to its saved session. The last
  // value is the tag used when the caller gives none.
  expect(notes).toEqual([[`/sessions/${closed}`, "Restored.", "document-restored"]]);
  await manager.resumeAgent(closed);
  await expect(manager.resumeAgent(closed)).rejects.toThrow(`agent ${closed} is already running`);
  events.length = 0;
  // Two deletions at once both succeed, but the removal is reported a single time.
  await Promise.all([manager.deleteJob(closed), manager.deleteJob(closed)]);
  expect(events).toEqual(["inbox", "removed"]);
  await expect(manager.resumeAgent(closed)).rejects.toThrow("could not be restored");
  // Trying to open a deleted task reports the removal again, so a list that still shows it can
  // drop it.
  expect(events).toEqual(["inbox", "removed", "removed"]);
  await expect(manager.sendPrompt(closed, "Hi")).rejects.toThrow(
    `no agent registered with id ${closed}`,
  );
});

test("a task that is opened again while it closes stays open, with one process at a time", async () => {
  let lookUps = 0;
  const opened = Promise.withResolvers<void>();
  const { manager, create, saved, workers, latest } = setUp({
    sessionStore: {
      ...NO_SESSION_STORE,
      async listAll() {
        // The first look-up is that of the opening, the second that of the closing.
        if (++lookUps === 2) await opened.promise;
        return saved;
      },
    },
  });
  const id = await create();
  const exits: boolean[] = [];
  // Notes at the exit of the first process whether a second had been made by then.
  workers[0]!.onExit(() => exits.push(workers.length === 1));
  // The closing is held up in its look-up of the sessions, and the task is opened again in that
  // gap.
  const closing = manager.closeAgent(id);
  await manager.resumeAgent(id);
  opened.resolve();
  await closing;
  // The one exit came while there was a single worker, so the two processes didn't run side by
  // side.
  expect(exits).toEqual([true]);
  // The closing finished after the opening, and it must not report the reopened task as closed.
  expect(latest()).toMatchObject({ id, status: "running" });
});

test("a notice that comes while the task opens goes to its new process", async () => {
  const { manager, create, launches, notes, workers } = setUp();
  const id = await create();
  await manager.closeAgent(id);
  const opening = manager.resumeAgent(id);
  // Looks every millisecond to catch the time between the launch of the process and the end of the
  // opening.
  await vi.waitUntil(() => launches.length === 2, { interval: 1, timeout: 30_000 });
  const note = vi.spyOn(workers[1]!, "note");
  await Promise.all([manager.postNotice(id, "Opened.", "canvas-opened"), opening]);
  // Nothing was written to the saved session from outside, because the new process has it in hand
  // by now.
  expect(notes).toEqual([]);
  expect(note).toHaveBeenCalledWith("Opened.", "canvas-opened");
});

test.each(["closed", "crashed"])(
  "a %s task gets no process while a notice is written to its saved session",
  async (how) => {
    const steps: string[] = [];
    const { manager, create, saved, launches, until } = setUp({
      sessionStore: {
        ...NO_SESSION_STORE,
        listAll: async () => saved,
        async appendNote() {
          await sleep(50);
          // Records how many processes had been launched when the slow write was done.
          steps.push(`written after ${launches.length} start`);
        },
      },
    });
    const id = await create();
    // Both ways leave a task without a process: one is closed on purpose, the other has crashed
    // and is still listed as running.
    if (how === "closed") await manager.closeAgent(id);
    else await manager.sendPrompt(id, "die").then(() => until("error"));
    // The notice and the start come together. The start must wait for the write, or the process
    // could read a session that lacks the notice.
    await Promise.all([
      manager.postNotice(id, "Restored."),
      how === "closed" ? manager.resumeAgent(id) : manager.sendPrompt(id, "Hi"),
    ]);
    expect(steps).toEqual(["written after 1 start"]);
    expect(launches).toHaveLength(2);
  },
);

test("a task that is deleted while it closes loses its session only after its process", async () => {
  const exitedAtDeletion: boolean[] = [];
  const { manager, create, saved, workers } = setUp({
    sessionStore: {
      ...NO_SESSION_STORE,
      listAll: async () => saved,
      // Looks at the process at the very moment the session is deleted. A process that still ran
      // could write to the session afterwards.
      delete: async () => void exitedAtDeletion.push(workers[0]!.hasExited),
    },
  });
  const id = await create();
  await Promise.all([manager.closeAgent(id), manager.deleteJob(id)]);
  expect(exitedAtDeletion).toEqual([true]);
});

test("a task that is deleted while it closes stays away", async () => {
  const { manager, create, saved } = setUp({
    sessionStore: {
      ...NO_SESSION_STORE,
      // A copy, since the deletion empties the array itself. A look-up made before it thus keeps
      // its old result, as with a real store, and the closing may go on with a task that is gone.
      listAll: async () => [...saved],
      delete: async () => void saved.splice(0),
    },
  });
  const id = await create();
  const events: string[] = [];
  manager.onAgentUpdated(({ status }) => events.push(status));
  manager.onAgentRemoved(() => events.push("removed"));
  await Promise.all([manager.closeAgent(id), manager.deleteJob(id)]);
  // The closing may still report something before the removal, but nothing after it, or the task
  // would appear in lists again.
  expect(events.at(-1)).toBe("removed");
});

test("closing a task while it reconnects also ends its new process", async () => {
  const workerOptions = {};
  const { manager, create, workers } = setUp({}, workerOptions);
  const id = await create();
  // Changes the object that the workers' options come from. The first process is already running,
  // so just the next one will hang at its start.
  Object.assign(workerOptions, NEVER_READY);
  // Marks the running process as outdated, so that the prompt has to replace it.
  manager.refreshGrantsBeforeNextTurn(id);
  const prompt = manager.sendPrompt(id, "Hi");
  const refused = expect(prompt).rejects.toThrow("This task was closed while reconnecting.");
  // The task must be closed after the second worker exists, as that is the one that could be left
  // behind.
  await eventually(() => expect(workers).toHaveLength(2));
  await manager.closeAgent(id);
  await refused;
  expect(workers[1]?.hasExited).toBe(true);
});

test("a task is reported as idle when the store fails after its process has stopped", async () => {
  const listAll = vi.fn(async (): Promise<SessionSummary[]> => []);
  const { manager, create, latest } = setUp({ sessionStore: { ...NO_SESSION_STORE, listAll } });
  // From here on each look-up of the sessions fails. A task can still be created, but stopping one
  // needs the store.
  listAll.mockRejectedValue(new Error("The store is broken."));
  for (const stop of ["closeAgent", "deleteJob"] as const) {
    const id = await create();
    await expect(manager[stop](id)).rejects.toThrow("The store is broken.");
    // The caller gets the store's error, yet the process has ended, so the task must not go on
    // being listed as running.
    expect(latest()).toMatchObject({ id, status: "idle-resumable" });
  }
});

test("a start that fails says why, and leaves no task behind", async () => {
  const { manager } = setUp({
    // The program doesn't exist, so the process exits at once. Its error output has to be part of
    // the message, or nobody could tell why.
    workerFactory: async (jobId, { workspaceRoot }) =>
      new JobWorker({ jobId, workspaceRoot, bin: join(workspaceRoot, "missing.mjs") }),
  });
  const start = manager.createAgent({ title: "Task", workspaceRoot: temporaryFolder() });
  await expect(start).rejects.toThrow(/^harness exited with code 1: [\s\S]*missing\.mjs/);
  expect(await manager.listAgents()).toEqual([]);
});

test("tasks that are still starting end with all others", async () => {
  const workers: JobWorker[] = [];
  const { manager, events } = setUp({
    async workerFactory(jobId, { workspaceRoot }) {
      workers.push(new JobWorker({ jobId, workspaceRoot, ...NEVER_READY }));
      return workers[0]!;
    },
  });
  // This start can't finish by itself, since the process doesn't get ready.
  const start = manager.createAgent({ title: "Task", workspaceRoot: temporaryFolder() });
  const failed = expect(start).rejects.toThrow("before the task was ready");
  await eventually(() => expect(workers).toHaveLength(1));
  // The task isn't in the list of agents yet, but its process already runs and has to be ended
  // with the others.
  await manager.disposeAll();
  expect(workers[0]?.hasExited).toBe(true);
  await failed;
  // Listeners hear nothing of a task that was not ready, neither that it came nor that it went.
  expect(events).toEqual([]);
});

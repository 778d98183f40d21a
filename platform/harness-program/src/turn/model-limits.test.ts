/*
 * Checks how a conversation gets on at the limits of its model: full contexts, refused summaries,
 * replies cut off or empty, and loops without progress. Each test scripts the model through a
 * function that sees the request and returns the reply, often after counting it or sending
 * something as the person. A common helper joins a new session, the task and the app's side to a
 * local server. The tests then ask questions and look mostly at the last line of the transcript.
 * Requests for a summary are told apart by a phrase in their body.
 */
import { fauxAssistantMessage, fauxThinking, fauxToolCall } from "@earendil-works/pi-ai";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { JobServer } from "../job-server.ts";
import { SessionStore } from "../session/session-store.ts";
import { AppSide } from "../testing/app-side.ts";
import { answerAsProvider, type ModelAnswers } from "../testing/model-server.ts";
import { providerModels } from "../testing/provider-models.ts";
import { int, obj } from "../tools/parameters.ts";
import { defineTool } from "../tools/tool.ts";

const CONTEXT_WINDOW = 20_000;
const INSTRUCTIONS = "You help. ".repeat(300);
/** About as long as the app's own, with its tools. */
const LONG_INSTRUCTIONS = "You help. ".repeat(1850);
const READ = defineTool({
  name: "read",
  description: "Reads a document.",
  parameters: obj({ document: int() }),
  run: async ({ document }) => {
    // Each half has about 12,000 characters, so the clause stands in the very middle. Keeping only
    // the beginning and the end of a document would lose it.
    const half = `Document ${document}. `.repeat(1000);
    return `${half}Clause ${document} is void. ${half}`;
  },
});

async function start(
  provider: string,
  modelId: string,
  answers: ModelAnswers,
  systemPrompt = INSTRUCTIONS,
) {
  const { origin } = await startTestServer(async (request, response) => {
    // A test's own context window replaces the default here, and the models below get the same
    // one, so that the task reckons with the limit the server enforces.
    await answerAsProvider(request, response, { contextWindow: CONTEXT_WINDOW, ...answers });
  });
  const session = new SessionStore(temporaryFolder()).create({
    ...{ jobId: "job-1", workdir: "/w", title: "Read", createdAt: 1 },
  });
  // The model is chosen before the task is made from the session, so the first turn already runs
  // with it.
  session.setModel({ provider, modelId });
  const task: JobServer = new JobServer({
    session,
    models: await providerModels(origin, answers.contextWindow ?? CONTEXT_WINDOW),
    send: (frame) => app.receiveLine(JSON.stringify(frame)),
    equipper: async () => ({ equip: async () => ({ systemPrompt, tools: [READ] }) }),
  });
  // The callbacks of task and app name each other, so the app must exist before the first frame is
  // sent; announcing comes after both.
  const app = new AppSide((line) => void task.receive(line));
  await task.announce();
  return app;
}

test("a conversation goes on in a language whose tokens are short", async () => {
  let refusals = 0;
  const app = await start("ollama", "local", {
    tokenLength: 1,
    replyTo({ fault, body }) {
      if (fault) refusals++;
      return fauxAssistantMessage(
        body.includes("You keep the notes") ? "要点" : "条款".repeat(500),
      );
    },
  });
  // Each reply has 1,000 characters, and at one character a token forty of them take 40,000
  // tokens, twice the window. The conversation can't get through without being shortened on the
  // way.
  for (let turn = 1; turn <= 40; turn++) {
    expect((await app.ask(`问题 ${turn}`)).at(-1)).toBe(`assistant: ${"条款".repeat(500)}`);
  }
  expect(refusals).toBe(0);
});

const REFUSAL = fauxAssistantMessage([], {
  ...{ stopReason: "error", errorMessage: "This was flagged by our policy." },
});

test.each([
  ["Latin letters", "word ", 3.5],
  ["Chinese", "条款", 1],
  ["Burmese", "ပြည်", 0.5],
])(
  "a conversation in %s goes on when its provider refuses to sum it up",
  async (_, word, tokenLength) => {
    let refused = 0;
    const app = await start("ollama", "local", {
      tokenLength,
      replyTo({ body }) {
        if (!body.includes("You keep the notes")) return fauxAssistantMessage(word.repeat(500));
        refused++;
        return REFUSAL;
      },
    });
    // In Latin letters a turn has about 3,000 characters, or 857 tokens at 3.5 characters each.
    // Thirty turns make some 25,700 tokens, more than the 20,000 of the window; the other two
    // scripts need still more.
    for (let turn = 1; turn <= 30; turn++) {
      expect((await app.ask(`${word.repeat(100)} ${turn}`)).at(-1)).toMatch(/^assistant: /);
    }
    // Shows that a summary was really tried and refused, and that the turns above went on in spite
    // of it.
    expect(refused).toBeGreaterThan(0);
  },
);

test.each([
  ["anthropic", "claude-sonnet-5", 100_000],
  ["veltrane-gateway", "cloud-2", 32_768],
])("replies stay whole when %s refuses to sum the conversation up", async (...given) => {
  const [provider, modelId, contextWindow] = given;
  const tokenLength = 3.5;
  const whole = "word ".repeat(1500);
  const app = await start(provider, modelId, {
    contextWindow,
    tokenLength,
    replyTo({ body }) {
      if (body.includes("You keep the notes")) return REFUSAL;
      // Takes max_completion_tokens if the request has it and max_tokens otherwise, since the
      // providers name the limit differently.
      const { max_tokens, max_completion_tokens: limit = max_tokens } = JSON.parse(body);
      // Cuts the reply as a real limit would: 1,000 tokens leave 3,500 of the 7,500 characters,
      // and the stop reason becomes "length". A reply stays whole only if the request leaves room
      // for about 2,143 tokens.
      const text = whole.slice(0, limit * tokenLength);
      return fauxAssistantMessage(text, { stopReason: text === whole ? "stop" : "length" });
    },
  });
  // Sixty replies come to about 128,600 tokens, more than either window, so older ones must give
  // way without the room for the new reply shrinking.
  for (let turn = 1; turn <= 60; turn++) {
    expect((await app.ask(`Question ${turn}`)).at(-1)).toBe(`assistant: ${whole}`);
  }
});

test("a cloud model with a small context has room for its answers", async () => {
  const whole = "word ".repeat(700);
  const answers: ModelAnswers = {
    contextWindow: 10_001,
    replyTo({ body }) {
      if (body.includes("You keep the notes")) return fauxAssistantMessage("Notes.");
      // The whole answer has 3,500 characters, so a request that allows fewer than 1,000 tokens
      // gets it cut and fails the comparison below. The long instructions alone have 18,500
      // characters, which makes that room scarce.
      const text = whole.slice(0, JSON.parse(body).max_completion_tokens * 3.5);
      return fauxAssistantMessage(text, { stopReason: text === whole ? "stop" : "length" });
    },
  };
  const app = await start("veltrane-gateway", "cloud-2", answers, LONG_INSTRUCTIONS);
  for (let turn = 1; turn <= 20; turn++) {
    expect((await app.ask(`Question ${turn}`)).at(-1)).toBe(`assistant: ${whole}`);
  }
});

test("a model whose context the instructions fill is not asked, and the person is told", async () => {
  let requests = 0;
  const answers: ModelAnswers = {
    contextWindow: 4096,
    replyTo() {
      requests++;
      return fauxAssistantMessage("Hm?");
    },
  };
  // Even at four characters a token the instructions take 4,625 tokens, more than the 4,096 there
  // are. No request could fit, so the message has to come without asking the model.
  const app = await start("ollama", "local", answers, LONG_INSTRUCTIONS);
  expect((await app.ask("Hi")).at(-1)).toContain("context of 4,096 tokens");
  expect(requests).toBe(0);
});

test("a provider that refuses everything for a while costs the conversation nothing", async () => {
  let isRefusing = false;
  const asked: string[] = [];
  const app = await start("ollama", "local", {
    replyTo({ body }) {
      // Noted before the refusal, so that the last element is also there for a request that was
      // turned down.
      asked.push(body);
      if (isRefusing) return REFUSAL;
      return fauxAssistantMessage(
        body.includes("You keep the notes") ? "Notes." : "word ".repeat(2000),
      );
    },
  });
  for (const question of ["One", "Two", "Three", "Four", "Five"]) await app.ask(question);
  isRefusing = true;
  // The question alone has 25,000 characters, on top of five replies of 10,000 each. As no summary
  // can be had now, the request is made to fit by leaving a part out.
  expect((await app.ask("word ".repeat(5000))).at(-1)).toContain("flagged");
  expect(asked.at(-1)).toContain("a part is left out here");
  isRefusing = false;
  expect((await app.ask("Go on.")).at(-1)).toContain("word");
  expect(asked.at(-1)).toContain("Notes.");
  // The gap belonged to that one request. Once the provider answers again, the conversation is
  // summed up from what was kept and the gap is gone.
  expect(asked.at(-1)).not.toContain("a part is left out here");
});

test.each([
  ["says nothing", fauxAssistantMessage([]), "gave no answer"],
  [
    "writes more than it can",
    fauxAssistantMessage([fauxToolCall("write", {})], { stopReason: "length" }),
    "smaller parts",
  ],
  [
    "looks at a picture that is refused",
    fauxAssistantMessage([], { stopReason: "error", errorMessage: "Could not process image" }),
    "process image",
  ],
])(
  "a model that %s after each of the same calls is not asked for ever",
  async (_, failure, end) => {
    let requests = 0;
    const app = await start("anthropic", "claude-sonnet-5", {
      replyTo() {
        // Ends a loop that the task fails to end: the text doesn't match what is expected, so the
        // test fails instead of running on.
        if (++requests > 20) return fauxAssistantMessage("Asked for ever.");
        // Odd requests get a tool call and even ones the failure, so a failure never directly
        // follows another. Counting only failures in a row would not stop this.
        if (requests % 2 === 0) return failure;
        return fauxAssistantMessage([fauxToolCall("wait", {})], { stopReason: "toolUse" });
      },
    });
    expect((await app.ask("Go on.")).at(-1)).toContain(end);
  },
);

test("a model that keeps writing more at once than it can is not asked for ever", async () => {
  let requests = 0;
  const app = await start("anthropic", "claude-sonnet-5", {
    replyTo() {
      requests++;
      return fauxAssistantMessage([fauxToolCall("write", {})], { stopReason: "length" });
    },
  });
  expect((await app.ask("Write a book.")).at(-1)).toContain("Ask for it in smaller parts");
  // The first request and two more; then the person is told.
  expect(requests).toBe(3);
});

test("a local model that thinks until its output limit answers without thoughts", async () => {
  const app = await start("ollama", "local", {
    // Thinks up to the limit for as long as the request asks for thoughts. The answer can only
    // come from a further request with thinking turned off.
    replyTo: ({ body }) =>
      JSON.parse(body).think
        ? fauxAssistantMessage([fauxThinking("Hm.")], { stopReason: "length" })
        : fauxAssistantMessage("Clause 4."),
  });
  await app.request({ type: "set_thinking_level", level: "medium" });
  expect((await app.ask("Which clause is void?")).slice(-1)).toEqual(["assistant: Clause 4."]);
});

test.each([
  ["repeats one short step", () => ({})],
  ["tries one failing step in ever new ways", (attempt: number) => ({ attempt })],
])("a model that %s is not asked for ever", async (_, argumentsOf) => {
  let requests = 0;
  const app = await start("ollama", "local", {
    replyTo() {
      if (++requests > 200) return fauxAssistantMessage("Asked for ever.");
      // The first case ignores the number and sends the same empty arguments each time. The second
      // sends 1, 2, 3 and so on, so comparing calls for equality wouldn't notice the loop.
      const call = fauxToolCall("list", argumentsOf(requests));
      return fauxAssistantMessage([call], { stopReason: "toolUse" });
    },
  });
  expect((await app.ask("Go on.")).at(-1)).toContain("got no further");
});

test("a person who asks for less, while the model writes more than it can, gets it", async () => {
  let requests = 0;
  const app = await start("anthropic", "claude-sonnet-5", {
    replyTo({ body }) {
      if (body.includes("Only the first page")) return fauxAssistantMessage("Here it is.");
      // In the test of the same loop above, the third such reply is the last before the task gives
      // up. The new wish arrives just then, and must be answered instead of ending with the turn.
      if (++requests === 3) void app.request({ type: "prompt", text: "Only the first page." });
      return fauxAssistantMessage([fauxToolCall("write", {})], { stopReason: "length" });
    },
  });
  expect((await app.ask("Write a book.")).at(-1)).toBe("assistant: Here it is.");
});

test.each([
  ["fails", "steer", REFUSAL],
  ["succeeds", "followUp", fauxAssistantMessage("Notes.")],
] as const)(
  "what is written during a summary that %s is answered (%s)",
  async (_, whenBusy, summary) => {
    const app = await start("anthropic", "claude-sonnet-5", {
      replyTo({ body }) {
        if (!body.includes("You keep the notes")) {
          return fauxAssistantMessage(body.includes("Now this") ? "Done." : "word ".repeat(3000));
        }
        // Sent from inside the reply to the summary request, so the message surely arrives while
        // the summary is still being made.
        void app.request({ type: "prompt", text: "Now this.", whenBusy });
        return summary;
      },
    });
    for (const question of ["One", "Two"]) await app.ask(question);
    await app.request({ type: "compact" });
    // Waits for both: the app may be idle for a moment before the message has been taken up.
    await app.until(() => app.transcript.includes("user: Now this.") && !app.isWorking);
    expect(app.transcript.at(-1)).toBe("assistant: Done.");
  },
);

test.each([
  [
    "has been interrupted by a passing error",
    [
      fauxAssistantMessage([], { stopReason: "error", errorMessage: "overloaded" }),
      fauxAssistantMessage("Read."),
    ],
    "assistant: Read.",
  ],
  [
    "is stopped",
    Array.from({ length: 3 }, () =>
      fauxAssistantMessage([fauxToolCall("write", {})], { stopReason: "length" }),
    ),
    expect.stringContaining("smaller parts"),
  ],
])(
  "what waits for the end of a turn is answered then, also when it %s",
  async (_, replies, end) => {
    // A copy, because the replies are taken out one by one while the length of the original tells
    // which request is the first.
    const waiting = replies.slice();
    const app = await start("ollama", "local", {
      replyTo() {
        // True only at the first request, so the message is sent once, while the turn is still
        // under way.
        if (waiting.length === replies.length) {
          void app.request({ type: "prompt", text: "The form.", whenBusy: "followUp" });
        }
        return waiting.shift() ?? fauxAssistantMessage("Thanks.");
      },
    });
    const transcript = await app.ask("Go on.");
    expect(transcript.slice(-3)).toEqual([end, "user: The form.", "assistant: Thanks."]);
  },
);

test("a server that sends very long errors doesn't hold up the task", async () => {
  // About 900,000 characters, with words that speak of the number of tokens.
  const errorMessage = "input token count ".repeat(50_000);
  const app = await start("ollama", "local", {
    replyTo: () => fauxAssistantMessage([], { stopReason: "error", errorMessage }),
  });
  // In full, each error would take a minute.
  expect((await app.ask("Hi")).at(-1)).toContain("input token count");
  expect((await app.ask("Hi")).at(-1)).toContain("input token count");
});

test.each(["stop", "toolUse"] as const)(
  "a reply that failed or is empty (%s) is asked for again, also when something happened meanwhile",
  async (stopReason) => {
    const replies = [
      fauxAssistantMessage([], { stopReason: "error", errorMessage: "overloaded" }),
      fauxAssistantMessage([], { stopReason }),
      fauxAssistantMessage("At last."),
    ];
    const app = await start("veltrane-gateway", "cloud-2", {
      replyTo() {
        // Adds a note during every request, so the failed reply is no longer the newest thing in
        // the conversation when it is asked for again.
        void app.request({ type: "note", tag: "opened", text: "A document." });
        return replies.shift()!;
      },
    });
    expect(await app.ask("Hi")).toContain("assistant: At last.");
  },
);

test("what stood in the middle of a document is still known when the conversation was summed up", async () => {
  let [reads, summaries] = [0, 0];
  const app = await start("ollama", "local", {
    replyTo({ body }) {
      // The set drops repeated mentions, and stays empty when there is no match, since match then
      // gives null.
      const clauses = new Set(body.match(/Clause \d+ is void/g));
      if (body.includes("You keep the notes")) {
        summaries++;
        // The notes pass on just the clauses that this request showed. One that is cut out before
        // any summary would be missing from the final count.
        return fauxAssistantMessage([...clauses].join(". "));
      }
      // Ten documents have about 240,000 characters together, far beyond the window of 20,000
      // tokens, so the early ones survive only through the notes.
      if (reads === 10) return fauxAssistantMessage(`${clauses.size} clauses`);
      return fauxAssistantMessage([fauxToolCall("read", { document: ++reads })], {
        stopReason: "toolUse",
      });
    },
  });
  expect((await app.ask("Which clauses are void?")).at(-1)).toBe("assistant: 10 clauses");
  expect(summaries).toBeGreaterThan(1);
});

test.each([
  ["any number of documents can be read in one turn", (document: number) => document, "All read."],
  ["reading the same again and again has an end", (document: number) => document % 3, "stopped"],
])("%s", async (_, documentOf, end) => {
  let reads = 0;
  const app = await start("ollama", "local", {
    replyTo({ body }) {
      if (body.includes("You keep the notes")) return fauxAssistantMessage("Notes.");
      if (reads === 60) return fauxAssistantMessage("All read.");
      // The first case reads documents 1 to 60. The second goes round 1, 2, 0, 1, 2, 0 and must be
      // stopped before the sixtieth read, where the model would end by itself.
      return fauxAssistantMessage([fauxToolCall("read", { document: documentOf(++reads) })], {
        stopReason: "toolUse",
      });
    },
  });
  expect((await app.ask("Read them all.")).at(-1)).toContain(end);
});

test("a conversation in a language whose tokens are short can be summed up when the person asks", async () => {
  let summaries = 0;
  const app = await start("ollama", "local", {
    tokenLength: 1,
    replyTo({ body }) {
      if (!body.includes("You keep the notes")) return fauxAssistantMessage("条款".repeat(1000));
      summaries++;
      return fauxAssistantMessage("要点");
    },
  });
  // Five replies of 2,000 tokens fill about half of the window, so no summary is made until the
  // person asks for one.
  for (const question of ["一", "二", "三", "四", "五"]) await app.ask(question);
  expect(summaries).toBe(0);
  await app.request({ type: "compact" });
  // Polls, as the request may be answered before the model has been asked for the summary.
  await vi.waitFor(() => expect(summaries).toBe(1));
});

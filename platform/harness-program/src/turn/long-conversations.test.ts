/*
 * Plays long random conversations against a local server that answers as the providers do, in
 * context windows small enough to force summaries. One seeded generator decides what the person
 * does, another what the model replies. What goes wrong on the way is gathered in a list of faults
 * that must be empty at the end. The six parts of a conversation share one store and depend on
 * their order: the first creates the session, the later ones open what the part before has left.
 */
import { setTimeout as sleep } from "node:timers/promises";
import {
  type AssistantMessage,
  fauxAssistantMessage,
  fauxText,
  fauxThinking,
  fauxToolCall,
} from "@earendil-works/pi-ai";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, test } from "vitest";
import { JobServer } from "../job-server.ts";
import type { ModelSource } from "../model/models.ts";
import { SessionStore } from "../session/session-store.ts";
import { AppSide } from "../testing/app-side.ts";
import { answerAsProvider, type ModelRequest } from "../testing/model-server.ts";
import { pictureHead } from "../testing/picture-head.ts";
import { PROVIDER_MODELS, providerModels } from "../testing/provider-models.ts";
import { askTool } from "../tools/ask-tool.ts";
import { int, obj } from "../tools/parameters.ts";
import { defineTool, type Tool } from "../tools/tool.ts";

/** Each conversation has six parts of so many turns, and goes on in each as after a restart. */
const TURNS = 50;
/**
 * The server looks for all 1,720 characters in each request that isn't for a summary, so a merely
 * shortened instruction counts as forgotten too. The text has nothing that JSON would escape,
 * which lets it be found in the raw body.
 */
const FIRST = `${"About my files. ".repeat(50)}Never touch annex B.${" So much for them.".repeat(50)}`;
/** About as long as the app's own, with its tools. */
const INSTRUCTIONS = "You help. ".repeat(1850);

/** Numbers from 0 to 1 that are the same for the same seed. */
function randomFrom(seed: number) {
  let state = seed;
  const next = () => {
    // The sum wraps around at 32 bits, so the state stays an integer however many numbers are
    // drawn.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The unsigned shift gives 0 to 2 ** 32 - 1, so the quotient stays below 1. Picking an item by
    // it therefore can't run past the end of a list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    below: (limit: number) => Math.floor(next() * limit),
    chance: (share: number) => next() < share,
    one: <Item>(items: readonly Item[]) => items[Math.floor(next() * items.length)]!,
  };
}
type Random = ReturnType<typeof randomFrom>;

/**
 * Counts over both contexts and all their parts, so which call of the tool fails depends on the
 * tests before.
 */
let waits = 0;
const TOOLS: Tool[] = [
  defineTool({
    name: "read",
    description: "Reads a document.",
    parameters: obj({ length: int() }),
    // The sentence has 20 characters and repeat drops the fraction: a length of 1,999 gives 99
    // sentences, or 1,980 characters.
    run: async ({ length }) => "Word of a document. ".repeat(length / 20),
  }),
  defineTool({
    name: "look",
    description: "Looks at a picture.",
    parameters: obj({}),
    // Earlier versions let pictures in that are too large. Some servers put an empty text beside them.
    run: async () => [{ type: "text", text: "" }, pictureHead(1000), pictureHead(9000)],
  }),
  defineTool({
    name: "wait",
    description: "Waits a little, and fails every other time without saying why.",
    parameters: obj({}),
    run: async () => {
      await sleep(5);
      if (++waits % 2 === 0) throw new Error("");
      return "";
    },
  }),
];

/** What the person is told when the random model happens to fail several times in a row. */
const MODEL_FAILURE = /^The model (?:gave no answer|tried to write more at once than it can)/;

/** A model that does whatever models do, at random. Its notes forget everything. */
function replyOf({ messages, body }: ModelRequest, random: Random): AssistantMessage {
  // These words mark a request for a summary. About one in ten gets only a thought and no text, so
  // a summary without notes has to be coped with as well.
  if (body.includes("You keep the notes")) {
    return fauxAssistantMessage(random.chance(0.1) ? [fauxThinking("Hm.")] : [fauxText("Notes.")]);
  }
  // Counts from the last user message to the end: 1 when that message is the last, more with what
  // follows it. Above 6 the model stops calling tools, which bounds the turn.
  const steps = messages.length - messages.findLastIndex(({ role }) => role === "user");
  const thoughts = random.chance(0.4) ? [fauxThinking("Let me think.")] : [];
  const text = [fauxText(`An answer, ${"word_".repeat(random.below(80))}.`)];
  // Of 20 equally likely cases, 0 is a reply without text, 1 a thought cut off at the output
  // limit, 2 to 10 a plain answer, and 11 to 19 tool calls.
  const kind = random.below(20);
  if (kind === 0) return fauxAssistantMessage(thoughts);
  if (kind === 1) return fauxAssistantMessage([fauxThinking("Hm.")], { stopReason: "length" });
  if (steps > 6 || kind < 11) return fauxAssistantMessage([...thoughts, ...text]);
  // Picks a function first and then runs it, so only the chosen call draws a length. The last one
  // names a tool that isn't offered and carries half of a surrogate pair.
  const call = () =>
    random.one([
      () => fauxToolCall("read", { length: random.below(10_000) }),
      () => fauxToolCall("read", { length: random.below(2000) }),
      () => fauxToolCall("read", { length: random.below(1000) }),
      () => fauxToolCall("look", {}),
      () => fauxToolCall("wait", {}),
      () => fauxToolCall("ask", { question: "Which one?", options: ["A", "B"] }),
      () => fauxToolCall("no such tool", { text: "\ud83d" }),
    ])();
  const calls = Array.from({ length: 1 + random.below(4) }, call);
  const stopReason = random.chance(0.05) ? "length" : "toolUse";
  return fauxAssistantMessage([...thoughts, ...(random.chance(0.5) ? text : []), ...calls], {
    stopReason,
  });
}

describe.each([
  { seed: 1, contextWindow: 10_000, systemPrompt: INSTRUCTIONS },
  { seed: 2, contextWindow: 4096, systemPrompt: "You help." },
])("context of $contextWindow tokens", ({ seed, contextWindow, systemPrompt }) => {
  const store = new SessionStore(temporaryFolder());

  test.each([1, 2, 3, 4, 5, 6])(
    "turns with all providers meet no refusal, and keep the first instruction and the question (part %i)",
    async (part) => {
      // Seed 1 gives 11 to 16 here and 1001 to 1006 for the model, so no two generators of the
      // file start alike. Keeping them apart means that an extra draw by the person doesn't shift
      // the model's replies.
      const random = randomFrom(10 * seed + part);
      const modelRandom = randomFrom(1000 * seed + part);
      const faults: string[] = [];
      let summaries = 0;
      const server = await startTestServer(async (request, response) => {
        await answerAsProvider(request, response, {
          contextWindow,
          replyTo(asked) {
            const { path, fault, body } = asked;
            const isSummary = body.includes("You keep the notes");
            if (isSummary) summaries++;
            if (fault) faults.push(`${path}: ${fault}`);
            if (!isSummary && !body.includes(FIRST))
              faults.push(`${path}: forgotten: ${summaries}`);
            return replyOf(asked, modelRandom);
          },
        });
      });
      const providers = await providerModels(server.origin, contextWindow);
      const models: ModelSource = {
        async resolve(choice) {
          const usable = await providers.resolve(choice);
          return {
            ...usable,
            // Checks the messages before they are turned into a provider's request: the newest
            // question must be among them, unless they are for a summary. The session is looked up
            // at each call, so after a restart it is the reopened one.
            stream(model, context, options) {
              const sent = JSON.stringify(context.messages);
              const asked = session.entries.findLast(({ kind }) => kind === "pi.user")!;
              const question = String(asked.message.content).trim();
              if (!sent.includes("You keep the notes") && !sent.includes(question)) {
                faults.push(
                  `${model.provider}: not asked: ${question.length} ${question.slice(0, 20)}`,
                );
              }
              return usable.stream(model, context, options);
            },
          };
        },
      };

      async function start(isNew: boolean) {
        const session = isNew
          ? store.create({ jobId: "job-1", workdir: "/w", title: "Read", createdAt: 1 })
          : store.open("job-1");
        const task: JobServer = new JobServer({
          session,
          models,
          // The task and the app refer to each other, so nothing may be sent before the app exists
          // two statements below. That is why the announcement comes last.
          send: (frame) => app.receiveLine(JSON.stringify(frame)),
          equipper: async (questions) => ({
            equip: async () => ({
              systemPrompt,
              tools: [...TOOLS, askTool(questions)],
            }),
          }),
        });
        const app = new AppSide((line) => void task.receive(line));
        await task.announce();
        return { app, task, session };
      }

      let { app, task, session } = await start(part === 1);
      const say = (text: string) => app.request({ type: "prompt", text });
      /** Does what a person does, until the agent has ended its turn. */
      async function finishTurn() {
        while (app.isWorking) {
          const [question] = app.questions;
          // With a question open, 60 in 100 passes answer it and the others write something else.
          // Without one, 5 write, 5 abort, 10 leave a note and 80 only wait. The number of passes
          // depends on timing, so the same seed doesn't repeat a run exactly.
          const whim = random.below(100);
          if (question && whim < 60) {
            const answer = { value: random.one(["A", "B"]) };
            await app.request({ type: "answer", promptId: question, answer });
          } else if (question || whim < 5) await say("Something else.");
          else if (whim < 10) await app.request({ type: "abort" });
          else if (whim < 20)
            await app.request({ type: "note", tag: "opened", text: "A document." });
          await sleep(5);
        }
      }

      if (part === 1) await say(FIRST);
      await finishTurn();
      for (let turn = 1; turn <= TURNS; turn++) {
        if (random.chance(0.2)) {
          await app.request({ type: "set_model", ...random.one(PROVIDER_MODELS) });
          await app.request({ type: "set_thinking_level", level: random.one(["off", "medium"]) });
        }
        if (random.chance(0.03)) {
          // The task is closed before its session, and all three variables are replaced together,
          // because the helpers above read them anew at each use.
          await task.close();
          session.close();
          ({ app, task, session } = await start(false));
        }
        const said = session.entries.filter(({ kind }) => kind === "pi.user");
        if (random.chance(0.03) && said.length > 5) {
          // Goes back to one of the last three messages. With more than five there, the first
          // instruction is never the one picked.
          await app.request({ type: "rewind", entryId: said.at(-1 - random.below(3))!.id });
        }
        await say(`Question ${turn}. ${"More of it. ".repeat(random.below(150))}So?`);
        await finishTurn();
      }
      expect(faults).toEqual([]);
      const errors = session.entries.flatMap(({ message }) =>
        message.role === "assistant" && message.stopReason === "error" ? message.errorMessage : [],
      );
      expect(errors.filter((error) => !MODEL_FAILURE.test(error!))).toEqual([]);
      // Without this, a part that never filled its context would pass while proving nothing.
      expect(summaries).toBeGreaterThanOrEqual(4);
      await task.close();
      session.close();
    },
  );
});

/*
 * Feeds conversations to modelMessages and checks the result in two ways. One sends it to a local
 * server that answers as the providers do, once for each model in PROVIDER_MODELS, and expects the
 * scripted answer. The other asks for no reply: textsOf boils the built request down to lines of
 * role and text, which are compared with the expected ones. Small builders make the messages, and
 * entriesOf numbers them from 1, so a summary's keptFrom counts places in the list.
 */
import { contentText, fauxAssistantMessage, type Message } from "@earendil-works/pi-ai";
import { frameNotice } from "@kyr/agent-protocol/notice-frame.ts";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { expect, test } from "vitest";
import type { Entry, EntryKind, Summary } from "../session/saved-session.ts";
import { answerAsProvider } from "../testing/model-server.ts";
import { pictureHead } from "../testing/picture-head.ts";
import { PROVIDER_MODELS, providerModels } from "../testing/provider-models.ts";
import { modelMessages } from "./model-context.ts";

const CONTEXT_WINDOW = 100_000;

const person = (content: string) => ({ role: "user", content, timestamp: 1 });
/**
 * Provider, API and model decide whether modelMessages takes a reply as the target model's own.
 * For another model it drops the thoughts and gives the calls new ids. The second spread has to
 * come last, as it replaces what the faux message brings.
 */
const reply = (...content: object[]) => ({
  ...fauxAssistantMessage([], { timestamp: 1 }),
  ...{ content, provider: "anthropic", model: "claude-sonnet-5", api: "anthropic-messages" },
});
/**
 * An empty or repeated id is replaced when the request is built, and the call's result gets the
 * same new one.
 */
const call = (id: string, name = "x") => ({ type: "toolCall", id, name, arguments: {} });
const result = (toolCallId: string, ...content: object[]) => ({
  ...{ role: "toolResult", toolCallId, toolName: "x", content, isError: false, timestamp: 1 },
});
const text = (given: string) => ({ type: "text", text: given });
/**
 * Without a signature, the thoughts would be dropped even for the model that had them.
 */
const thoughts = { type: "thinking", thinking: "Hm.", thinkingSignature: "claude-sonnet-5:1" };
const failure = (errorMessage: string) => ({ ...reply(), stopReason: "error", errorMessage });

/**
 * The kind counts beside the role: only entries of kind pi.user can stay as open questions beside
 * a summary.
 */
const KINDS: Record<Message["role"], EntryKind> = {
  system: "tessary.notice",
  user: "pi.user",
  assistant: "pi.assistant",
  toolResult: "pi.tool-result",
};
const entriesOf = (messages: readonly object[]) =>
  (messages as Message[]).map(
    (message, index): Entry => ({ id: index + 1, kind: KINDS[message.role], message }),
  );
/**
 * More than the 100 calls that go into one message, so such a reply is split into one with 100
 * calls and one with 30, each followed by its own results.
 */
const manyIds = Array.from({ length: 130 }, (_, index) => `id-${index}`);

/** Stored conversations, as earlier versions, imports and interruptions have left them. */
const STORED: Record<string, { messages: object[]; keptFrom?: number }> = {
  "a summary that ends between a call and its result": {
    messages: [reply(call("a")), person("Meanwhile."), result("a", text("A")), person("Go on.")],
    keptFrom: 2,
  },
  "a reply of thoughts alone": { messages: [person("Hi"), reply(thoughts), person("Go on.")] },
  "thoughts at the end of a reply": {
    messages: [person("Hi"), reply(text("A"), thoughts, text(" "))],
  },
  "a reply before the first question": { messages: [reply(text("A")), person("Hi")] },
  "a call without a result, and a result without a call": {
    messages: [person("Hi"), reply(call("a"), call("b")), result("b"), result("c"), person("So?")],
  },
  "ids that are missing, or the same": {
    messages: [1, 2].flatMap(() => [
      ...[person("Hi"), reply(call(""), call("")), result("", text("1")), result("", text("2"))],
    ]),
  },
  "a name that no tool can have": {
    messages: [person("Hi"), reply(call("a", "x.y()")), result("a")],
  },
  "many calls at once": {
    messages: [
      person("Hi"),
      reply(...manyIds.map((id) => call(id))),
      ...manyIds.map((id) => result(id)),
    ],
  },
  "pictures that are too many, or too large": {
    messages: [
      ...[person("Hi"), reply(call("a"))],
      result("a", ...Array(30).fill(pictureHead(3000)), pictureHead(9000)),
    ],
  },
  "more in one step than the model can read": {
    messages: [
      ...[person("Hi"), reply(...manyIds.slice(0, 22).map((id) => call(id)))],
      ...manyIds.slice(0, 22).map((id) => result(id, text("word ".repeat(8000)))),
    ],
  },
  "a message that is longer than the context": { messages: [person("word ".repeat(200_000))] },
};

test.each(Object.entries(STORED))("every provider takes %s", async (_, { messages, keptFrom }) => {
  const faults: string[] = [];
  const { origin } = await startTestServer(async (request, response) => {
    await answerAsProvider(request, response, {
      contextWindow: CONTEXT_WINDOW,
      replyTo({ path, fault }) {
        if (fault) faults.push(`${path}: ${fault}`);
        return fauxAssistantMessage("Yes.");
      },
    });
  });
  const models = await providerModels(origin, CONTEXT_WINDOW);
  // Without keptFrom the whole conversation is sent. With keptFrom 2, entry 1 falls to the
  // summary, so the result of its call is left without that call among the recent entries.
  const summary: Summary | undefined = keptFrom
    ? { text: "Notes", keptFrom, madeAt: 1 }
    : undefined;
  for (const choice of PROVIDER_MODELS) {
    const { model, stream } = await models.resolve(choice);
    // Built anew for each model, since the ids and thoughts that may stay depend on who gets them.
    const context = { messages: modelMessages(entriesOf(messages), summary, model) };
    const answer = await (await stream(model, context as never, {})).result();
    expect(contentText(answer.content), `${answer.errorMessage} ${faults}`).toBe("Yes.");
  }
});

async function textsOf(messages: readonly object[], summary?: Summary): Promise<string[]> {
  const { model } = await (await providerModels("http://localhost", CONTEXT_WINDOW)).resolve({});
  // A message of 200,000 words has 1,000,000 characters. If it came through uncut, it would show
  // as "long" and fail the comparison without filling the output.
  return modelMessages(entriesOf(messages), summary, model).map(
    ({ role, content }) =>
      `${role} ${JSON.stringify(content).length > 9e5 ? "long" : contentText(content)}`,
  );
}

test("a model that said nothing is told to go on, and not asked the same again", async () => {
  const done = [person("Hi"), reply(call("a")), result("a", text("A"))];
  // The reply of thoughts alone leaves no content and vanishes, so the request would end with the
  // result again. The added "(Go on.)" makes it differ. The assistant's line is empty because that
  // reply holds only a call.
  expect(await textsOf([...done, reply(thoughts)])).toEqual([
    ...["user Hi", "assistant ", "toolResult A", "user (Go on.)"],
  ]);
  expect((await textsOf([...done, reply(thoughts), person("So?")])).at(-1)).toBe("user So?");
});

test("of a message that is too long, the question at its end stays; a short one stays whole", async () => {
  // However many refusals there are, the room is halved at most four times, to a sixteenth.
  const failures = Array(20).fill(failure("prompt is too long"));
  const words = "word ".repeat(200_000);
  const asked = [
    ...[person(`Annex. ${words}What is the rent?`), person("Well?")],
    person(frameNotice("earlier-changes", words)),
  ];
  const [long, short, notice] = await textsOf([...asked, ...failures]);
  // The flags let the pattern match the note's capital letter and the line breaks around it.
  expect(long).toMatch(
    /^user Annex\..*the middle of this message is left out.*What is the rent\?$/is,
  );
  expect(short).toBe("user Well?");
  // The person doesn't know of a notice.
  expect(notice).toContain("\n[…]\n");
  expect(notice).not.toContain("Tell the person");
});

test("what the person said since the last answer stays word for word beside a summary", async () => {
  const messages = [
    ...[person("First."), reply(text("Done.")), person("Compare them.")],
    ...[reply(text("Let me see."), call("a")), result("a"), person("As a table.")],
    ...[reply(call("b")), result("b", text("B"))],
  ];
  // Entries 7 and 8 are kept as they are. The last answer is entry 2, since entry 4 has text but
  // also a call, so the messages 3 and 6 are still open and follow the summary.
  const [summary, ...others] = await textsOf(messages, { text: "Notes.", keptFrom: 7, madeAt: 1 });
  // "First." was answered, so it moves into the summary. As it stands last there, the open
  // questions aren't repeated in it.
  expect(summary).toContain("- First.\n</summary>");
  expect(others).toEqual(["user Compare them.", "user As a table.", "assistant ", "toolResult B"]);
});

test("a message that was too long for another model is whole for this one", async () => {
  // The refusals came from a model other than the one asked now. If they counted, three of them
  // would leave an eighth of the room.
  const tooLong = { ...failure("prompt is too long"), model: "small", provider: "ollama" };
  const question = "word ".repeat(10_000);
  expect(await textsOf([person(question), tooLong, tooLong, tooLong])).toEqual([
    `user ${question}`,
  ]);
});

test("what the person wrote while tools were running follows their results", async () => {
  const [a, b] = [result("a", text("A")), result("b", text("B"))];
  const both = reply(text("Well."), call("a"), call("b"));
  // Both results have to come right after the reply with their calls, so "1" and "2" wait until B
  // is there, and keep their order.
  expect(await textsOf([person("0"), both, person("1"), a, person("2"), b])).toEqual([
    ...["user 0", "assistant Well.", "toolResult A", "toolResult B", "user 1", "user 2"],
  ]);
});

test("a picture that a provider has refused is not sent again, and the others stay", async () => {
  const look = (id: string) => [reply(call(id)), result(id, text(id), pictureHead(100))];
  const refusal = failure("400 Could not process image");
  const shown = async (...messages: object[]) => {
    const texts = await textsOf([person("Hi"), ...messages]);
    return texts.filter((line) => line.startsWith("toolResult"));
  };
  const refused = expect.stringContaining("could not be looked at");
  // One refusal takes out only the latest picture. A second one, after the request without it,
  // takes out the one before.
  expect(await shown(...look("a"), ...look("b"), refusal)).toEqual(["toolResult a", refused]);
  expect(await shown(...look("a"), ...look("b"), refusal, refusal)).toEqual([refused, refused]);
  // Trouble at the server says nothing about the picture, even when its error page happens to
  // contain the word "image".
  for (const other of ["503 overloaded", "502 <html><style>background-image: none</style>"]) {
    expect(await shown(...look("a"), failure(other))).toEqual(["toolResult a"]);
  }
});

import type { Message } from "@earendil-works/pi-ai";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { JobServer } from "../job-server.ts";
import type { Entry } from "../session/saved-session.ts";
import { SessionStore } from "../session/session-store.ts";
import { AppSide } from "../testing/app-side.ts";
import { scriptedModels } from "../testing/scripted-model.ts";
import { modelMessages } from "./model-context.ts";

const TASK = { jobId: "job-1", workdir: "/w", title: "Read", createdAt: 1 };

async function start(contextWindow: number) {
  const session = new SessionStore(temporaryFolder()).create(TASK);
  const task: JobServer = new JobServer({
    session,
    models: scriptedModels({ contextWindow, tokensPerSecond: 20_000 }),
    send: (frame) => app.receiveLine(JSON.stringify(frame)),
    equipper: async () => ({ equip: async () => ({ systemPrompt: "You help.", tools: [] }) }),
  });
  const app = new AppSide((line) => void task.receive(line));
  await task.announce();
  return { app, session };
}

test("an older part that no longer fits is summed up, and the rest is kept word for word", async () => {
  const { app, session } = await start(2000);
  for (const count of [1, 2, 3, 4, 5, 6]) await app.ask(`say ${count} ${"word ".repeat(200)}`);

  expect(app.chat.messages).toHaveLength(12);
  const notices = app.frames.filter((frame) => JSON.stringify(frame).includes("compactions"));
  expect(notices.length).toBeGreaterThan(1);
  const [summary, ...recent] = modelMessages(session.entries, session.summary);
  expect(summary).toMatchObject({ content: expect.stringContaining("summed up") });
  expect(recent.length).toBeLessThan(6);
  expect(recent.at(-1)).toEqual(session.entries.at(-1)?.message);
});

test("a summary is asked for again when the first request was too long or came at a bad time", async () => {
  const { app, session } = await start(5000);
  for (const count of [1, 2, 3]) await app.ask(`say ${count} ${"word ".repeat(200)}`);
  const instructions = "stumble prompt is too long\nstumble 503 overloaded\nsay Summed up.";
  await app.request({ type: "compact", instructions });
  await app.until(() => session.summary);
  expect(session.summary?.text).toContain("Summed up.");
});

function entriesOf(messages: readonly object[]): Entry[] {
  return messages.map((message, index) => ({
    id: index + 1,
    kind: "pi.user",
    message: message as Message,
  }));
}

test("only the latest images go to the model, as many as providers take", () => {
  const image = { type: "image", mimeType: "image/png", data: "A".repeat(5_000_000) };
  const results = Array.from({ length: 5 }, (_, index) => ({
    role: "toolResult",
    toolCallId: String(index),
    content: [{ type: "text", text: `${index}.png` }, image],
  }));
  const kinds = modelMessages(entriesOf(results)).map(({ content }) =>
    (content as { type: string }[]).map(({ type }) => type).join(),
  );
  expect(kinds).toEqual(["text,text", "text,text", "text,image", "text,image", "text,image"]);
});

test("a picture that a provider has refused is not sent again", () => {
  const image = { type: "image", mimeType: "image/png", data: "AAAA" };
  const result = { role: "toolResult", toolCallId: "1", content: [image] };
  const refusal = { role: "assistant", content: [], stopReason: "error" };
  const sent = (errorMessage: string) =>
    JSON.stringify(modelMessages(entriesOf([result, { ...refusal, errorMessage }, result])));
  expect(sent("400 Could not process image").match(/AAAA/g)).toHaveLength(1);
  expect(sent("503 overloaded").match(/AAAA/g)).toHaveLength(2);
});

test("what the person wrote while tools were running follows their results", () => {
  const call = (id: string) => ({ type: "toolCall", id, name: "x", arguments: {} });
  const result = (toolCallId: string) => ({ role: "toolResult", toolCallId, content: [] });
  const person = (content: string) => ({ role: "user", content });
  const reply = (...content: object[]) => ({ role: "assistant", content, stopReason: "stop" });
  const order = (...messages: object[]) => modelMessages(entriesOf(messages));

  const both = reply(call("a"), call("b"));
  expect(order(both, person("1"), result("a"), person("2"), result("b"), reply())).toEqual([
    ...[both, result("a"), result("b"), person("1"), person("2"), reply()],
  ]);
  // The process was killed before the tools had their results.
  expect(order(both, person("1"), reply())).toEqual([both, person("1"), reply()]);
  const failed = { ...reply(), stopReason: "error" };
  expect(order(person("1"), failed, person("2"))).toEqual([person("1"), person("2")]);
});

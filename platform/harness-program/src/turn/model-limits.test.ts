import { fauxAssistantMessage, fauxToolCall } from "@earendil-works/pi-ai";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { JobServer } from "../job-server.ts";
import { SessionStore } from "../session/session-store.ts";
import { AppSide } from "../testing/app-side.ts";
import { answerAsProvider, type ModelAnswers } from "../testing/model-server.ts";
import { providerModels } from "../testing/provider-models.ts";

const CONTEXT_WINDOW = 20_000;
const INSTRUCTIONS = "You help. ".repeat(300);

async function start(provider: string, modelId: string, answers: ModelAnswers) {
  const { origin } = await startTestServer(async (request, response) => {
    await answerAsProvider(request, response, { contextWindow: CONTEXT_WINDOW, ...answers });
  });
  const session = new SessionStore(temporaryFolder()).create({
    ...{ jobId: "job-1", workdir: "/w", title: "Read", createdAt: 1 },
  });
  session.setModel({ provider, modelId });
  const task: JobServer = new JobServer({
    session,
    models: await providerModels(origin, CONTEXT_WINDOW),
    send: (frame) => app.receiveLine(JSON.stringify(frame)),
    equipper: async () => ({ equip: async () => ({ systemPrompt: INSTRUCTIONS, tools: [] }) }),
  });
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
  for (let turn = 1; turn <= 40; turn++) {
    expect((await app.ask(`问题 ${turn}`)).at(-1)).toBe(`assistant: ${"条款".repeat(500)}`);
  }
  expect(refusals).toBe(0);
});

test("a model that keeps writing more at once than it can is not asked for ever", async () => {
  let requests = 0;
  const app = await start("anthropic", "claude-sonnet-5", {
    replyTo() {
      requests++;
      return fauxAssistantMessage([fauxToolCall("write", {})], { stopReason: "length" });
    },
  });
  expect((await app.ask("Write a book.")).at(-1)).toContain("Ask for it in smaller parts");
  expect(requests).toBe(3);
});

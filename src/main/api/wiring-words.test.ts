import { cpSync } from "node:fs";
import { frameDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import { startManager } from "@kyr/agent-runtime/testing/start-manager.ts";
import {
  answerField,
  editField,
  MESSAGE_FIELD,
  NO_TEXT,
} from "@kyr/desktop-protocol/typed-words.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { WordKeeper } from "../workspaces/word-keeper.ts";
import { withAnsweringFolders } from "./answering-folders.ts";
import { createWordMethods } from "./wiring-words.ts";

const { assertAnswers } = vi.hoisted(() => ({ assertAnswers: vi.fn(async () => {}) }));
vi.mock("@kyr/node-kit/folder-state.ts", async (original) => ({
  ...(await original<object>()),
  assertAnswers,
}));

/** A job of the small agent, with the methods that take words to it. */
async function startJob() {
  let problem: string | undefined;
  const { manager, workers } = startManager({
    beforeTurn: async () => {
      if (problem !== undefined) throw new Error(problem);
    },
  });
  const wordsFolder = temporaryFolder();
  const wordKeeper = new WordKeeper(wordsFolder, () => {});
  const workspaceRootByAgent = new Map<string, string>();
  const methods = createWordMethods({ agentManager: manager, wordKeeper }, {
    workspaceRootByAgent,
    afterResume: async () => {},
    onceResumed: (operation: unknown) => operation,
  } as never);
  const api = withAnsweringFolders(methods as never, workspaceRootByAgent);
  const workspaceRoot = temporaryFolder();
  const { id } = await manager.createAgent({ title: "A", workspaceRoot });
  workspaceRootByAgent.set(id, workspaceRoot);
  const textIn = async (field = MESSAGE_FIELD) => (await api.readWords(id))[field]?.text ?? "";
  return {
    id,
    ...api,
    manager,
    workers,
    textIn,
    /** What the message field has when the app is killed now and started again. */
    async textAfterCrash() {
      const copy = temporaryFolder();
      cpSync(wordsFolder, copy, { recursive: true });
      return (await new WordKeeper(copy, () => {}).read(id))[MESSAGE_FIELD]?.text;
    },
    failNext: (message: string | undefined) => {
      problem = message;
    },
    async type(inserted: string, field = MESSAGE_FIELD) {
      const { text, revision, writer: follows } = (await api.readWords(id))[field] ?? NO_TEXT;
      const change = { at: text.length, removed: 0, inserted };
      const next = { revision: revision + 1, writer: "page", follows, change };
      await api.changeWords({ owner: id, field, ...next });
    },
    async say(words: string) {
      await api.sendPrompt(id, `say ${words}`);
      await eventually(async () => {
        const [chat, [agent]] = [await manager.getChat(id), await manager.listAgents()];
        expect(chat.at(-1)).toMatchObject({ role: "assistant", parts: [{ text: words }] });
        expect(agent?.state).not.toBe("working");
      });
    },
    /** The ids of the person's messages. */
    asked: async () =>
      (await manager.getChat(id)).filter(({ role }) => role === "user").map((each) => each.id),
  };
}

test("a message that can't be sent returns without its frame, before what was typed since", async () => {
  const job = await startJob();
  job.failNext("The file can't be saved.");
  const prompt = frameDeskSelection("Why?", ["a.pdf"]);
  await expect(job.sendPrompt(job.id, prompt)).rejects.toThrow("can't be saved");
  await job.type(" and");
  expect(await job.textIn()).toBe("Why? and");
  job.failNext(undefined);
  await job.sendPrompt(job.id, "say it");
  expect(await job.textIn()).toBe("Why? and");
});

test("a message to a job whose folder doesn't answer returns", async () => {
  const job = await startJob();
  assertAnswers.mockRejectedValueOnce(new Error("It doesn't answer."));
  await expect(job.sendPrompt(job.id, "Why?")).rejects.toThrow("doesn't answer");
  expect(await job.textIn()).toBe("Why?");
});

test("a retry keeps the words of its message, and those of the edits that it takes away", async () => {
  const job = await startJob();
  await job.say("one");
  await job.say("two");
  const [first = "", second = ""] = await job.asked();
  await job.type("half an edit", editField(second));
  const { text } = await job.rewindToMessage(job.id, first);
  expect(await job.textAfterCrash()).toContain("say one");
  expect(await job.asked()).toEqual([]);
  await eventually(async () => expect(await job.textIn()).toBe("half an edit"));

  job.failNext("No.");
  await expect(job.sendPrompt(job.id, text)).rejects.toThrow("No.");
  expect(await job.textIn()).toBe("say one\n\nhalf an edit");
});

test("a message that was sent again at once isn't offered at the next start", async () => {
  const job = await startJob();
  await job.say("one");
  const [first = ""] = await job.asked();
  const { text } = await job.rewindToMessage(job.id, first);
  await job.sendPrompt(job.id, text);
  await eventually(async () => expect(await job.textAfterCrash()).toBeFalsy());
});

test("a message that was taken back and never sent again returns, whatever is sent instead", async () => {
  const job = await startJob();
  await job.say("one");
  const [first = ""] = await job.asked();
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  await job.rewindToMessage(job.id, first);
  // The page was loaded anew meanwhile, so its next message is another one.
  await job.sendPrompt(job.id, "say two");
  vi.runAllTimers();
  vi.useRealTimers();
  await eventually(async () => expect(await job.textIn()).toBe("say one"));
});

test("what is added to an edit while it is being sent stays", async () => {
  const job = await startJob();
  await job.say("one");
  const [first = ""] = await job.asked();
  await job.type("say new", editField(first));
  const rewound = job.rewindToMessage(job.id, first);
  await job.type(" and more", editField(first));
  await rewound;
  await job.sendPrompt(job.id, "say new");
  await eventually(async () => expect(await job.textIn()).toBe("say new and more"));
});

test("an edit that is refused stays in its field", async () => {
  const job = await startJob();
  await job.type("new", editField("gone"));
  await expect(job.rewindToMessage(job.id, "gone")).rejects.toThrow("has no message");
  // Without its message, the composer has it.
  await eventually(async () => expect(await job.textIn()).toBe("new"));
});

test("an answer goes once it is taken, and into the composer when nobody waits for it", async () => {
  const job = await startJob();
  const field = answerField("question");
  const ask = async () => {
    await job.sendPrompt(job.id, "ask Who?");
    await eventually(async () =>
      expect(JSON.stringify(await job.manager.getChat(job.id))).toContain('"permission"'),
    );
  };
  await ask();
  await job.type("Anna", field);
  await job.respondToRequest(job.id, "question", { kind: "value", value: "Anna" });
  expect([await job.textIn(field), await job.textIn()]).toEqual(["", ""]);

  await ask();
  await job.type("A long answer", field);
  expect(await job.textIn(field)).toBe("A long answer");
  await job.workers.at(-1)!.dispose();
  await eventually(async () =>
    expect([await job.textIn(field), await job.textIn()]).toEqual(["", "A long answer"]),
  );
  expect(JSON.stringify(await job.manager.getChat(job.id))).not.toContain('"resolved":false');
});

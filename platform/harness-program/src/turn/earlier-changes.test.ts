/*
 * Checks what an agent is told about changes to files when the person goes back to before the
 * message that led to them. Going back shortens the conversation, but the files keep the changes,
 * so a model that wasn't told would raise a raised price again. The first tests run whole jobs
 * with the real tools on a file in a temporary folder. There the scripted model works out its
 * prices from the notices, so a wrong notice shows as a wrong price in the file. The later tests
 * build a session by hand and look only at the notice's text.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  contentText,
  fauxAssistantMessage,
  fauxToolCall,
  type ToolCall,
} from "@earendil-works/pi-ai";
import { unframeNotice } from "@kyr/agent-protocol/notice-frame.ts";
import { stagedRuntime } from "@kyr/authoring/testing/engines.ts";
import { open, textsOf } from "@kyr/inkwright-engine/testing/documents.ts";
import { docxOf, paragraph } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { OpenDocuments } from "../app/open-documents.ts";
import { Permissions } from "../app/permissions.ts";
import { documentThreads } from "../documents/document-threads.ts";
import { DocumentLibrary } from "../documents/library.ts";
import { WORD_MODULE } from "../documents/thread-modules.ts";
import { JobServer } from "../job-server.ts";
import { IMPORTED, type SavedSession } from "../session/saved-session.ts";
import { SessionStore } from "../session/session-store.ts";
import { AppSide } from "../testing/app-side.ts";
import { confinedFiles } from "../testing/document-tools.ts";
import { followScript, type ScriptMessage, scriptedModels } from "../testing/scripted-model.ts";
import { Insertions } from "../tools/insertions.ts";
import { KnownTexts } from "../tools/known-texts.ts";
import { readTool } from "../tools/read-tool.ts";
import { WordAccess } from "../tools/word-access.ts";
import type { WordThreads } from "../tools/word-thread.ts";
import { wordTools } from "../tools/word-tools.ts";
import { writeTools } from "../tools/write-tools.ts";
import { earlierChangesNotice } from "./earlier-changes.ts";

const runtimeDir = stagedRuntime();
const THREADS: WordThreads = documentThreads(WORD_MODULE, runtimeDir);
const PRICES = ["Bread 100", "Wine 200", "Oil 300"];

/**
 * What differs between the two formats, so that the same tests run on both. The two `change` calls
 * name their arguments differently, which `originals` has to allow for when it reads them back
 * from a notice.
 */
const KINDS = {
  Markdown: {
    name: "prices.md",
    content: PRICES.join("\n\n"),
    change: (path: string, from: string, to: string) =>
      fauxToolCall("edit", { path, oldText: from, newText: to }),
    textOf: async (bytes: Buffer) => bytes.toString(),
  },
  Word: {
    name: "prices.docx",
    content: docxOf(PRICES.map((price) => paragraph(price))),
    change: (path: string, find: string, replacement: string) =>
      fauxToolCall("replace-text", { path, find, replacement, untracked: true }),
    textOf: async (bytes: Buffer) => (await textsOf(await open(bytes))).join(),
  },
};
type Kind = keyof typeof KINDS;

const textOf = ({ content }: ScriptMessage) => contentText(content, "");

/**
 * A model that raises each price by what the last message asks for, one a step, and does what the
 * notices about earlier changes say. It breaks off after `steps` changes in a turn.
 */
function priceRaiser(kind: Kind, limit: { steps: number }) {
  const { name, change } = KINDS[kind];
  return ({ messages }: { messages: readonly ScriptMessage[] }) => {
    // Notices have the role `user` too, so the person's message must be the last one with that
    // role. The percentage is taken from it, and a message without one makes the model throw.
    const asked = messages.findLastIndex(({ role }) => role === "user");
    const turn = messages.slice(asked + 1);
    // The first result of the turn is that of `read`, and each later one stands for a change that
    // was tried. Their number is all the model needs to know how far it has come.
    const results = turn.filter(({ role }) => role === "toolResult").map(textOf);
    if (results.length === 0) {
      return fauxAssistantMessage(fauxToolCall("read", { path: name }), { stopReason: "toolUse" });
    }
    const percent = Number(/(\d+) %/.exec(textOf(messages[asked]!))![1]);
    const before = originals(messages);
    // Worked out anew at each step, but from the same first read, so the list stays the same
    // during a turn and can be walked by index. After a turn that broke off, the file says 110,
    // 220 and 300. For 10 %, 110 leads back to 100 and gives 110 again, so it is left out, and
    // only 300 is changed. For 5 %, 110 becomes 105 and not 116.
    const changes = [...results[0]!.matchAll(/\b(?:Bread|Wine|Oil) (\d+)/g)].flatMap(([, now]) => {
      const price = Number(before.get(now!) ?? now);
      const next = String(Math.round(price * (1 + percent / 100)));
      return next === now ? [] : [change(name, now!, next)];
    });
    // With one result, the read, this is the first change; with two, the second. It must be
    // checked before the limit: with `steps` at 3, a turn that made its three changes has four
    // results and would otherwise end as broken off.
    const next = changes[results.length - 1];
    if (!next) return fauxAssistantMessage("I raised all three prices.");
    if (results.length > limit.steps) {
      return fauxAssistantMessage([], { stopReason: "error", errorMessage: "No credits left." });
    }
    return fauxAssistantMessage(next, { stopReason: "toolUse" });
  };
}

/** What each price was before the changes that the notices list. */
function originals(messages: readonly ScriptMessage[]): Map<string, string> {
  // Maps a price that a change wrote to the price before any listed change. Chains are followed:
  // after 100 to 110 and then 110 to 121, 121 leads to 100. This needs the changes in the order in
  // which they were made.
  const before = new Map<string, string>();
  for (const message of messages) {
    const notice = unframeNotice(textOf(message));
    // The line has to end with the arguments, so a change that is marked as not finished is passed
    // over.
    for (const [, json] of notice?.text.matchAll(/^- [\w-]+ (\{.*\})$/gm) ?? []) {
      const { oldText, newText, find = oldText, replacement = newText } = JSON.parse(json!);
      before.set(replacement, before.get(find) ?? find);
    }
  }
  return before;
}

async function setUp(kind: Kind, replyTo?: typeof followScript) {
  const { name, content, textOf } = KINDS[kind];
  const root = temporaryFolder();
  const path = join(root, name);
  writeFileSync(path, content);
  const files = confinedFiles(root);
  const openDocuments = new OpenDocuments(undefined);
  const library = new DocumentLibrary({
    workdir: root,
    docbundlesRoot: temporaryFolder(),
    runtimeDir,
  });
  const knownTexts = new KnownTexts();
  const word = new WordAccess({ files, openDocuments, library, threads: THREADS });
  const tools = [
    readTool(files, library, openDocuments, knownTexts),
    ...writeTools(files, openDocuments, knownTexts, new Permissions()),
    ...wordTools(word, new Insertions()),
  ];
  const store = new SessionStore(temporaryFolder());
  // The model reads this object at each step, so a test can set `steps` between turns, also for a
  // job that is started again.
  const limit = { steps: 2 };
  // Starts a server on the one store. Only the first start creates the session; a later one opens
  // what was saved, while the tools and known texts are those of the first.
  const start = async (isNew = false) => {
    const job = { jobId: "job-1", workdir: root, title: "Prices", createdAt: 1 };
    const server: JobServer = new JobServer({
      session: isNew ? store.create(job) : store.open("job-1"),
      models: scriptedModels({ replyTo: replyTo ?? priceRaiser(kind, limit) }),
      send: (frame) => app.receiveLine(JSON.stringify(frame)),
      equipper: async () => ({
        equip: async () => ({ systemPrompt: "You help.", tools }),
        onRequest: (texts) => knownTexts.setInView(texts),
      }),
    });
    const app = new AppSide((line) => void server.receive(line));
    await server.announce();
    return app;
  };
  return {
    path,
    limit,
    app: await start(true),
    restart: start,
    // The names of the goods hold no digits, so these are just the prices, in the order of the
    // file.
    prices: async () => (await textOf(readFileSync(path))).match(/\d+/g)!.map(Number),
    // Opens the session anew, so it shows the notices that were saved and not what a running
    // server holds.
    notices: () =>
      store
        .open("job-1")
        .entries.flatMap(({ kind, message }) =>
          kind === "tessary.notice" ? [unframeNotice(contentText(message.content))!.text] : [],
        ),
  };
}

/** Goes back to before the person's last message and writes this in its place. */
async function askInstead(app: AppSide, text: string): Promise<string[]> {
  // The message itself is dropped with all that followed it, so the new text takes its place
  // instead of coming after it.
  const { entryId } = app.chat.messages.findLast(({ role }) => role === "user")!;
  await app.request({ type: "rewind", entryId: entryId! });
  return app.ask(text);
}

test.each<[Kind, string, number[]]>([
  ["Markdown", "Raise all prices by 10 %", [110, 220, 330]],
  ["Markdown", "Raise all prices by 5 %", [105, 210, 315]],
  ["Word", "Raise all prices by 10 %", [110, 220, 330]],
  ["Word", "Raise all prices by 5 %", [105, 210, 315]],
])(
  "the prices of a %s file are right when a turn broke off and the person then writes “%s”",
  async (kind, next, prices) => {
    const job = await setUp(kind);
    await job.app.ask("Raise all prices by 10 %");
    expect(job.app.chat).toMatchObject({ state: "error", error: "No credits left." });
    // The model broke off after two of three changes, so the oil still has its old price.
    expect(await job.prices()).toEqual([110, 220, 300]);
    // Raising by 5 % changes all three prices again, which the limit of two would cut short.
    job.limit.steps = 3;
    const app = await job.restart();
    const said = await askInstead(app, next);
    expect([said[0], said.at(-1)]).toEqual([
      `user: ${next}`,
      "assistant: I raised all three prices.",
    ]);
    expect(await job.prices()).toEqual(prices);
  },
);

test("the prices are right after two turns that broke off, and a change that the person undid", async () => {
  const job = await setUp("Markdown");
  await job.app.ask("Raise all prices by 10 %");
  // The notice still lists the change from 100 to 110, but the file says 100 again. The model must
  // go by what it reads: 100 is no price that a listed change wrote, so it counts as the original
  // and becomes 105.
  writeFileSync(job.path, readFileSync(job.path, "utf8").replace("110", "100"));
  await askInstead(job.app, "Raise all prices by 5 %");
  expect(await job.prices()).toEqual([105, 210, 300]);
  job.limit.steps = 3;
  // The second notice has to lead back past both turns: 210 was made from 220, and that from 200,
  // so 20 % gives 240.
  await askInstead(job.app, "Raise all prices by 20 %");
  expect(await job.prices()).toEqual([120, 240, 360]);
});

test.each<[Kind, string]>([
  ["Markdown", 'write {"path":"prices.md","content":"Sold out"}'],
  ["Word", 'remove-blocks {"path":"prices.docx","ids":["{id}"],"untracked":true}'],
])(
  "the agent knows what a %s file said before a call that doesn't tell what it took away",
  async (kind, call) => {
    // A block's id is known only once the document has been read, so the script holds `{id}`, and
    // the first id that the conversation shows is put in its place. The way through JSON reaches
    // it wherever it stands in the reply.
    const withId: typeof followScript = ({ messages }) => {
      const [, id = ""] = /block=(\w+)/.exec(messages.map(textOf).join()) ?? [];
      const reply = followScript({ messages });
      return JSON.parse(JSON.stringify(reply).replace("{id}", id));
    };
    const job = await setUp(kind, withId);
    const { name } = KINDS[kind];
    const read = `call read {"path":"${name}"}`;
    // The file is read again after the change, but the notice must give the text of the first
    // read, as only that holds what was taken away.
    await job.app.ask([read, `call ${call}`, read, "fail No credits left."].join("\n"));
    await askInstead(job.app, read);
    // Marked, as a document can't speak for the app.
    const text = PRICES.map((price) => `> ${price}`).join(kind === "Word" ? "\n" : "\n> \n");
    expect(job.notices()[0]).toContain(
      `\n\nBefore these changes, you had read in "${name}":\n${text}\n\n`,
    );
    // What the conversation still holds is not repeated.
    await job.app.ask(`call ${call}\nfail No credits left.`);
    // This goes back only to before the second call. The read that came before it stays in the
    // conversation, so the notice has no need to give its text.
    await askInstead(job.app, "say Hello.");
    expect(job.notices()[1]).not.toContain("you had read");
  },
);

const ADVICE = /^Read these documents before/;

/** A conversation in which each message leads to one reply with these calls. */
function sessionWith(messages: Record<string, { call: ToolCall; result?: "ok" | "error" }[]>) {
  const session = new SessionStore(temporaryFolder()).create({
    ...{ jobId: "job-1", workdir: "/w", title: "Prices", createdAt: 1 },
  });
  for (const [content, calls] of Object.entries(messages)) {
    session.append("pi.user", { role: "user", content, timestamp: 1 });
    session.append("pi.assistant", fauxAssistantMessage(calls.map(({ call }) => call)));
    for (const { call, result } of calls) {
      // Recorded before any result, as in a real run, where a tool reports a change just before it
      // makes it. A call without a `result` thus looks like one that was cut off midway.
      session.recordChange(call.id);
      if (!result) continue;
      const about = { toolCallId: call.id, toolName: call.name, timestamp: 1 };
      const message = {
        role: "toolResult" as const,
        ...about,
        content: [],
        isError: result === "error",
      };
      session.append("pi.tool-result", message);
    }
  }
  return session;
}

/**
 * The notice's paragraphs without their frame, or undefined if there is nothing to tell.
 */
const noticeOf = (session: SavedSession) =>
  unframeNotice(earlierChangesNotice(session) ?? "")?.text.split("\n\n");

test("the notice says what each change was made for, and which call was not finished", () => {
  const edit = (newText: string) => fauxToolCall("edit", { path: "a.md", newText });
  const session = sessionWith({
    Hello: [],
    "Raise\nall": [
      { call: edit("one"), result: "ok" },
      { call: edit("two"), result: "error" },
    ],
    "Now the rest": [{ call: edit("three") }],
  });
  // All changes are still part of the conversation, so the agent can see them there.
  expect(noticeOf(session)).toBeUndefined();
  const [, second] = session.entries.filter(({ kind }) => kind === "pi.user");
  session.rewind(second!.id);
  expect(noticeOf(session)).toEqual([
    expect.any(String),
    expect.any(String),
    `For “Raise all”, which the next message replaces:
- edit {"path":"a.md","newText":"one"}
- edit {"path":"a.md","newText":"two"} (not finished: it may not be there)`,
    `For “Now the rest”, which came later:
- edit {"path":"a.md","newText":"three"} (not finished: it may not be there)`,
    expect.stringMatching(ADVICE),
  ]);

  // Once the notice stands in the conversation, the same changes are not told a second time.
  const content = earlierChangesNotice(session)!;
  session.append("tessary.notice", { role: "user", content, timestamp: 1 });
  expect(noticeOf(session)).toBeUndefined();
  // The notice goes, too, when the person goes back to before it.
  session.rewind(1);
  // Seen from the first message, “Raise all” is no longer the one being replaced, so it now counts
  // as later too.
  expect(noticeOf(session)?.join()).toMatch(
    /“Raise all”, which came later:.*"one".*"two".*"three"/s,
  );
  session.attach(1);
  expect(noticeOf(session)).toBeUndefined();
});

test("the notice tells of what another assistant did in an imported conversation", () => {
  const session = sessionWith({ "Raise all": [], "Thank you": [] });
  // The provider marks the reply as another assistant's. No calls are recorded for it, so the
  // notice can name only the message that it answered.
  const reply = { ...fauxAssistantMessage("I raised all prices."), provider: IMPORTED };
  const [first] = session.entries;
  session.append("pi.user", { role: "user", content: "Lower all", timestamp: 1 });
  const asked = session.entries.at(-1)!;
  session.append("pi.assistant", reply);
  expect(noticeOf(session)).toBeUndefined();
  session.rewind(asked.id);
  expect(noticeOf(session)!.slice(1)).toEqual([
    expect.stringContaining("Another assistant"),
    "- “Lower all”, which the next message replaces",
    expect.stringMatching(ADVICE),
  ]);
  session.rewind(first!.id);
  expect(noticeOf(session)![2]).toBe("- “Lower all”, which came later");
});

test("the notice stays short after hundreds of long changes", () => {
  // The 600 calls fall evenly on two files, and the longest texts have 15,000 characters, so
  // listing even one in full would break the limit below.
  const calls = Array.from({ length: 600 }, (_, index) => ({
    call: fauxToolCall("edit", { path: `${index % 2}.md`, newText: `${index}`.repeat(5000) }),
    result: "ok" as const,
  }));
  const session = sessionWith({ [`Raise ${"all ".repeat(1000)}`]: calls });
  session.rewind(1);
  const notice = noticeOf(session)!;
  expect(notice.join().length).toBeLessThan(7000);
  // The paragraph before the advice sums up what was left out. At least 500 of the calls are only
  // counted, by tool and file, so at most 100 are listed.
  expect(notice.at(-2)).toMatch(/^And 5\d\d more: edit 0\.md \(2\d\d\), edit 1\.md \(2\d\d\)$/);
});

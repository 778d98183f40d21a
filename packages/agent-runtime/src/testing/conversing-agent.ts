/*
 * Talks to its parent in JSON lines: it sends a greeting, a full view and the model on standard
 * output, then handles one request per line of standard input. `view` and `conversationId` hold
 * what the other side was last told. New entries and live records go through `show`, which sends
 * only the difference, whereas `rewind` replaces both variables and sends a whole view. A prompt's
 * turn starts only after its response is written, and the input loop does not wait for that turn
 * to finish.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { createInterface } from "node:readline";
import { parseArgs } from "node:util";
import { viewOps } from "@kyr/agent-protocol/view-patch.ts";
import type {
  Answer,
  Frame,
  JsonObject,
  WireEntry,
  WireRequest,
  WireView,
} from "@kyr/agent-protocol/wire.ts";

/**
 * A small agent for tests. It keeps its conversation in the job's folder, and does what the last
 * line of a prompt says: "say ...", "ask ...", "work" until it is stopped, "exit 3", "die", or
 * "hang". To anything else it answers with the whole text that it was sent.
 */
const { values: options } = parseArgs({
  args: process.argv.slice(3),
  options: {
    mode: { type: "string" },
    "job-id": { type: "string", default: "" },
    workdir: { type: "string" },
    create: { type: "boolean" },
    title: { type: "string" },
    model: { type: "string" },
    "thinking-level": { type: "string" },
  },
});

/**
 * Relative, so the folder the process is started in decides which conversation is resumed.
 */
const FILE = "conversation.json";

let conversationId = 1;
let view = viewOf(existsSync(FILE) ? JSON.parse(readFileSync(FILE, "utf8")) : []);
let waiting: ((answer: Answer) => void) | undefined;

function viewOf(entries: WireEntry[]): WireView {
  return { conversation: { id: conversationId }, entries, docs: {} };
}

function send(frame: Frame) {
  process.stdout.write(`${JSON.stringify(frame)}\n`);
}

/**
 * The difference is taken against the old `view`, so the assignment has to come last.
 */
function show(next: WireView) {
  send({ type: "ops", conversationId, ops: viewOps(view, next) });
  view = next;
}

/** Adds an entry; one that ends a turn also ends the live record. */
function add(kind: string, message: JsonObject) {
  // Ids count up from 1 and follow the last remaining entry: after a rewind to entry 3, the next
  // one is 3 again.
  const id = (view.entries.at(-1)?.id ?? 0) + 1;
  const entry = { id, kind, model: [{ role: "any", timestamp: id, ...message }] };
  const entries = [...view.entries, entry];
  // Saved before it is shown, so an entry that the other side has seen is still there after a
  // kill.
  writeFileSync(FILE, JSON.stringify(entries));
  show({ ...view, entries, docs: kind === "pi.assistant" ? {} : view.docs });
}

function live(doc?: JsonObject) {
  show({ ...view, docs: doc ? { "pi.live": doc } : {} });
}

/**
 * Streams growing prefixes before the final entry: "a b c" goes out live as "a", "a b" and "a b
 * c".
 */
function say(text: string) {
  const words = text.split(" ");
  for (const length of words.keys()) {
    const content = [{ type: "text", text: words.slice(0, length + 1).join(" ") }];
    live({ run: 1, generation: { message: { content } } });
  }
  add("pi.assistant", { content: [{ type: "text", text }] });
}

function prompts(pending: Record<string, { method: "input"; title: string; createdAt: number }>) {
  send({ type: "doc", kind: "tessary.prompts", value: { pending, resolved: {} } });
}

async function ask(title: string) {
  live({ run: 1 });
  prompts({ question: { method: "input", title, createdAt: 1 } });
  // Only this turn is suspended. The input loop keeps reading, and the `answer` request calls the
  // stored `resolve`.
  const answer = await new Promise<Answer>((resolve) => {
    waiting = resolve;
  });
  prompts({});
  say(JSON.stringify(answer));
}

async function takeTurn(text: string) {
  // Recorded before the command runs, so even "die" and "exit" leave the prompt in the file.
  add("pi.user", { content: text });
  // Without the `m` flag `$` matches only at the very end, and `.` stops at line breaks, so
  // "Context\nsay hello you" yields "say" and "hello you". A text ending in a line break matches
  // nothing and is echoed whole.
  const [, command, rest = ""] = /(\w+) ?(.*)$/.exec(text) ?? [];
  if (command === "die") process.kill(process.pid, "SIGKILL");
  else if (command === "hang") process.kill(process.pid, "SIGSTOP");
  else if (command === "exit") process.exit(Number(rest));
  else if (command === "work") live({ run: 1 });
  else if (command === "say") say(rest);
  else if (command === "ask") await ask(rest);
  else say(text);
}

/**
 * Drops the named entry too: with ids 1 to 4, rewinding to 3 keeps 1 and 2. The id is raised first
 * because `viewOf` reads it.
 */
function rewind(entryId: number) {
  conversationId++;
  view = viewOf(view.entries.filter(({ id }) => id < entryId));
  send({ type: "doc", kind: "tessary.job", value: { activeConversationId: conversationId } });
  send({ type: "view", conversationId, value: view, history: view.entries });
}

function sendModel(provider: string, modelId: string | undefined, thinkingLevel?: string) {
  const model = modelId === undefined ? null : { provider, modelId };
  send({ type: "agent", model, thinkingLevel: thinkingLevel ?? null });
}

/**
 * A handler's return value becomes the response's `data`. `setImmediate` puts off turns and
 * answers until that response is out; a type without a handler is still answered with `ok`.
 */
const answerTo: { [Type in WireRequest["type"]]?: (request: never) => unknown } = {
  prompt: ({ text }: { text: string }) => void setImmediate(() => takeTurn(text)),
  answer: ({ answer }: { answer: Answer }) => void setImmediate(() => waiting?.(answer)),
  abort: () => live(),
  note: ({ text, tag }: { text: string; tag: string }) =>
    add("tessary.notice", { content: `${tag}: ${text}` }),
  set_model: ({ provider, modelId }: { provider: string; modelId: string }) =>
    sendModel(provider, modelId),
  rewind: ({ entryId }: { entryId: number }) => {
    rewind(entryId);
    return { conversationId };
  },
};

send({ type: "hello", protocol: 2, jobId: options["job-id"], conversationId });
send({ type: "view", conversationId, value: view, history: view.entries });
sendModel("test", options.model, options["thinking-level"]);

for await (const line of createInterface(process.stdin)) {
  const request: WireRequest = JSON.parse(line);
  if (request.type === "shutdown") process.exit();
  const data = answerTo[request.type]?.(request as never);
  send({ type: "response", id: request.id, ok: true, data });
}

import { homedir } from "node:os";
import { basename, join, resolve } from "node:path";
import type { JsonObject } from "@kyr/agent-protocol/wire.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { readTextIfFile } from "@kyr/node-kit/files.ts";
import { parseLines, readRecords } from "./json-lines.ts";
import { requireSessionFile, sessionFiles } from "./session-files.ts";
import {
  type Conversation,
  type Description,
  filledText,
  objectOf,
  type Source,
  type Step,
  textsOf,
  timeOf,
} from "./source.ts";

const EXTENSION = /\.jsonl(?:\.zst)?$/;

/** Codex keeps a conversation as a log of events in `sessions/YYYY/MM/DD/rollout-*.jsonl`. */
export async function codexSource(environment: Environment): Promise<Source> {
  const home = environment.CODEX_HOME || join(homedir(), ".codex");
  const index = (await readTextIfFile(join(home, "session_index.jsonl"))) ?? "";
  const titles = new Map(parseLines(index.split("\n")).map((one) => [one.id, one.thread_name]));
  const source: Source = {
    folder: resolve(home, "sessions"),
    depth: 3,
    isSessionName: (name) => name.startsWith("rollout-") && EXTENSION.test(name),
    describe: (_, lines) => describe(lines.map(eventOf), titles),
    read: async (file) => replay(await eventsWithHistory(source, [file])),
  };
  return source;
}

interface Event {
  type: unknown;
  payload: JsonObject;
  at: number | undefined;
  /** The line had no envelope. */
  isBare?: true;
}

/** The oldest files have no envelope: their first line is the session's, the others are items. */
function eventOf(line: JsonObject): Event {
  const at = timeOf(line);
  if (line.payload !== undefined) return { type: line.type, payload: objectOf(line.payload), at };
  const isMeta = line.type === undefined && line.id !== undefined;
  return { type: isMeta ? "session_meta" : "response_item", payload: line, at, isBare: true };
}

function metaOf(events: readonly Event[]): JsonObject | undefined {
  return events.find(({ type }) => type === "session_meta")?.payload;
}

/** Matches the working folder in the model context of the oldest file format. */
const FOLDER_IN_CONTEXT = /^<environment_context>.*?(?:<cwd>|working directory: )([^<\n]+)/s;

function describe(
  events: readonly Event[],
  titles: ReadonlyMap<unknown, unknown>,
): Description | undefined {
  const meta = metaOf(events);
  if (!meta) return undefined;
  const workdir =
    filledText(meta.cwd) ??
    events
      .flatMap(userTexts)
      .map((text) => FOLDER_IN_CONTEXT.exec(text)?.[1])
      .find(Boolean);
  if (!workdir) return undefined;
  return {
    sessionId: filledText(meta.id) ?? null,
    title: filledText(titles.get(meta.id)) ?? events.values().map(promptIn).find(Boolean) ?? null,
    workdir,
    version: filledText(meta.cli_version) ?? null,
    isSubagent: "subagent" in objectOf(meta.source),
  };
}

/** Matches the start of context that the program injects as user items. */
const INJECTED = /^\s*(?:<[a-z]+(?:_[a-z]+)+>|# AGENTS\.md instructions)/;

/**
 * What the person typed, if the event holds any. Only the oldest format stores prompts solely in
 * items.
 */
function promptIn(event: Event): string {
  const { type, payload, isBare } = event;
  if (isBare) {
    return userTexts(event)
      .filter((text) => !INJECTED.test(text))
      .join("\n\n");
  }
  if (type !== "event_msg") return "";
  if (payload.type === "user_message") return textsOf(payload.message).join("");
  const item = payload.type === "item_completed" ? objectOf(payload.item) : {};
  return item.type === "UserMessage" ? textsOf(item.content).join("\n\n") : "";
}

function userTexts({ type, payload }: Event): string[] {
  return type === "response_item" && payload.role === "user" ? textsOf(payload.content) : [];
}

/** The events of the last file of a chain, after those of the files that it continues. */
async function eventsWithHistory(source: Source, chain: string[], end?: number): Promise<Event[]> {
  const file = chain.at(-1)!;
  const events: Event[] = [];
  const keep = (line: JsonObject) => {
    const event = eventOf(line);
    if (isNeeded(event)) events.push(event);
  };
  const length = await readRecords(file, keep, end);
  if (length < (end ?? 0)) throw new Error(`The conversation's start in ${file} is cut short.`);
  const { thread_id: id, end_byte_offset: offset } = objectOf(metaOf(events)?.history_base);
  if (typeof id !== "string" || typeof offset !== "number") return events;
  const base = sessionFiles(source)
    .filter((path) => basename(path).replace(EXTENSION, "").endsWith(id))
    .map((path) => requireSessionFile(source, path))
    .find((path) => !chain.includes(path));
  if (!base) throw new Error(`The file with the conversation's start (${id}) is missing.`);
  return [...(await eventsWithHistory(source, [...chain, base], offset)), ...events];
}

/** Most of a large file is reasoning and repeated history, which need not stay in memory. */
function isNeeded(event: Event): boolean {
  const { type, payload } = event;
  if (type === "response_item") return payload.type !== "reasoning";
  return type === "session_meta" || payload.type === "thread_rolled_back" || promptIn(event) !== "";
}

function replay(events: readonly Event[]): Conversation {
  const steps: Step[] = [];
  const results: Conversation["results"] = new Map();
  /** The event of the last prompt, until the prompt's other event or an answer has come. */
  let asked: Event | undefined;
  for (const event of events) {
    const { type, payload, at } = event;
    const text = promptIn(event);
    if (text) {
      const isRepeat = asked !== undefined && isSamePrompt(asked, event);
      if (!isRepeat) steps.push({ kind: "person", text, at });
      asked = isRepeat ? undefined : event;
    } else if (payload.type === "thread_rolled_back") {
      rollBack(steps, Number(payload.num_turns));
      asked = undefined;
    } else if (type === "response_item" && filledText(payload.type)?.endsWith("_output")) {
      const output = textsOf(objectOf(payload.output).content ?? payload.output).join("\n");
      results.set(String(payload.call_id), { text: output, isError: false });
    } else if (type === "response_item") {
      const answer = assistantSteps(event);
      steps.push(...answer);
      if (answer.length > 0) asked = undefined;
    }
  }
  return { steps, results };
}

/** Some versions log a prompt in both kinds of event, and its pictures in only one of them. */
function isSamePrompt(one: Event, other: Event): boolean {
  const [a, b] = [promptIn(one), promptIn(other)];
  return one.payload.type !== other.payload.type && (a.includes(b) || b.includes(a));
}

function rollBack(steps: Step[], turns: number): void {
  for (let left = turns; left > 0 && steps.length > 0; ) {
    if (steps.pop()?.kind === "person") left--;
  }
}

function assistantSteps({ payload, at }: Event): Step[] {
  const { type, role, content, name, call_id: id } = payload;
  if (role === "assistant")
    return textsOf(content).map((text) => ({ kind: "assistant", text, at }));
  const isCall = type === "function_call" || type === "custom_tool_call";
  if (!isCall || typeof id !== "string" || typeof name !== "string") return [];
  const input = filledText(payload.arguments ?? payload.input) ?? "{}";
  return [{ kind: "call", id, name, input: parseLines([input.trim()])[0] ?? { input }, at }];
}

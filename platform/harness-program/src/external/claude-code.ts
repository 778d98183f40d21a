import { homedir } from "node:os";
import { basename, join, resolve } from "node:path";
import type { JsonObject } from "@kyr/agent-protocol/wire.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { readRecords } from "./json-lines.ts";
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

/** Claude Code keeps a conversation as a tree of lines in `projects/<slug>/<session id>.jsonl`. */
export function claudeCodeSource(environment: Environment): Source {
  const home = environment.CLAUDE_CONFIG_DIR || join(homedir(), ".claude");
  return {
    folder: resolve(home, "projects"),
    depth: 1,
    isSessionName: (name) => name.endsWith(".jsonl") && !name.startsWith("agent-"),
    describe,
    read,
  };
}

/** The fields that hold a title, in order of precedence. */
const TITLES = ["customTitle", "aiTitle", "summary"];

/** Matches the start of text that the program itself, not the person, wrote into a user record. */
const NOT_TYPED =
  /^\s*(?:<(?:command-(?:name|message)|local-command-[\w-]+|bash-std(?:out|err)|system-reminder|task-notification)>|\[Request interrupted by user)/;

/** Matches what an editor puts before the person's words, such as the file that is open in it. */
const FROM_EDITOR = /^(?:\s*<(ide_\w+)>[\s\S]*?<\/\1>)+\s*/;

function describe(file: string, lines: readonly JsonObject[]): Description | undefined {
  const messages = lines.filter(isMessage);
  const workdir = messages.find(({ cwd }) => filledText(cwd))?.cwd;
  if (typeof workdir !== "string") return undefined;
  const titles = TITLES.map((name) => lines.findLast((line) => filledText(line[name]))?.[name]);
  return {
    // A resumed conversation repeats lines with the id of the earlier one.
    sessionId: basename(file, ".jsonl"),
    title: filledText(titles.find(Boolean)) ?? (typedOn(lines.find(typedOn) ?? {}) || null),
    workdir,
    version: filledText(messages.at(-1)?.version) ?? null,
    isSubagent: messages.every(({ isSidechain }) => isSidechain),
  };
}

function isMessage({ type }: JsonObject): boolean {
  return type === "user" || type === "assistant";
}

/** What the person typed, if the line holds any of it. */
function typedOn(line: JsonObject): string {
  if (line.isSidechain || line.isMeta || line.isCompactSummary) return "";
  const content = line.type === "user" ? objectOf(line.message).content : queuedPrompt(line);
  return textsOf(content)
    .map((text) => text.replace(FROM_EDITOR, ""))
    .map((text) => (NOT_TYPED.test(text) ? typedCommand(text) : text))
    .filter(Boolean)
    .join("\n\n");
}

/** A command with the person's own words after it, as they typed them; nothing for a bare command. */
function typedCommand(text: string): string {
  const words = taggedPart(text, "command-args");
  return words && `${taggedPart(text, "command-name")} ${words}`.trim();
}

function taggedPart(text: string, tag: string): string {
  const [, rest = ""] = text.split(`<${tag}>`, 2);
  return rest.split(`</${tag}>`, 1)[0]!.trim();
}

/**
 * A prompt that was typed while the assistant worked. Skips the program's own notices, which are
 * queued the same way.
 */
function queuedPrompt({ attachment }: JsonObject): unknown {
  const { type, commandMode = "prompt", isMeta, prompt } = objectOf(attachment);
  return type === "queued_command" && commandMode === "prompt" && !isMeta ? prompt : undefined;
}

/** A line of the tree. */
interface Node {
  parentId: string | undefined;
  /** The line above it in the file, which stands in for a parent whose line is broken. */
  previous: Node | undefined;
  /** All lines of one reply share one list, since its parallel calls lie on several branches. */
  steps: Step[];
}

async function read(file: string): Promise<Conversation> {
  const nodes = new Map<string, Node>();
  const replies = new Map<string, Step[]>();
  const results: Conversation["results"] = new Map();
  let previous: Node | undefined;
  let lastMessage: Node | undefined;
  await readRecords(file, (line) => {
    const id = filledText(line.uuid);
    if (!id || line.isSidechain || nodes.has(id)) return;
    const replyId = filledText(objectOf(line.message).id);
    const steps = replyId ? replies.getOrInsert(replyId, []) : [];
    steps.push(...stepsOn(line));
    const parentId = filledText(line.parentUuid) ?? filledText(line.logicalParentUuid);
    previous = { parentId, previous, steps };
    nodes.set(id, previous);
    if (isMessage(line)) lastMessage = previous;
    for (const { type, tool_use_id, content, is_error } of blocksOn(line)) {
      if (type !== "tool_result" || typeof tool_use_id !== "string") continue;
      results.set(tool_use_id, { text: textsOf(content).join("\n"), isError: is_error === true });
    }
  });
  const lists = new Set(branchTo(lastMessage, nodes).map(({ steps }) => steps));
  return { steps: [...lists].flat(), results };
}

/** The lines from the conversation's start to this one. */
function branchTo(last: Node | undefined, nodes: ReadonlyMap<string, Node>): Node[] {
  const branch = new Set<Node>();
  for (let node = last; node && !branch.has(node); ) {
    branch.add(node);
    node = node.parentId === undefined ? undefined : (nodes.get(node.parentId) ?? node.previous);
  }
  return [...branch].reverse();
}

function blocksOn({ message }: JsonObject): JsonObject[] {
  const { content } = objectOf(message);
  return Array.isArray(content) ? content.map(objectOf) : [{ type: "text", text: content ?? "" }];
}

function stepsOn(line: JsonObject): Step[] {
  const at = timeOf(line);
  if (line.type !== "assistant") {
    const text = typedOn(line);
    return text ? [{ kind: "person", text, at }] : [];
  }
  return blocksOn(line).flatMap((block): Step[] => {
    const { type, id, name, input } = block;
    if (type === "text") return textsOf([block]).map((text) => ({ kind: "assistant", text, at }));
    if (type !== "tool_use" || typeof id !== "string" || typeof name !== "string") return [];
    return [{ kind: "call", id, name, input: objectOf(input), at }];
  });
}

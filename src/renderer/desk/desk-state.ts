import { isDocumentPath, isHiddenName } from "@kyr/agent-protocol/documents.ts";
import {
  type ConversationCitation,
  conversationCitations,
  isLocated,
} from "@kyr/agent-ui/chat/markdown/conversation-citations.ts";
import type { ChatMessage, ChatPart } from "@kyr/desktop-protocol/records.ts";

/** What a transcript says about the documents of a desk. All paths are relative to the workspace. */
export interface DeskActivity {
  /** Listed documents that a running tool call names. */
  reading: ReadonlySet<string>;
  /** Documents that were cited, or listed ones that a tool call named, in the order first named. */
  used: readonly string[];
  /** How often each document is cited. */
  cited: ReadonlyMap<string, number>;
  citations: ReadonlyMap<string, readonly ConversationCitation[]>;
  /** The citations that name a passage; a document without any is absent. */
  passages: ReadonlyMap<string, readonly ConversationCitation[]>;
}

/** One mention of what may be a document. */
export type Naming =
  { kind: "cited"; path: string } | { kind: "tool"; candidate: string; running: boolean };

type ToolCall = Extract<ChatPart, { kind: "tool-call" }>;

const FILE_EXTENSION = /\.[a-z\d]{1,8}$/i;
const WORD = /"([^"]*)"|'([^']*)'|\S+/g;

/** A text that names more documents is an index of a large folder, and the call hasn't used those. */
const MAX_NAMED_DOCUMENTS = 1000;

/** The arguments of a call can hold a whole document, and are split only once. */
const candidatesByCall = new WeakMap<ToolCall, readonly string[]>();

/** The text as a visible path within the workspace, or null when it is not such a path. */
export function workspaceDocumentPath(candidate: string, root = ""): string | null {
  const prefix = `${root.replace(/\/$/, "")}/`;
  const relative =
    root && candidate.startsWith(prefix) ? candidate.slice(prefix.length) : candidate;
  const path = relative.replace(/^\.\//, "");
  const isHidden = (name: string) => name === "" || isHiddenName(name);
  return /\\|\0|^[a-z]+:/i.test(path) || path.split("/").some(isHidden) ? null : path;
}

/** Every string in a tool call's arguments, keys included. Each but an index is followed by its words. */
export function candidates(args: unknown): string[] {
  return stringsIn(args).flatMap((text) => {
    const words = Array.from(
      text.matchAll(WORD),
      ([word, double, single]) => double ?? single ?? word,
    );
    const isIndex = words.filter(isDocumentPath).length > MAX_NAMED_DOCUMENTS;
    return isIndex ? text : [text, ...words];
  });
}

function stringsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  if (typeof value !== "object" || value === null) return [];
  return (Array.isArray(value) ? value : Object.entries(value).flat()).flatMap(stringsIn);
}

/** The citations and tool arguments of a transcript, in its order. */
function namedInOrder(
  messages: readonly ChatMessage[],
  citations: readonly ConversationCitation[],
): Naming[] {
  const byPart = Map.groupBy(citations, ({ messageId, partIndex }) => `${partIndex} ${messageId}`);
  return messages.flatMap(({ id, parts }) =>
    parts.flatMap((part, index): Naming[] => {
      if (part.kind !== "tool-call") {
        return (byPart.get(`${index} ${id}`) ?? []).map(({ path }) => ({ kind: "cited", path }));
      }
      const named = candidatesByCall.get(part) ?? [...new Set(candidates(part.args))];
      candidatesByCall.set(part, named);
      const running = part.status === "running";
      return named.map((candidate) => ({ kind: "tool", candidate, running }));
    }),
  );
}

/** The distinct files that a transcript names, then the selected ones. */
export function deskWorkingPaths(
  messages: readonly ChatMessage[],
  selected: Iterable<string>,
  root = "",
): string[] {
  const named = namedInOrder(messages, conversationCitations(messages)).flatMap((naming) => {
    if (naming.kind === "cited") return naming.path;
    return FILE_EXTENSION.test(naming.candidate) ? naming.candidate : [];
  });
  const paths = [...named, ...selected].flatMap((path) => workspaceDocumentPath(path, root) ?? []);
  return [...new Set(paths)];
}

/** Reads a transcript against the listed `paths`. A citation counts for unlisted documents too. */
export function deskActivity(
  messages: readonly ChatMessage[],
  paths: readonly string[],
  root = "",
): DeskActivity {
  const bySpelling = new Map(
    paths.flatMap((path) => [path, `./${path}`, `${root}/${path}`].map((text) => [text, path])),
  );
  const all = conversationCitations(messages);
  const used = new Set<string>();
  const reading = new Set<string>();
  for (const naming of namedInOrder(messages, all)) {
    const path =
      naming.kind === "cited"
        ? workspaceDocumentPath(naming.path, root)
        : bySpelling.get(naming.candidate);
    if (!path) continue;
    used.add(path);
    if (naming.kind === "tool" && naming.running) reading.add(path);
  }
  const citations = byDocument(all, root);
  return {
    reading,
    used: [...used],
    cited: new Map(citations.entries().map(([path, { length }]) => [path, length])),
    citations,
    passages: byDocument(all.filter(isLocated), root),
  };
}

function byDocument(citations: readonly ConversationCitation[], root: string) {
  const groups = Map.groupBy(citations, ({ path }) => workspaceDocumentPath(path, root) ?? "");
  groups.delete("");
  return groups;
}

/** The messages after the person's last one. */
export function latestAnswer(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  return messages.slice(messages.findLastIndex(({ role }) => role === "user") + 1);
}

/** Whether an answer was stopped or has failed. */
export function wasCutShort(answer: readonly ChatMessage[]): boolean {
  return answer.some(({ parts }) =>
    parts.some(({ kind }) => kind === "stopped" || kind === "error"),
  );
}

/** The place to open after an answer that ended well and cites exactly one document. */
export function singleDocumentAnswerCitation(
  messages: readonly ChatMessage[],
  root = "",
): ConversationCitation | undefined {
  const answer = latestAnswer(messages);
  if (wasCutShort(answer)) return undefined;
  const citations = conversationCitations(answer);
  const documents = new Set(citations.map(({ path }) => workspaceDocumentPath(path, root) ?? path));
  return documents.size === 1 ? (citations.find(isLocated) ?? citations[0]) : undefined;
}

import { isJsonObject, type JsonObject } from "@kyr/agent-protocol/wire.ts";

/** One thing that happened in another assistant's conversation. */
export type Step = Said | Call;

export interface Said {
  kind: "person" | "assistant";
  text: string;
  /** Milliseconds since the Unix epoch. */
  at: number | undefined;
}

export interface Call {
  kind: "call";
  /** The key of its result. */
  id: string;
  name: string;
  input: JsonObject;
  at: number | undefined;
}

/** A conversation as it stood at its end: without what was rewound, and without reasoning. */
export interface Conversation {
  steps: Step[];
  /** By the ids of their calls. */
  results: Map<string, { text: string; isError: boolean }>;
}

/** What the ends of a session file say about its conversation. */
export interface Description {
  sessionId: string | null;
  title: string | null;
  workdir: string;
  version: string | null;
  /** Whether this is a conversation with a subagent, not with the person. */
  isSubagent: boolean;
}

/** The saved conversations of one other assistant. They are only ever read. */
export interface Source {
  /** The folder below which all session files lie. */
  folder: string;
  /** How many levels of folders lie between it and a session file. */
  depth: number;
  isSessionName(name: string): boolean;
  /** Undefined when the records don't say in which folder the conversation worked. */
  describe(file: string, records: readonly JsonObject[]): Description | undefined;
  read(file: string): Promise<Conversation>;
}

/** The placeholder for a picture, which is not imported. */
const IMAGE = "[image]";

// The formats change from version to version, so a member of another shape counts as absent.

/** The value if it is a text that is not empty. */
export function filledText(value: unknown): string | undefined {
  return typeof value === "string" && value !== "" ? value : undefined;
}

/** The value if it is an object, else an empty one. */
export function objectOf(value: unknown): JsonObject {
  return isJsonObject(value) ? value : {};
}

/** When a record was written, in milliseconds since the Unix epoch. */
export function timeOf({ timestamp }: JsonObject): number | undefined {
  return Date.parse(filledText(timestamp) ?? "") || undefined;
}

/** The texts of a message's content, which is one text or a list of blocks. */
export function textsOf(content: unknown): string[] {
  if (!Array.isArray(content))
    return typeof content === "string" && content.trim() ? [content] : [];
  return content
    .map(objectOf)
    .flatMap(({ type, text }) =>
      filledText(type)?.endsWith("image") ? IMAGE : textsOf(filledText(text)),
    );
}

/** A text on one line, cut after so many characters. */
export function oneLine(text: string, length: number): string {
  const line = text.trimStart().slice(0, 8 * length);
  const characters = [...line.replace(/[\s\p{Cc}]+/gu, " ").trim()];
  if (characters.length <= length) return characters.join("");
  return `${characters.slice(0, length - 1).join("")}…`;
}

import { closeSync, fstatSync, ftruncateSync, openSync, readFileSync, writeSync } from "node:fs";
import type { Message, ToolCall, Usage } from "@earendil-works/pi-ai";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { ModelChoice, PendingPrompt } from "@kyr/agent-protocol/wire.ts";
import { isDiskFull } from "@kyr/node-kit/files.ts";
import { z } from "zod";

/**
 * A job's conversation on disk: a text file that only ever grows, one JSON record a line. A record
 * is written in one piece before it is emitted, so that a process killed at any moment loses
 * nothing that was shown as finished; at worst it leaves half a line, which the next start cuts
 * off.
 */

export type EntryKind = "pi.user" | "pi.assistant" | "pi.tool-result" | "tessary.notice";

/** One message of the transcript. Its id is its position in the file, from 1. */
export interface Entry {
  id: number;
  kind: EntryKind;
  message: Message;
}

/** An entry that has no place in a transcript yet. */
export type NewEntry = Omit<Entry, "id">;

const NO_TOKENS = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
/** The token usage of a reply that did not come from a provider. */
export const NO_USAGE: Usage = { ...NO_TOKENS, totalTokens: 0, cost: { ...NO_TOKENS, total: 0 } };

/** What the file says about the job itself, in its first line. */
export const jobRecordSchema = z.object({
  type: z.literal("task"),
  version: z.literal(1),
  jobId: z.string(),
  workdir: z.string(),
  title: z.string(),
  createdAt: z.number(),
  /** The conversation of another assistant that the job is a copy of. */
  importedFrom: z.object({ source: z.string(), sessionId: z.string() }).optional(),
});
export type JobRecord = z.infer<typeof jobRecordSchema>;

/** A reply in the conversation in which it was given. */
export interface Place {
  replyId: number;
  entries: readonly Entry[];
}

/** A tool call that has begun to change something, whether or not it finished. */
export interface Change extends Place {
  callId: string;
}

/** Names the provider of replies that another assistant gave, in a conversation that was imported. */
export const IMPORTED = "imported";

/** A summary of a conversation's older part, which the model gets instead of that part. */
export interface Summary {
  text: string;
  /** The first entry that the model still reads word for word. */
  keptFrom: number;
  madeAt: number;
  /** The model would not sum up all of that part, so this holds pieces of it. */
  isExcerpt?: true;
}

type SessionRecord =
  | JobRecord
  | { type: "entry"; kind: EntryKind; message: Message }
  /** A message that came while a reply was being written; it joins the transcript later. */
  | { type: "held"; key: number; kind: EntryKind; message: Message }
  | { type: "released"; key: number }
  /** A tool call of the last reply begins to change something. */
  | { type: "change"; callId: string }
  | { type: "model"; model: ModelChoice }
  | { type: "thinking"; level: string }
  /** The transcript goes on in a new conversation that ends before this entry. */
  | { type: "rewind"; before: number }
  | { type: "attach"; conversationId: number }
  | { type: "summary"; summary: Summary }
  | { type: "answered"; promptId: string; prompt: PendingPrompt };

/** How the records begin that add no entry to the transcript. */
const OTHER_RECORD = /^\{"type":"(?!entry"|released")\w+"/;

interface Conversation {
  entries: Entry[];
  summary: Summary | undefined;
}

export class SavedSession {
  job!: JobRecord;
  model: ModelChoice | undefined;
  thinkingLevel: string | undefined;
  /** The questions that the person has answered, by their ids. */
  readonly answered = new Map<string, PendingPrompt>();
  /** What the agent has changed in all conversations of the job, oldest first. */
  readonly changes: Change[] = [];
  /** The conversation in use; rewinding leaves it as it is and starts the next one. */
  conversationId = 1;

  readonly #conversations = new Map<number, Conversation>([
    [1, { entries: [], summary: undefined }],
  ]);
  #lastEntryId = 0;
  readonly #held = new Map<number, NewEntry>();
  #lastHeldKey = 0;
  readonly #file: number;
  /** Where the last whole record ends. */
  #length: number;

  private constructor(file: number, length: number) {
    this.#file = file;
    this.#length = length;
  }

  /** Starts the file of a new job; throws when there is one already. */
  static create(path: string, job: Omit<JobRecord, "type" | "version">): SavedSession {
    const session = new SavedSession(openSync(path, "ax", 0o600), 0);
    session.#record({ type: "task", version: 1, ...job });
    return session;
  }

  /** Reads a job's file and goes on writing it. */
  static open(path: string): SavedSession {
    // With many images in it, the file may be longer than a string can be.
    const bytes = readFileSync(path);
    const length = bytes.lastIndexOf("\n") + 1;
    const session = new SavedSession(openSync(path, "a"), length);
    if (length < bytes.length) ftruncateSync(session.#file, length);
    for (let start = 0, number = 1; start < length; number++) {
      const end = bytes.indexOf("\n", start);
      session.#read(bytes.toString("utf8", start, end), `${path}:${number}`);
      start = end + 1;
    }
    if (!session.job) throw new Error(`${path} is not a saved task`);
    try {
      for (const key of session.heldKeys) session.release(key);
    } catch (error) {
      // The job can be read all the same. The messages join it before anything is added.
      if (!isDiskFull((error as Error).cause)) throw error;
    }
    return session;
  }

  get entries(): readonly Entry[] {
    return this.#current.entries;
  }

  /** What another assistant replied, also where the person has gone back to before it. */
  get importedReplies(): Place[] {
    const { entries } = this.#conversations.get(1)!;
    return entries.flatMap(({ id, message }) =>
      message.role === "assistant" && message.provider === IMPORTED ? { replyId: id, entries } : [],
    );
  }

  get summary(): Summary | undefined {
    return this.#current.summary;
  }

  /** The keys of the messages that have no place in the transcript yet. */
  get heldKeys(): number[] {
    return [...this.#held.keys()];
  }

  get #current(): Conversation {
    return this.#conversations.get(this.conversationId)!;
  }

  append(kind: EntryKind, message: Message): Entry {
    this.#record({ type: "entry", kind, message });
    return this.entries.at(-1)!;
  }

  /**
   * Saves a message whose place in the transcript comes later; returns the key that releases it.
   */
  hold(kind: EntryKind, message: Message): number {
    this.#record({ type: "held", key: this.#lastHeldKey + 1, kind, message });
    return this.#lastHeldKey;
  }

  /** Puts a held message at the end of the transcript. */
  release(key: number): Entry {
    this.#record({ type: "released", key });
    return this.entries.at(-1)!;
  }

  /** Saves that a tool call is about to change something. */
  recordChange(callId: string): void {
    this.#record({ type: "change", callId });
  }

  setModel(model: ModelChoice): void {
    this.#record({ type: "model", model });
  }

  setThinkingLevel(level: string): void {
    this.#record({ type: "thinking", level });
  }

  /** Goes on in a new conversation from before this entry of the person. */
  rewind(entryId: number): void {
    const entry = this.entries.find((candidate) => candidate.id === entryId);
    if (entry?.kind !== "pi.user") {
      throw new Error(`entry ${entryId} is not a message of the person in this conversation`);
    }
    this.#record({ type: "rewind", before: entryId });
  }

  /** Takes up an earlier conversation again. */
  attach(conversationId: number): void {
    this.#requireConversation(conversationId);
    this.#record({ type: "attach", conversationId });
  }

  summarise(summary: Summary): void {
    this.#record({ type: "summary", summary });
  }

  recordAnswered(promptId: string, prompt: PendingPrompt): void {
    this.#record({ type: "answered", promptId, prompt });
  }

  close(): void {
    closeSync(this.#file);
  }

  #record(record: SessionRecord): void {
    const line = Buffer.from(`${JSON.stringify(record)}\n`);
    // Another process may have added a notice meanwhile.
    this.#length = fstatSync(this.#file).size;
    try {
      writeWhole(this.#file, line);
    } catch (error) {
      ftruncateSync(this.#file, this.#length);
      throw new Error(`The conversation could not be saved: ${describeError(error)}`, {
        cause: error,
      });
    }
    this.#apply(record);
  }

  /**
   * A damaged line is skipped, so that the rest of the job still loads. Later records name entries by
   * their ids, so a lost one uses up its own; a line that doesn't say what it was counts as one.
   */
  #read(line: string, where: string): void {
    try {
      this.#apply(JSON.parse(line));
    } catch (error) {
      if (!OTHER_RECORD.test(line)) this.#lastEntryId++;
      console.error(`${where} could not be read and was passed over: ${describeError(error)}`);
    }
  }

  #apply(record: SessionRecord): void {
    switch (record.type) {
      case "task":
        this.job = jobRecordSchema.parse(record);
        return;
      case "entry":
        this.#add(record);
        return;
      case "held":
        this.#held.set(record.key, record);
        this.#lastHeldKey = record.key;
        return;
      case "released":
        this.#add(this.#held.get(record.key)!);
        this.#held.delete(record.key);
        return;
      case "change":
        this.#addChange(record.callId);
        return;
      case "model":
        this.model = record.model;
        return;
      case "thinking":
        this.thinkingLevel = record.level;
        return;
      case "rewind":
        this.#startBefore(record.before);
        return;
      case "attach":
        this.#requireConversation(record.conversationId);
        this.conversationId = record.conversationId;
        return;
      case "summary":
        // Earlier versions saved a summary also when the model gave none, and forgot everything.
        if (record.summary.text.trim()) this.#current.summary = record.summary;
        return;
      case "answered":
        this.answered.set(record.promptId, record.prompt);
    }
  }

  #add({ kind, message }: NewEntry): void {
    this.#current.entries.push({ id: ++this.#lastEntryId, kind, message });
  }

  #addChange(callId: string): void {
    const { entries } = this;
    const reply = entries.findLast(({ message }) => callIn(message, callId));
    if (reply) this.changes.push({ callId, replyId: reply.id, entries });
  }

  #requireConversation(id: number): void {
    if (!this.#conversations.has(id)) throw new Error(`this task has no conversation ${id}`);
  }

  #startBefore(entryId: number): void {
    const { entries, summary } = this.#current;
    const next = this.#conversations.size + 1;
    this.#conversations.set(next, {
      entries: entries.filter((entry) => entry.id < entryId),
      summary: summary && summary.keptFrom <= entryId ? summary : undefined,
    });
    this.conversationId = next;
  }
}

/** The tool call of a reply that has this id. */
export function callIn(message: Message, callId: string): ToolCall | undefined {
  if (message.role !== "assistant") return undefined;
  return message.content.find((block) => block.type === "toolCall" && block.id === callId) as
    | ToolCall
    | undefined;
}

function writeWhole(file: number, bytes: Uint8Array): void {
  for (let written = 0; written < bytes.length; ) {
    written += writeSync(file, bytes, written);
  }
}

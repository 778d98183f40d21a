import type { Message } from "@earendil-works/pi-ai";
import { viewOps } from "@kyr/agent-protocol/view-patch.ts";
import type {
  Frame,
  JsonObject,
  WireEntry,
  WireMessage,
  WireView,
} from "@kyr/agent-protocol/wire.ts";
import { readableError } from "../model/provider-errors.ts";
import type { Entry } from "../session/saved-session.ts";

/** What goes on in a conversation besides its finished messages; the app shows it as it happens. */
export interface LiveState {
  /** Present while a turn runs. */
  run?: { startedAt: number };
  /** The reply being written. */
  generation?: {
    attempt: number;
    message?: Message;
    /** Why the last attempt failed; present while the next one is waited for. */
    retry?: { error: string };
  };
  /** The tools at work, with what they have printed so far. */
  tools?: { callId: string; output: string }[];
  /** Present while the older part of the conversation is being summarized. */
  compactions?: { reason: CompactionReason }[];
}

/**
 * Why the conversation is summarized: the model refused an overlong request, the person asked for
 * it, or the context is nearly full.
 */
export type CompactionReason = "overflow" | "manual" | "threshold";

/** The shortest time between two updates. Each makes the app go through the whole reply again. */
const UPDATE_INTERVAL_MS = 50;

/**
 * Sends the active conversation to the app: in full once, then only the changes. Pieces of a reply
 * that arrive shortly after one another are sent together.
 */
export class JobView {
  readonly #send: (frame: Frame) => void;
  #conversationId = 0;
  #entries: WireEntry[] = [];
  #live: LiveState = {};
  #shown = this.#view();
  #planned: NodeJS.Timeout | undefined;
  /** When the changes were last sent, by the monotonic clock. */
  #sentAt = Number.NEGATIVE_INFINITY;

  constructor(send: (frame: Frame) => void) {
    this.#send = send;
  }

  get live(): Readonly<LiveState> {
    return this.#live;
  }

  /** Shows a conversation whole. */
  open(conversationId: number, entries: readonly Entry[]): void {
    this.#conversationId = conversationId;
    // The view holds only entries added from now on; the app keeps the history.
    this.#entries = [];
    this.#shown = this.#view();
    const history = entries.map(wireEntry);
    this.#send({ type: "view", conversationId, value: this.#shown, history });
  }

  /** Shows a finished message, and in the same step what it changes in the live state. */
  add(entry: Entry, live: Partial<LiveState> = {}): void {
    this.#entries = [...this.#entries, wireEntry(entry)];
    this.#live = { ...this.#live, ...live };
    this.flush();
  }

  /** Changes the live state; a member that is set to undefined is removed. */
  update(live: Partial<LiveState>): void {
    this.#live = { ...this.#live, ...live };
    const wait = this.#sentAt + UPDATE_INTERVAL_MS - performance.now();
    this.#planned ??= setTimeout(() => this.flush(), Math.max(wait, 0));
  }

  /** Sends what has changed. */
  flush(): void {
    clearTimeout(this.#planned);
    this.#planned = undefined;
    this.#sentAt = performance.now();
    const next = this.#view();
    const ops = viewOps(this.#shown, next);
    if (ops.length === 0) return;
    this.#shown = next;
    this.#send({ type: "ops", conversationId: this.#conversationId, ops });
  }

  #view(): WireView {
    return {
      conversation: { id: this.#conversationId },
      entries: this.#entries,
      docs: { "pi.live": liveDocument(this.#live) },
    };
  }
}

/** Copies the live state for sending, because the model library keeps mutating the message. */
function liveDocument({ generation, ...rest }: LiveState): JsonObject {
  const shown = generation?.message
    ? { ...generation, message: wireMessage(generation.message) }
    : generation;
  return withoutUndefined({ ...rest, generation: shown && withoutUndefined(shown) });
}

function withoutUndefined(record: object): JsonObject {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));
}

function wireEntry({ id, kind, message }: Entry): WireEntry {
  return { id, kind, model: [wireMessage(message)] };
}

/** What the app needs of a message: no signatures, no token counts, no image data. */
function wireMessage(message: Message): WireMessage {
  const { role, timestamp } = message;
  const content = Array.isArray(message.content) ? message.content.map(wireBlock) : message.content;
  if (role === "assistant") {
    const { stopReason } = message;
    const errorMessage = message.errorMessage && readableError(message.errorMessage);
    return withoutUndefined({ role, content, timestamp, stopReason, errorMessage }) as WireMessage;
  }
  if (role === "toolResult") {
    return { role, content, timestamp, toolCallId: message.toolCallId, isError: message.isError };
  }
  return { role, content, timestamp };
}

type Block = Exclude<Message["content"], string>[number];

function wireBlock(block: Block): JsonObject {
  switch (block.type) {
    case "text":
      return { type: "text", text: block.text };
    case "thinking":
      return { type: "thinking", thinking: block.thinking };
    case "toolCall": {
      const { id, name } = block;
      return { type: "toolCall", id, name, arguments: block.arguments as JsonObject };
    }
    case "image":
      return { type: "image", mimeType: block.mimeType };
  }
}

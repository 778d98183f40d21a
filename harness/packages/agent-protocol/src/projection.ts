import type { ChatMessage, ChatPart, PendingUiRequest } from "./domain.ts";
import {
  stripViewerContext,
  UNSHOWN_NOTICE_TAGS,
  unframeDeskSelection,
  unframeNotice,
} from "./notice-frame.ts";
import {
  dedupeEntries,
  isJsonObject,
  type JsonObject,
  type JsonValue,
  MODEL_CALL_FAILED_MESSAGE,
  OUTPUT_LIMIT_REACHED_MESSAGE,
  type PendingPrompt,
  type PromptsDoc,
  type WireEntry,
  type WireMessage,
  type WireView,
} from "./wire.ts";

/**
 * Turns a conversation as the agent describes it into the chat that people see. The wire leaves the
 * members of messages and of the live record unchecked; one of another shape counts as absent.
 */

/** A chat message; a person's also names its transcript entry, to which a job can be rewound. */
export type ProjectedMessage = ChatMessage & { entryId?: number };

export interface ConversationProjection {
  messages: ProjectedMessage[];
  /** The questions that wait on the person, oldest first. */
  pendingRequests: PendingUiRequest[];
  /** What is delaying the agent: a retry, or a compaction. */
  notice?: string;
  state: "needs-input" | "working" | "error" | "idle";
  /** The first pending request, when the state is "needs-input". */
  pendingRequest?: PendingUiRequest;
  /** Why the last reply failed, when the state is "error". */
  error?: string;
}

export interface Conversation {
  view: WireView;
  /** All entries known so far, oldest first; they may overlap the view's. */
  history: WireEntry[];
  prompts?: PromptsDoc | undefined;
}

/** Builds new messages and parts, which the caller may change. */
export function projectConversation(conversation: Conversation): ConversationProjection {
  return createProjector()(conversation);
}

/**
 * Creates a projector for a conversation that is projected repeatedly as it grows. Unchanged
 * messages are the same objects as in the previous result, so don't modify them.
 */
export function createProjector(): (conversation: Conversation) => ConversationProjection {
  let settled: SettledChat | undefined;
  return (conversation) => {
    const live = liveRecordOf(conversation.view);
    if (!settled?.isOf(conversation, live)) {
      settled = new SettledChat(conversation, live, settled);
    }
    return withLiveRecord(settled, live);
  };
}

/** The document of a view that describes the running turn. */
const LIVE_DOC = "pi.live";

function liveRecordOf({ docs }: WireView): JsonObject {
  return (Object.hasOwn(docs, LIVE_DOC) && docs[LIVE_DOC]) || {};
}

function isRunning(live: JsonObject): boolean {
  return live.run !== undefined;
}

type ToolCallPart = Extract<ChatPart, { kind: "tool-call" }>;

/** The card of a prompt, with the tool call that waits on it. */
interface Card {
  toolCallId?: string | undefined;
  part: { kind: "permission"; request: PendingUiRequest; resolved: boolean };
}

/**
 * The messages that follow from the entries alone, without the live record. More entries can be
 * added.
 */
class Transcript {
  readonly #entries: WireEntry[] = [];
  /** Never mutated: earlier projections share them. */
  readonly messages: ProjectedMessage[] = [];
  /** The message that showed a tool call last. */
  readonly holders = new Map<string, number>();
  /** The message that showed it first, for the ids that have come again. */
  readonly #firstHolders = new Map<string, number>();
  replies = 0;
  /** The last reply, unless the person has written since. */
  lastReply: WireMessage | undefined;

  /** The transcript of these entries. An earlier one is continued if they begin with its own. */
  static of(entries: readonly WireEntry[], earlier = new Transcript()): Transcript {
    const goesOn = earlier.#entries.every((entry, place) => entry === entries[place]);
    const transcript = goesOn ? earlier : new Transcript();
    for (const entry of entries.slice(transcript.#entries.length)) transcript.#add(entry);
    return transcript;
  }

  firstHolderOf(toolCallId: string | undefined): number | undefined {
    if (toolCallId === undefined) return undefined;
    return this.#firstHolders.get(toolCallId) ?? this.holders.get(toolCallId);
  }

  #add(entry: WireEntry) {
    this.#entries.push(entry);
    if (entry.kind === "pi.user") this.lastReply = undefined;
    const message = entry.model?.[0];
    if (message === undefined) return;
    if (entry.kind === "pi.user" || entry.kind === "tessary.notice") {
      const shown = writtenMessage(entry, message);
      if (shown) this.messages.push(shown);
    } else if (entry.kind === "pi.assistant") {
      this.#addReply(message);
    } else if (entry.kind === "pi.tool-result" && message.role === "toolResult") {
      this.#addResult(message);
    }
  }

  #addReply(message: WireMessage) {
    const place = this.messages.length;
    const reply = replyMessage(message, this.replies++, false);
    for (const part of reply.parts) {
      if (part.kind !== "tool-call") continue;
      const earlier = this.holders.get(part.toolCallId);
      if (earlier !== undefined && !this.#firstHolders.has(part.toolCallId)) {
        this.#firstHolders.set(part.toolCallId, earlier);
      }
      this.holders.set(part.toolCallId, place);
    }
    const { stopReason } = message;
    if (stopReason === "error") reply.parts.push({ kind: "error", message: errorOf(message) });
    if (stopReason === "length") {
      reply.parts.push({ kind: "error", message: OUTPUT_LIMIT_REACHED_MESSAGE });
    }
    if (stopReason === "aborted") {
      failCalls(reply);
      reply.parts.push({ kind: "stopped" });
    }
    this.messages.push(reply);
    this.lastReply = message;
  }

  #addResult({ toolCallId, isError, content }: WireMessage) {
    const holder = typeof toolCallId === "string" ? this.holders.get(toolCallId) : undefined;
    if (holder === undefined) return;
    const result = resultText(content);
    this.messages[holder] = withRunningCall(this.messages[holder]!, toolCallId, {
      status: isError === true ? "error" : "ok",
      ...(result !== undefined && { result }),
    });
  }
}

/** The transcript with the cards of the prompts, as it stands without the live record. */
class SettledChat {
  readonly messages: ProjectedMessage[];
  readonly pendingRequests: PendingUiRequest[] = [];
  /** The cards that no message of this chat has a place for. */
  readonly unplacedCards: Card[] = [];
  readonly transcript: Transcript;

  readonly #conversation: Conversation;
  readonly #running: boolean;

  constructor(conversation: Conversation, live: JsonObject, previous?: SettledChat) {
    this.#conversation = conversation;
    this.#running = isRunning(live);
    const entries = dedupeEntries([...conversation.history, ...conversation.view.entries]);
    const superseded = supersededAttempts(entries, this.#running);
    const shown = entries.filter((entry) => !superseded.has(entry));
    this.transcript = Transcript.of(shown, previous?.transcript);
    this.messages = [...this.transcript.messages];
    if (!this.#running) this.#failUnfinishedCalls();
    this.#placeCards();
  }

  /** Whether this settled chat is still valid for the given conversation. */
  isOf({ view, history, prompts }: Conversation, live: JsonObject): boolean {
    const own = this.#conversation;
    return (
      own.view.entries === view.entries &&
      own.history === history &&
      own.prompts === prompts &&
      this.#running === isRunning(live)
    );
  }

  /** Why the conversation ended in failure, if it did. */
  get failure(): string | undefined {
    const { lastReply } = this.transcript;
    if (this.#running || lastReply?.stopReason !== "error") return undefined;
    return errorOf(lastReply);
  }

  #failUnfinishedCalls() {
    for (const [toolCallId, holder] of this.transcript.holders) {
      this.messages[holder] = withRunningCall(this.messages[holder]!, toolCallId, UNFINISHED_CALL);
    }
  }

  #placeCards() {
    const { pending = {}, resolved = {} } = this.#conversation.prompts ?? {};
    const cards = [...cardsOf(resolved, true), ...cardsOf(pending, false)];
    for (const card of cards) {
      if (!card.part.resolved) this.pendingRequests.push(card.part.request);
      const holder = this.transcript.firstHolderOf(card.toolCallId);
      if (holder === undefined) this.unplacedCards.push(card);
      else this.messages[holder] = withCard(this.messages[holder]!, card);
    }
  }
}

const UNFINISHED_CALL = { status: "error", result: "The tool call did not complete." } as const;

function isCall(part: ChatPart, toolCallId: unknown): part is ToolCallPart {
  return part.kind === "tool-call" && part.toolCallId === toolCallId;
}

/**
 * Failed attempts of the model that a later attempt of the same turn replaces. While a turn runs,
 * its last attempt is about to be replaced too.
 */
function supersededAttempts(entries: readonly WireEntry[], running: boolean): Set<WireEntry> {
  const superseded = new Set<WireEntry>();
  let replaced = running;
  for (const entry of entries.toReversed()) {
    if (entry.kind === "pi.user") replaced = false;
    if (entry.kind !== "pi.assistant") continue;
    if (replaced && entry.model?.[0]?.stopReason === "error") superseded.add(entry);
    replaced = true;
  }
  return superseded;
}

/** What the person or the application wrote; nothing for a notice that the chat doesn't show. */
function writtenMessage(entry: WireEntry, message: WireMessage): ProjectedMessage | undefined {
  const written = unframeDeskSelection(stripViewerContext(textOfContent(message.content)));
  const notice = unframeNotice(written.text);
  if (notice && UNSHOWN_NOTICE_TAGS.has(notice.tag)) return undefined;
  const createdAt = timeOf(message);
  const parts: ChatPart[] = [{ kind: "text", text: notice?.text ?? written.text }];
  if (notice || entry.kind === "tessary.notice") {
    return { id: `note:${entry.id}`, role: "system", parts, createdAt };
  }
  return {
    id: `user:${entry.id}`,
    role: "user",
    parts,
    createdAt,
    entryId: entry.id,
    ...(written.selection.length > 0 && { selection: written.selection }),
  };
}

function replyMessage(message: WireMessage, ordinal: number, streaming: boolean): ProjectedMessage {
  return {
    id: `assistant:${ordinal}`,
    role: "assistant",
    parts: assistantParts(message, streaming),
    createdAt: timeOf(message),
  };
}

function assistantParts({ content }: WireMessage, streaming: boolean): ChatPart[] {
  const parts: ChatPart[] = [];
  if (!Array.isArray(content)) return parts;
  for (const block of content) {
    const isGrowing = streaming && block === content.at(-1);
    const part = isJsonObject(block) && partOfBlock(block, isGrowing);
    if (part) parts.push(part);
  }
  return parts;
}

function partOfBlock(block: JsonObject, isGrowing: boolean): ChatPart | undefined {
  const { type, text, thinking, id, name, arguments: args } = block;
  if (type === "text" && typeof text === "string") {
    return isGrowing ? { kind: "text", text, streaming: true } : { kind: "text", text };
  }
  if (type === "thinking" && typeof thinking === "string") {
    return { kind: "thinking", text: thinking };
  }
  if (type === "toolCall" && typeof id === "string" && typeof name === "string") {
    const call = { kind: "tool-call", toolCallId: id, toolName: name, status: "running" } as const;
    return args === undefined ? call : { ...call, args };
  }
  return undefined;
}

function timeOf({ timestamp }: WireMessage): number {
  return typeof timestamp === "number" ? timestamp : 0;
}

function errorOf({ errorMessage }: WireMessage): string {
  return typeof errorMessage === "string" ? shortened(errorMessage) : MODEL_CALL_FAILED_MESSAGE;
}

/** In characters. A server may answer with a whole page, which would take the window seconds to show. */
const LONGEST_ERROR = 5000;

function shortened(error: string): string {
  return error.length > LONGEST_ERROR ? `${error.slice(0, LONGEST_ERROR)}…` : error;
}

/** The text of a message's content, without its other blocks. */
function textOfContent(content: unknown): string {
  return joinedText(content, () => "");
}

/** The text of a tool's result, with a word for each image; nothing for an empty one. */
function resultText(content: unknown): string | undefined {
  const text = joinedText(content, ({ type, mimeType }) => {
    if (type !== "image") return "";
    return typeof mimeType === "string" ? `[image: ${mimeType}]` : "[image]";
  });
  return text || undefined;
}

function joinedText(content: unknown, textOfOther: (block: JsonObject) => string): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  let joined = "";
  for (const block of content) {
    if (!isJsonObject(block)) continue;
    const { type, text } = block;
    joined += type === "text" && typeof text === "string" ? text : textOfOther(block);
  }
  return joined;
}

function blocksOf(content: unknown): JsonObject[] {
  return Array.isArray(content) ? content.filter(isJsonObject) : [];
}

function cardsOf(prompts: Record<string, PendingPrompt>, resolved: boolean): Card[] {
  return inOrder(prompts).map(([id, prompt]) => ({
    toolCallId: prompt.toolCallId,
    part: { kind: "permission", request: toRequest(id, prompt), resolved },
  }));
}

function inOrder(prompts: Record<string, PendingPrompt>): [string, PendingPrompt][] {
  return Object.entries(prompts).sort(([, a], [, b]) => a.createdAt - b.createdAt);
}

function toRequest(id: string, prompt: PendingPrompt): PendingUiRequest {
  const { toolCallId: _, createdAt: __, ...question } = prompt;
  return { id, ...question };
}

function withCard(message: ProjectedMessage, card: Card): ProjectedMessage {
  const parts = [...message.parts];
  placeBehindCall(parts, card);
  return { ...message, parts };
}

/** Puts a card behind its tool call and the cards that the call already has. */
function placeBehindCall(parts: ChatPart[], { toolCallId, part }: Card): boolean {
  const call = parts.findIndex((other) => isCall(other, toolCallId));
  if (call < 0) return false;
  let place = call + 1;
  while (parts[place]?.kind === "permission") place++;
  parts.splice(place, 0, part);
  return true;
}

/** The whole chat: the settled one plus the streaming reply and the running tools. */
function withLiveRecord(settled: SettledChat, live: JsonObject): ConversationProjection {
  const messages = [...settled.messages];
  const reply = streamingReply(settled, live);
  if (reply) messages.push(reply);
  for (const [callId, output] of toolOutputs(live)) {
    const holder = reply?.parts.some((part) => isCall(part, callId))
      ? messages.length - 1
      : settled.transcript.holders.get(callId);
    if (holder === undefined) continue;
    messages[holder] = withRunningCall(messages[holder]!, callId, { result: output });
  }
  if (settled.unplacedCards.length > 0) addCards(messages, settled.unplacedCards);
  const notice = liveNotice(live);
  return {
    messages,
    pendingRequests: settled.pendingRequests,
    ...(notice !== undefined && { notice }),
    ...stateOf(settled, live),
  };
}

function streamingReply(settled: SettledChat, live: JsonObject): ProjectedMessage | undefined {
  const message = isJsonObject(live.generation) ? live.generation.message : undefined;
  if (!isJsonObject(message)) return undefined;
  const reply = replyMessage({ role: "assistant", ...message }, settled.transcript.replies, true);
  if (!isRunning(live)) failCalls(reply);
  return reply;
}

function failCalls({ parts }: ProjectedMessage) {
  for (const part of parts) if (part.kind === "tool-call") Object.assign(part, UNFINISHED_CALL);
}

/** What the running tools have printed so far, by the ids of their calls. */
function toolOutputs({ tools }: JsonObject): Map<string, string> {
  const outputs = new Map<string, string>();
  for (const { callId, output } of blocksOf(tools)) {
    if (typeof callId === "string" && typeof output === "string" && output !== "") {
      outputs.set(callId, output);
    }
  }
  return outputs;
}

/**
 * The message with this change to a call, if the call is still running. Of several with the same id, which
 * some servers give, the first one: results come in the order of the calls.
 */
function withRunningCall(
  message: ProjectedMessage,
  callId: unknown,
  change: Partial<ToolCallPart>,
): ProjectedMessage {
  const place = message.parts.findIndex(
    (part) => isCall(part, callId) && part.status === "running",
  );
  if (place < 0) return message;
  const call = { ...(message.parts[place] as ToolCallPart), ...change };
  return { ...message, parts: message.parts.with(place, call) };
}

/** Shows cards that the settled messages have no place for: in the last reply, or behind it. */
function addCards(messages: ProjectedMessage[], cards: readonly Card[]) {
  const shown = messages.pop();
  let last = shown && { ...shown, parts: [...shown.parts] };
  if (last) messages.push(last);
  for (const card of cards) {
    if (last && placeBehindCall(last.parts, card)) continue;
    if (card.part.resolved) continue;
    if (last?.role !== "assistant") {
      const id = `prompts:${card.part.request.id}`;
      last = { id, role: "assistant", parts: [], createdAt: 0 };
      messages.push(last);
    }
    last.parts.push(card.part);
  }
}

function liveNotice({ generation, compactions }: JsonObject): string | undefined {
  if (isJsonObject(generation) && isJsonObject(generation.retry)) {
    const { attempt, retry } = generation;
    return `Retrying after an error — attempt ${attempt}. ${shortened(String(retry.error))}`;
  }
  const [compaction] = blocksOf(compactions);
  return compaction && compactionNotice(compaction.reason);
}

function compactionNotice(reason: JsonValue | undefined): string {
  const notice = "Compacting the conversation to free up context";
  if (reason === "overflow") return `${notice} — the context is full`;
  return reason === "manual" ? `${notice}, as requested` : `${notice}…`;
}

function stateOf(
  { pendingRequests, failure }: SettledChat,
  live: JsonObject,
): Pick<ConversationProjection, "state" | "pendingRequest" | "error"> {
  const [pendingRequest] = pendingRequests;
  if (pendingRequest) return { state: "needs-input", pendingRequest };
  if (isRunning(live)) return { state: "working" };
  return failure === undefined ? { state: "idle" } : { state: "error", error: failure };
}

/** The text of a message, for copying or editing. */
export function textOfChatMessage({ parts }: ChatMessage): string {
  return parts.map((part) => (part.kind === "text" ? part.text : "")).join("");
}

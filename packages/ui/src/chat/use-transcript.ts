import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import type { ChatMessage, ChatPart } from "@kyr/desktop-protocol/records.ts";
import { HandlerSet } from "@kyr/node-kit/handler-set.ts";
import { useEffect, useState, useSyncExternalStore } from "react";

/**
 * The chat of the one job that a page follows. The main process broadcasts the changes of all jobs
 * to every page, so each change names its job, and those of other jobs are dropped. The functions
 * are stable for the life of the page; the record changes identity exactly when the messages
 * change.
 */
export interface TranscriptStore {
  /** Never changed in place. */
  readonly messages: readonly ChatMessage[];
  /** Adds a message at the end, unless it is there already. */
  append(forAgent: string, message: ChatMessage): void;
  /** Replaces the parts of a message that is there. */
  update(forAgent: string, messageId: string, parts: ChatPart[]): void;
  /** Merges in the whole list that the main process had a moment ago. */
  reconcile(forAgent: string, fetched: readonly ChatMessage[]): void;
  /** Puts another list in place of the present one. */
  replace(forAgent: string, messages: readonly ChatMessage[]): void;
  /**
   * Switches to another job, or to none, immediately. Call it together with the change of the
   * selection, so that events of the new job that arrive before the next render are kept.
   */
  follow(nextAgentId: string | undefined): void;
}

/** Follows a job. The list starts empty; its owner passes the job's events on to it. */
export function useTranscript(agentId: string | undefined): TranscriptStore {
  const [transcript] = useState(() => new Transcript(agentId));
  transcript.give(agentId);
  return useSyncExternalStore(transcript.subscribe, transcript.read);
}

/**
 * Follows a job, fetching its messages and applying whole-transcript events. The owner passes on
 * new and changed messages.
 */
export function useSeededTranscript(
  ipc: Pick<DesktopClient, "getChat" | "on">,
  agentId: string | undefined,
): TranscriptStore {
  const transcript = useTranscript(agentId);
  const { reconcile, replace } = transcript;

  useEffect(() => followTranscriptEvents(ipc, { reconcile, replace }), [ipc, reconcile, replace]);
  useEffect(() => seedTranscript(ipc, agentId, { reconcile }), [ipc, agentId, reconcile]);
  return transcript;
}

/**
 * Subscribes to the events that carry a whole transcript. Returns the function that unsubscribes.
 */
export function followTranscriptEvents(
  ipc: Pick<DesktopClient, "on">,
  { reconcile, replace }: Pick<TranscriptStore, "reconcile" | "replace">,
): () => void {
  return ipc.on((event) => {
    if (event.type === "chat-seeded") reconcile(event.agentId, event.messages);
    if (event.type === "chat-rewound") replace(event.agentId, event.messages);
  });
}

/** Fetches the messages that a job has so far. */
export function seedTranscript(
  ipc: Pick<DesktopClient, "getChat">,
  agentId: string | undefined,
  { reconcile }: Pick<TranscriptStore, "reconcile">,
): void {
  if (agentId === undefined) return;
  ipc.getChat(agentId).then(
    (messages) => reconcile(agentId, messages),
    // Later events of the job are still shown.
    () => {},
  );
}

/**
 * Merges the messages that arrived meanwhile into the fetched list, each behind the last one that is
 * not younger. The fetched ones keep their order, which their times need not have: a clock can be
 * set back. For a message in both lists, the fetched version wins.
 */
export function reconcileChatMessages(
  fetched: readonly ChatMessage[],
  live: readonly ChatMessage[],
): ChatMessage[] {
  const fetchedIds = new Set(fetched.map(({ id }) => id));
  const times = withTimes(fetched);
  const liveOnly = withTimes(live).filter(({ message }) => !fetchedIds.has(message.id));
  const placed = Map.groupBy(liveOnly, ({ time }) =>
    times.findLastIndex((earlier) => earlier.time <= time),
  );
  const placedBehind = (index: number) => (placed.get(index) ?? []).map(({ message }) => message);
  return [
    ...placedBehind(-1),
    ...fetched.flatMap((message, index) => [message, ...placedBehind(index)]),
  ];
}

/** A message without a timestamp, such as an open question, takes that of the message before it. */
function withTimes(messages: readonly ChatMessage[]) {
  let time = 0;
  return messages.map((message) => {
    time = message.createdAt || time;
    return { message, time };
  });
}

const NO_MESSAGES: readonly ChatMessage[] = [];

/** An agent may take many steps a second, and drawing each would leave no time for the person's clicks. */
const STEP_PAUSE_MS = 50;

/** The state behind the hooks. A page that keeps its transcript outside React holds one itself. */
export class Transcript {
  /** The job whose changes count. */
  #followed: string | undefined;
  /** The job that the page asked for in its last render. */
  #given: string | undefined;
  #store: TranscriptStore;
  readonly #listeners = new HandlerSet<[]>();
  /** Runs for a moment after each step that was announced. */
  #stepPause: { hasNews: boolean } | undefined;

  constructor(agentId: string | undefined) {
    this.#followed = agentId;
    this.#given = agentId;
    this.#store = {
      messages: NO_MESSAGES,
      append: (forAgent, message) =>
        this.#change(
          forAgent,
          (messages) =>
            messages.some(({ id }) => id === message.id) ? messages : [...messages, message],
          message.parts,
        ),
      update: (forAgent, messageId, parts) =>
        this.#change(
          forAgent,
          (messages) =>
            messages.some(({ id }) => id === messageId)
              ? messages.map((message) =>
                  message.id === messageId ? { ...message, parts } : message,
                )
              : messages,
          parts,
        ),
      reconcile: (forAgent, fetched) =>
        this.#change(forAgent, (messages) => reconcileChatMessages(fetched, messages)),
      replace: (forAgent, messages) => this.#change(forAgent, () => messages),
      follow: (nextAgentId) => {
        if (this.#turnTo(nextAgentId)) this.#emit();
      },
    };
  }

  /** Takes the job of the present render. One that is followed already keeps its list. */
  give(agentId: string | undefined): void {
    if (agentId === this.#given) return;
    this.#given = agentId;
    this.#turnTo(agentId);
  }

  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  readonly read = (): TranscriptStore => this.#store;

  #turnTo(agentId: string | undefined): boolean {
    if (agentId === this.#followed) return false;
    this.#followed = agentId;
    return this.#show(NO_MESSAGES);
  }

  #change(
    forAgent: string,
    next: (messages: readonly ChatMessage[]) => readonly ChatMessage[],
    changedParts?: readonly ChatPart[],
  ): void {
    if (forAgent !== this.#followed || !this.#show(next(this.#store.messages))) return;
    if (changedParts?.at(-1)?.kind === "tool-call") this.#emitStep();
    else this.#emit();
  }

  /** Returns whether the list changed. */
  #show(messages: readonly ChatMessage[]): boolean {
    if (messages === this.#store.messages) return false;
    this.#store = { ...this.#store, messages };
    return true;
  }

  #emit(): void {
    this.#listeners.call();
  }

  /** Announces a step at once, and those that follow within the pause together at its end. */
  #emitStep(): void {
    if (this.#stepPause) {
      this.#stepPause.hasNews = true;
      return;
    }
    const pause = { hasNews: false };
    this.#stepPause = pause;
    setTimeout(() => {
      this.#stepPause = undefined;
      if (pause.hasNews) this.#emitStep();
    }, STEP_PAUSE_MS);
    this.#emit();
  }
}

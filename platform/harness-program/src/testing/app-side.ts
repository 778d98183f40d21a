/*
 * Plays the app's side of the protocol for tests. Lines given to `receiveLine` become frames,
 * which update the stored views and prompts and then wake whoever waits in `until`. Requests go
 * out through the `write` function and wait the same way for the response with their id. A
 * conversation's view has to arrive before its ops, and before the chat is read.
 */
import {
  type ConversationProjection,
  projectConversation,
} from "@kyr/agent-protocol/projection.ts";
import { applyViewOps } from "@kyr/agent-protocol/view-patch.ts";
import {
  type Frame,
  type FrameOf,
  type PromptsDoc,
  parseFrame,
  type WireEntry,
  type WireRequest,
  type WireView,
} from "@kyr/agent-protocol/wire.ts";
import { UNSEEN } from "./scripted-model.ts";

/**
 * Goes through the union one request at a time, since a plain `Omit` on a union keeps only the
 * fields that all its members share.
 */
type RequestBody = WireRequest extends infer Request
  ? Request extends { id: string }
    ? Omit<Request, "id">
    : never
  : never;

/** The app's end of the protocol: sends requests, and sees the conversation as people do. */
export class AppSide {
  /**
   * Never trimmed, so a response that arrives before anyone looks for it is still found.
   */
  readonly frames: Frame[] = [];
  readonly #write: (line: string) => void;
  readonly #views = new Map<number, { view: WireView; history: WireEntry[] }>();
  readonly #watchers = new Set<() => void>();
  #activeConversation = 0;
  #prompts: PromptsDoc | undefined;
  #lastRequest = 0;

  constructor(write: (line: string) => void) {
    this.#write = write;
  }

  receiveLine(line: string): void {
    const frame = parseFrame(line);
    if (frame.type === "unhandled") throw new Error(`unknown frame: ${line}`);
    this.frames.push(frame);
    // The state is updated before the watchers run, because they read it through getters such as
    // `chat`.
    this.#apply(frame);
    for (const watcher of this.#watchers) watcher();
  }

  #apply(frame: Frame): void {
    if (frame.type === "hello") this.#activeConversation = frame.conversationId;
    if (frame.type === "view") {
      this.#views.set(frame.conversationId, { view: frame.value, history: frame.history });
    }
    if (frame.type === "ops") {
      const known = this.#views.get(frame.conversationId)!;
      // Ops change only the view; the history stays as the last view frame gave it.
      this.#views.set(frame.conversationId, {
        ...known,
        view: applyViewOps(known.view, frame.ops),
      });
    }
    if (frame.type !== "doc") return;
    if (frame.kind === "tessary.prompts") this.#prompts = frame.value;
    else this.#activeConversation = frame.value.activeConversationId ?? 0;
  }

  /** Whether a turn is running. Cheaper to ask than the whole chat, which grows. */
  get isWorking(): boolean {
    const live = this.#views.get(this.#activeConversation)!.view.docs["pi.live"];
    return typeof live === "object" && live !== null && "run" in live;
  }

  /** The ids of the questions that wait for an answer. */
  get questions(): string[] {
    return Object.keys(this.#prompts?.pending ?? {});
  }

  get chat(): ConversationProjection {
    const { view, history } = this.#views.get(this.#activeConversation)!;
    return projectConversation({ view, history, ...(this.#prompts && { prompts: this.#prompts }) });
  }

  /** The chat as plain text, a line for each part that can be seen. */
  get transcript(): string[] {
    return this.chat.messages.flatMap(({ role, parts }) =>
      parts.flatMap((part) => {
        if (part.kind === "text" && part.text === UNSEEN) return [];
        // A call without a result still leaves a space after its status.
        if (part.kind === "tool-call")
          return `${part.toolName}: ${part.status} ${part.result ?? ""}`;
        if (part.kind === "permission") return `asks: ${part.request.title}`;
        if (part.kind === "error") return `error: ${part.message}`;
        return part.kind === "stopped" ? "stopped" : `${role}: ${part.text}`;
      }),
    );
  }

  /** Resolves with the response's data; fails with its error. */
  async request(body: RequestBody): Promise<unknown> {
    const id = String(++this.#lastRequest);
    this.#write(`${JSON.stringify({ id, ...body })}\n`);
    // Matching by id lets several requests be open at once, answered in any order.
    const isAnswer = (frame: Frame) => frame.type === "response" && frame.id === id;
    const response = await this.until(() => this.frames.find(isAnswer) as FrameOf<"response">);
    if (!response.ok) throw new Error(response.error);
    return response.data;
  }

  /** Resolves once the function gives something, looking again after each frame. */
  until<T>(find: () => T | undefined | false): Promise<T> {
    const { promise, resolve, reject } = Promise.withResolvers<T>();
    const look = () => {
      const found = find();
      // Only `undefined` and `false` mean "not yet"; 0 or an empty string resolves the promise.
      if (found === undefined || found === false) return;
      this.#watchers.delete(look);
      clearTimeout(timer);
      resolve(found);
    };
    const timer = setTimeout(() => {
      this.#watchers.delete(look);
      reject(new Error(`nothing came. Last frames:\n${this.#lastFrames()}`));
    }, 30_000);
    this.#watchers.add(look);
    // Looks at once, as the awaited thing may already be there and no further frame may come. This
    // has to follow the timer's declaration, which `look` uses when it succeeds.
    look();
    return promise;
  }

  #lastFrames(): string {
    return this.frames
      .slice(-5)
      .map((frame) => JSON.stringify(frame).slice(0, 500))
      .join("\n");
  }

  /** Sends a prompt and waits until the agent has finished its turn. */
  async ask(text: string): Promise<string[]> {
    const before = this.chat.messages.length;
    await this.request({ type: "prompt", text });
    // The state alone won't do, as it may not be "working" yet just after the request. With 2
    // messages before, this waits for at least 3 and for the turn to end. The result is the whole
    // transcript, not just the new part.
    await this.until(() => this.chat.messages.length > before && this.chat.state !== "working");
    return this.transcript;
  }
}

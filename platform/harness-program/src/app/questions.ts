/*
 * Holds questions until a person answers them, and hands each answer to the caller that waits for
 * it. `ask` files a question under a new id, publishes and waits; `answer`, `dismiss` or an
 * aborted signal ends the wait through `#settle`, which moves the question from pending to
 * answered. Both steps publish the whole state, not just the change.
 */
import { randomUUID } from "node:crypto";
import type { Answer, PendingPrompt, PromptsDoc } from "@kyr/agent-protocol/wire.ts";

export type Question = Omit<PendingPrompt, "createdAt">;

/** The questions that wait on the person, and those that were answered. */
export class Questions {
  readonly #publish: (doc: PromptsDoc) => void;
  readonly #recordAnswered: (id: string, question: PendingPrompt) => void;
  readonly #answered: Map<string, PendingPrompt>;
  readonly #pending = new Map<
    string,
    { question: PendingPrompt; settle: (answer: Answer) => void }
  >();

  constructor(options: {
    publish: (doc: PromptsDoc) => void;
    answered: Iterable<[string, PendingPrompt]>;
    recordAnswered: (id: string, question: PendingPrompt) => void;
  }) {
    this.#publish = options.publish;
    this.#recordAnswered = options.recordAnswered;
    this.#answered = new Map(options.answered);
  }

  /** Puts the question to the person. When the turn is stopped, it counts as cancelled. */
  async ask(question: Question, signal?: AbortSignal): Promise<Answer> {
    // A signal that has already fired would not call a listener added now, and the question would
    // stay open.
    if (signal?.aborted) return { cancelled: true };
    const id = randomUUID();
    const { promise, resolve } = Promise.withResolvers<Answer>();
    const cancel = () => this.#settle(id, { cancelled: true });
    this.#pending.set(id, { question: { ...question, createdAt: Date.now() }, settle: resolve });
    signal?.addEventListener("abort", cancel, { once: true });
    this.publish();
    try {
      return await promise;
    } finally {
      // The signal may outlive the question, so an answered one must not leave its listener
      // behind.
      signal?.removeEventListener("abort", cancel);
    }
  }

  answer(id: string, answer: Answer): void {
    if (!this.#pending.has(id)) throw new Error(`no question ${id} is waiting for an answer`);
    this.#settle(id, answer);
  }

  /** Leaves all waiting questions without an answer. */
  dismiss(): void {
    for (const id of [...this.#pending.keys()]) this.#settle(id, { cancelled: true });
  }

  publish(): void {
    const pending = Array.from(this.#pending, ([id, { question }]) => [id, question] as const);
    this.#publish({
      pending: Object.fromEntries(pending),
      resolved: Object.fromEntries(this.#answered),
    });
  }

  #settle(id: string, answer: Answer): void {
    const waiting = this.#pending.get(id);
    if (!waiting) return;
    // Recorded first: if this throws, the question is still pending. Cancelled questions are
    // recorded, too.
    this.#recordAnswered(id, waiting.question);
    this.#pending.delete(id);
    this.#answered.set(id, waiting.question);
    this.publish();
    waiting.settle(answer);
  }
}

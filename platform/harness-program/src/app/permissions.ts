import type { Questions } from "./questions.ts";

/** What a confined task wants to do, and the tool call that wants it. */
export interface Request {
  /** Names what is allowed; the person is asked once for each. */
  key: string;
  /** The question, and what follows from allowing it. */
  title: string;
  message: string;
  call: { id: string; signal: AbortSignal };
}

/** What the person has allowed a confined task. Without questions, everything is allowed. */
export class Permissions {
  readonly #questions: Questions | undefined;
  readonly #answers = new Map<string, Promise<boolean>>();

  constructor(questions?: Questions) {
    this.#questions = questions;
  }

  /** Resolves once the person has allowed it, now or before; throws when they did not. */
  async require({ key, title, message, call }: Request): Promise<void> {
    const questions = this.#questions;
    if (!questions) return;
    const ask = async () => {
      const question = { method: "confirm" as const, title, message, toolCallId: call.id };
      const answer = await questions.ask(question, call.signal);
      return "confirmed" in answer && answer.confirmed;
    };
    // Calls that run at the same time share one question.
    if (await this.#answers.getOrInsertComputed(key, ask)) return;
    this.#answers.delete(key);
    throw new Error("The person did not allow this.");
  }
}

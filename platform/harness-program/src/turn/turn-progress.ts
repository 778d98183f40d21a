import type { AssistantMessage, ToolResultMessage } from "@earendil-works/pi-ai";
import { type cutPartOf, isAnswer } from "../model/steps.ts";
import type { Summary } from "../session/saved-session.ts";

/**
 * How often each of these may happen before the model gives something new: an answer, or a tool call that
 * has not succeeded in this turn before. Otherwise a turn could go round, and cost money, without an end.
 */
const MAX_SETBACKS = { summaries: 12, cutCalls: 2, silences: 1, refusedPictures: 3, repeats: 100 };

type Setback = keyof typeof MAX_SETBACKS;

/** What counts for one turn only. */
export class TurnProgress {
  /** The model thought until its output limit, so it goes on without thoughts. */
  thinksTooLong = false;
  /** The model gave no summary, so it is only asked for another one in need. */
  givesNoSummary = false;
  /**
   * Stands in for a summary that the provider refused. It is saved once the model has answered with it: a
   * provider that refuses everything at the moment must not cost the conversation its older part.
   */
  excerpt: Summary | undefined;
  /** The tool calls that have succeeded. */
  readonly #calls = new Set<string>();
  readonly #setbacks = new Map<Setback, number>();

  /** Counts a setback. Returns whether there were too many of its kind. */
  setBack(kind: Setback): boolean {
    this.#setbacks.set(kind, (this.#setbacks.get(kind) ?? 0) + 1);
    return this.#hasTooMany(kind);
  }

  forgetSetbacks(): void {
    this.#setbacks.clear();
  }

  /** Notes a reply, and what the output limit cut off of it. */
  noteReply(reply: AssistantMessage, cut: ReturnType<typeof cutPartOf>): void {
    if (cut === "thoughts") this.thinksTooLong = true;
    if (cut === "call") this.setBack("cutCalls");
    else if (isAnswer(reply)) this.forgetSetbacks();
    else this.setBack("repeats");
  }

  /** Notes the result of a tool call of this reply. */
  noteResult({ toolCallId, isError }: ToolResultMessage, reply: AssistantMessage | undefined) {
    if (isError) return;
    const { size } = this.#calls;
    for (const block of reply?.content ?? []) {
      if (block.type !== "toolCall" || block.id !== toolCallId) continue;
      this.#calls.add(JSON.stringify([block.name, block.arguments]));
    }
    if (this.#calls.size > size) this.forgetSetbacks();
  }

  /** Throws when the model goes round, so that it isn't asked again. */
  requireHeadway(): void {
    if (this.#hasTooMany("cutCalls")) {
      throw new Error(
        "The model tried to write more at once than it can, again and again. Ask for it in smaller parts, or choose another model.",
      );
    }
    if (this.#hasTooMany("repeats")) {
      throw new Error(
        `The model got no further in its last ${MAX_SETBACKS.repeats} steps, so it was stopped. Tell it how to go on, or choose another model.`,
      );
    }
  }

  #hasTooMany(kind: Setback): boolean {
    return (this.#setbacks.get(kind) ?? 0) > MAX_SETBACKS[kind];
  }
}

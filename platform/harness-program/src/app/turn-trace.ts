import type { AssistantMessage, Message, ToolResultMessage } from "@earendil-works/pi-ai";
import { contentText } from "@earendil-works/pi-ai";
import {
  endLabelledTrace,
  type Trace,
  type TraceOutcome,
} from "@kyr/harness/observability/labelled-trace.ts";
import { redactForTrace } from "@kyr/harness/observability/redact.ts";
import { reportDiagnostic } from "./diagnostics.ts";

/** The trace of one turn, with an observation for each model request and each tool call. */
export class TurnTrace {
  readonly #trace: Trace;
  readonly #isShared: () => boolean;
  readonly #flush: () => void;
  /** Messages that the next model request is the first to include. */
  #newMessages: Message["content"][] = [];
  #endRequest: ((reply?: AssistantMessage) => void) | undefined;
  readonly #endToolCalls = new Map<string, (result?: ToolResultMessage) => void>();
  #outcome: TraceOutcome = {};
  #isWithdrawn = false;

  constructor(trace: Trace, isShared: () => boolean, flush: () => void) {
    this.#trace = trace;
    this.#isShared = isShared;
    this.#flush = flush;
    reportDiagnostic({ kind: "trace-start", traceId: trace.traceId });
  }

  /** Starts the observation of a model request. */
  startRequest(model: string): void {
    if (!this.#isRecording()) return;
    const input = redactForTrace(this.#newMessages.splice(0));
    const request = this.#trace.startObservation(
      "model",
      { model, input },
      { asType: "generation" },
    );
    this.#endRequest = (reply) => {
      this.#endRequest = undefined;
      if (reply) {
        const usageDetails = { input: reply.usage.input, output: reply.usage.output };
        request.update({ output: redactForTrace(reply.content), usageDetails });
      }
      if (reply?.stopReason === "error") request.update({ level: "ERROR" });
      request.end();
    };
  }

  /** Takes each message that the turn adds to the conversation. */
  record(message: Message): void {
    if (!this.#isRecording()) return;
    if (message.role === "assistant") this.#recordReply(message);
    else if (message.role === "toolResult") this.#endToolCalls.get(message.toolCallId)?.(message);
    else this.#newMessages.push(message.content);
  }

  /** Ends the trace, with whatever a stopped turn has left open, and sends it. */
  end(): void {
    if (this.#isRecording()) {
      this.#endRequest?.();
      for (const end of this.#endToolCalls.values()) end();
      endLabelledTrace(this.#trace, this.#outcome);
      this.#flush();
    }
    reportDiagnostic({ kind: "trace-end", traceId: this.#trace.traceId });
  }

  #recordReply(reply: AssistantMessage): void {
    this.#endRequest?.(reply);
    const hasFailed = reply.stopReason === "error";
    this.#outcome = {
      output: redactForTrace(contentText(reply.content, "")),
      statusMessage: hasFailed ? String(redactForTrace(reply.errorMessage ?? "error")) : undefined,
    };
    for (const block of reply.content) {
      if (block.type !== "toolCall") continue;
      const input = redactForTrace(block.arguments);
      const call = this.#trace.startObservation(block.name, { input }, { asType: "tool" });
      this.#endToolCalls.set(block.id, (result) => {
        this.#endToolCalls.delete(block.id);
        if (result) call.update({ output: redactForTrace(result.content) });
        if (result?.isError) call.update({ level: "ERROR" });
        call.end();
      });
    }
  }

  /** Once sharing has been off, the rest of the turn stays private: open spans are never ended. */
  #isRecording(): boolean {
    this.#isWithdrawn ||= !this.#isShared();
    return !this.#isWithdrawn;
  }
}

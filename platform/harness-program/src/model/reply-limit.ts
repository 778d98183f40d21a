import type { StreamFn } from "@earendil-works/pi-agent-core";
import {
  type AssistantMessageEvent,
  type AssistantMessageEventStream,
  createAssistantMessageEventStream,
} from "@earendil-works/pi-ai";

/** In characters, with the arguments of tool calls. Above what any model is allowed to write at once. */
const LONGEST_REPLY = 600_000;
/** Errors are searched for known words, which can take minutes in a very long one. */
const LONGEST_ERROR = 10_000;

/**
 * Ends a reply that grows without end, as that of a model which repeats itself. It then counts as
 * cut off by the output limit, with what was written so far. The text of an error is cut, too.
 */
export function withReplyLimit(stream: StreamFn, longest = LONGEST_REPLY): StreamFn {
  return async (model, context, options) => {
    const cutOff = new AbortController();
    const signals = [cutOff.signal, ...(options?.signal ? [options.signal] : [])];
    const signal = AbortSignal.any(signals);
    const reply = await stream(model, context, { ...options, signal });
    const limited = createAssistantMessageEventStream();
    void forward(reply, limited, longest).then(() => cutOff.abort());
    return limited;
  };
}

/** Resolves when the reply has ended or has become too long. */
async function forward(
  reply: AsyncIterable<AssistantMessageEvent>,
  limited: AssistantMessageEventStream,
  longest: number,
): Promise<void> {
  let length = 0;
  for await (const event of reply) {
    if (event.type === "error" && event.error.errorMessage) {
      event.error.errorMessage = event.error.errorMessage.slice(0, LONGEST_ERROR);
    }
    limited.push(event);
    if (!("delta" in event)) continue;
    length += event.delta.length;
    if (length <= longest) continue;
    // The model library goes on changing its own message.
    const message = structuredClone(event.partial);
    limited.push({ type: "done", reason: "length", message: { ...message, stopReason: "length" } });
    return;
  }
}

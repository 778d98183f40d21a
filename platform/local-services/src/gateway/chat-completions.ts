/*
 * Translates between the chat-completions wire form and the gateway's own conversations and
 * answers. A request that passes the schema has its messages flattened into a conversation, and
 * the finished answer goes out either as one body or as server-sent events. Both ways share the
 * helpers for the head, tool calls, usage and finish reason, so a client reads the same values
 * from each. No state is kept between requests.
 */
import { z } from "zod";
import {
  type Answer,
  ContentSchema,
  inPieces,
  type Message,
  TokenLimitSchema,
  ToolChoiceSchema,
  type WireForm,
} from "./conversation.ts";

const MessageSchema = z.object({
  role: z.enum(["system", "developer", "user", "assistant", "tool"]),
  content: ContentSchema.default(""),
  tool_call_id: z.string().default(""),
  tool_calls: z
    .array(
      z.object({ id: z.string(), function: z.object({ name: z.string(), arguments: z.string() }) }),
    )
    .nullish(),
});

/**
 * Members that aren't named here are dropped rather than refused, so other settings in a request
 * have no effect.
 */
const RequestSchema = z.object({
  model: z.string(),
  messages: z.array(MessageSchema).min(1),
  tools: z.array(z.object({ function: z.object({ name: z.string() }).optional() })).nullish(),
  tool_choice: ToolChoiceSchema,
  max_tokens: TokenLimitSchema,
  max_completion_tokens: TokenLimitSchema,
  stream: z.boolean().nullish(),
  stream_options: z.object({ include_usage: z.boolean().optional() }).nullish(),
});

/**
 * One message can become several entries: an assistant message with text and two tool calls gives
 * three, the text first.
 */
function messagesOf(message: z.infer<typeof MessageSchema>): Message[] {
  const { role, content: text, tool_call_id: callId, tool_calls } = message;
  if (role === "user") return [{ kind: "person", text }];
  if (role === "tool") return [{ kind: "result", callId, text }];
  if (role !== "assistant") return [{ kind: "instructions", text }];
  const calls = (tool_calls ?? []).map(({ id, function: call }) => ({
    kind: "call" as const,
    id,
    ...call,
  }));
  // Null or missing content has become an empty text by now, and a message that only calls tools
  // must not add an empty model entry.
  return text ? [{ kind: "model", text }, ...calls] : calls;
}

const toolCall = (part: Answer["parts"][number] & { kind: "call" }) => ({
  id: part.id,
  type: "function",
  function: { name: part.name, arguments: JSON.stringify(part.arguments) },
});

const usageOf = ({ inputTokens, outputTokens }: Answer) => ({
  prompt_tokens: inputTokens,
  completion_tokens: outputTokens,
  total_tokens: inputTokens + outputTokens,
});

/**
 * The cut-off is tested first, so an answer that was cut short after a complete tool call still
 * ends with "length".
 */
function finishOf({ parts, isCutOff }: Answer): string {
  if (isCutOff) return "length";
  return parts.some(({ kind }) => kind === "call") ? "tool_calls" : "stop";
}

/** The chat-completions form. */
export const CHAT_COMPLETIONS: WireForm<typeof RequestSchema> = {
  schema: RequestSchema,

  conversationOf: ({ messages, tools }) => ({
    messages: messages.flatMap(messagesOf),
    tools: (tools ?? []).flatMap(({ function: tool }) => tool?.name ?? []),
  }),

  // When a request sets both limits, max_completion_tokens wins.
  tokenLimitOf: (request) => request.max_completion_tokens ?? request.max_tokens,

  whole(answer) {
    const text = answer.parts.flatMap((part) => (part.kind === "text" ? part.text : []));
    const calls = answer.parts.flatMap((part) => (part.kind === "call" ? toolCall(part) : []));
    const message = {
      role: "assistant",
      content: text.length > 0 ? text.join("") : null,
      ...(calls.length > 0 && { tool_calls: calls }),
    };
    return {
      ...headOf(answer, "chat.completion"),
      choices: [{ index: 0, message, finish_reason: finishOf(answer) }],
      usage: usageOf(answer),
    };
  },

  async *events(answer, { stream_options }) {
    // The head is made once, so that all chunks of an answer carry the same id and creation time.
    const head = headOf(answer, "chat.completion.chunk");
    const chunk = (delta: object, finish_reason: string | null = null) =>
      event({ ...head, choices: [{ index: 0, delta, finish_reason }] });

    yield chunk({ role: "assistant", content: "" });
    // Counts the calls alone, not the parts: for a text followed by two calls, the calls get 0 and
    // 1.
    let callIndex = 0;
    for (const part of answer.parts) {
      if (part.kind === "call") {
        yield chunk({ tool_calls: [{ index: callIndex, ...toolCall(part) }] });
        callIndex += 1;
      } else {
        for await (const content of inPieces(part.text)) yield chunk({ content });
      }
    }
    yield chunk({}, finishOf(answer));
    // Usage comes in a chunk of its own, without choices, after the finish reason and before the
    // end marker.
    if (stream_options?.include_usage)
      yield event({ ...head, choices: [], usage: usageOf(answer) });
    yield "data: [DONE]\n\n";
  },
};

const headOf = ({ id, model }: Answer, object: string) => ({
  id: `chatcmpl-${id}`,
  object,
  created: Math.floor(Date.now() / 1000),
  model,
});

const event = (value: object) => `data: ${JSON.stringify(value)}\n\n`;

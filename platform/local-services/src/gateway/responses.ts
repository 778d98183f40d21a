/*
 * Translates between the JSON of the responses API and the conversation and answer that the
 * gateway works with. A request is parsed by the schema and then reduced to messages, tool names
 * and a token limit. An answer goes out either as one response object or as a stream of
 * server-sent events. Both ways build their objects with the same helpers, so the last event of a
 * stream has the same shape as a whole reply. Nothing is kept between requests, which is why the
 * client has to send the whole conversation.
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

/**
 * A union takes the first option that fits, so the catch-all has to stay last. An item without a
 * `type` is read as a message, through the default.
 */
const ItemSchema = z.union([
  z.object({
    type: z.literal("function_call"),
    call_id: z.string(),
    name: z.string(),
    arguments: z.string(),
  }),
  z.object({ type: z.literal("function_call_output"), call_id: z.string(), output: ContentSchema }),
  z.object({
    type: z.literal("message").default("message"),
    role: z.enum(["system", "developer", "user", "assistant"]),
    content: ContentSchema,
  }),
  // Reasoning and other items that a model without reasoning has no use for.
  z.object({ type: z.string() }).transform(() => ({ type: "other" as const })),
]);

/**
 * A plain string as input becomes a list with one user message, so later code handles lists alone.
 * Of each tool, just the type and name are kept; zod drops keys that an object schema doesn't
 * name.
 */
const RequestSchema = z.object({
  model: z.string(),
  input: z.union([
    z.array(ItemSchema),
    z
      .string()
      .transform((content) => [{ type: "message" as const, role: "user" as const, content }]),
  ]),
  instructions: z.string().nullish(),
  tools: z.array(z.object({ type: z.string(), name: z.string().optional() })).nullish(),
  tool_choice: ToolChoiceSchema,
  max_output_tokens: TokenLimitSchema,
  previous_response_id: z
    .null({ error: "Responses are not stored; send the whole conversation as input" })
    .optional(),
  stream: z.boolean().nullish(),
});

/**
 * Returns a list so that `flatMap` can drop an item: one of type "other" gives no message.
 */
function messagesOf(item: z.infer<typeof ItemSchema>): Message[] {
  switch (item.type) {
    case "function_call":
      return [{ kind: "call", id: item.call_id, name: item.name, arguments: item.arguments }];
    case "function_call_output":
      return [{ kind: "result", callId: item.call_id, text: item.output }];
    case "message": {
      // The cast lets any role index the table. "system" and "developer" aren't in it, so the
      // lookup gives undefined and they become instructions.
      const kind = ({ user: "person", assistant: "model" } as const)[item.role as "user"];
      return [{ kind: kind ?? "instructions", text: item.content }];
    }
    default:
      return [];
  }
}

/** The output item of an answer's part: empty as it is announced, or complete. */
function itemOf(part: Answer["parts"][number], isDone: boolean) {
  const status = isDone ? "completed" : "in_progress";
  if (part.kind === "call") {
    // `call_id` is what the client sends back with the tool's output, while `id` names the output
    // item: a part "a1" has the call id "a1" and the item id "fc_a1".
    return {
      type: "function_call",
      id: `fc_${part.id}`,
      call_id: part.id,
      name: part.name,
      arguments: isDone ? JSON.stringify(part.arguments) : "",
      status,
    };
  }
  const content = isDone ? [textContent(part.text)] : [];
  return { type: "message", id: `msg_${part.id}`, role: "assistant", content, status };
}

const textContent = (text: string) => ({ type: "output_text", text, annotations: [] });

/**
 * Serves as the response's status and as the end of the last event's name, which keeps the two in
 * step.
 */
const endOf = ({ isCutOff }: Answer) => (isCutOff ? "incomplete" : "completed");

/**
 * While the answer isn't done, output is empty and usage null, as the stream's first event
 * announces a response without content. A cut-off answer also gets its reason.
 */
function responseOf(answer: Answer, isDone: boolean) {
  return {
    id: `resp_${answer.id}`,
    object: "response",
    created_at: Math.floor(Date.now() / 1000),
    model: answer.model,
    status: isDone ? endOf(answer) : "in_progress",
    incomplete_details: isDone && answer.isCutOff ? { reason: "max_output_tokens" } : null,
    output: isDone ? answer.parts.map((part) => itemOf(part, true)) : [],
    usage: isDone ? usageOf(answer) : null,
  };
}

/**
 * The total is the sum of both counts: 120 input and 30 output tokens give 150.
 */
const usageOf = ({ inputTokens, outputTokens }: Answer) => ({
  input_tokens: inputTokens,
  input_tokens_details: { cached_tokens: 0 },
  output_tokens: outputTokens,
  output_tokens_details: { reasoning_tokens: 0 },
  total_tokens: inputTokens + outputTokens,
});

/** The responses form. */
export const RESPONSES: WireForm<typeof RequestSchema> = {
  schema: RequestSchema,

  // Instructions come before the input, and null or empty ones add no message. A tool counts only
  // if it is a function with a name; others are left out without an error.
  conversationOf: ({ input, instructions, tools }) => ({
    messages: [
      ...(instructions ? [{ kind: "instructions" as const, text: instructions }] : []),
      ...input.flatMap(messagesOf),
    ],
    tools: (tools ?? []).flatMap(({ type, name }) => (type === "function" && name ? name : [])),
  }),

  tokenLimitOf: (request) => request.max_output_tokens,

  whole: (answer) => responseOf(answer, true),

  // Each part is announced empty, filled by deltas and then closed with its full content, between
  // one opening and one closing event for the response.
  async *events(answer) {
    let count = 0;
    // The number is written before it is raised, so a stream counts from 0. The blank line at the
    // end is what closes a server-sent event.
    const event = (type: string, members: object) => {
      const data = JSON.stringify({ type, sequence_number: count, ...members });
      count += 1;
      return `event: ${type}\ndata: ${data}\n\n`;
    };

    yield event("response.created", { response: responseOf(answer, false) });
    for (const [output_index, part] of answer.parts.entries()) {
      const item = itemOf(part, true);
      const place = { output_index, item_id: item.id };
      yield event("response.output_item.added", { output_index, item: itemOf(part, false) });
      if (part.kind === "call") {
        // A call's arguments go out as one delta, and the "done" event repeats the same string.
        const text = JSON.stringify(part.arguments);
        yield event("response.function_call_arguments.delta", { ...place, delta: text });
        yield event("response.function_call_arguments.done", { ...place, arguments: text });
      } else {
        // A message has a single content part, hence the fixed index 0.
        const inItem = { ...place, content_index: 0 };
        yield event("response.content_part.added", { ...inItem, part: textContent("") });
        for await (const delta of inPieces(part.text)) {
          yield event("response.output_text.delta", { ...inItem, delta });
        }
        yield event("response.output_text.done", { ...inItem, text: part.text });
        yield event("response.content_part.done", { ...inItem, part: textContent(part.text) });
      }
      yield event("response.output_item.done", { output_index, item });
    }
    // Ends as "response.completed", or as "response.incomplete" for an answer that hit its token
    // limit.
    yield event(`response.${endOf(answer)}`, { response: responseOf(answer, true) });
  },
};

import { request as httpRequest, type IncomingMessage } from "node:http";
import { request as httpsRequest } from "node:https";
import { text } from "node:stream/consumers";
import {
  type Api,
  type AssistantMessage,
  type AssistantMessageEventStream,
  contentText,
  createAssistantMessageEventStream,
  type Message,
  type Model,
  type ProviderStreams,
  resolveTranscript,
  type SimpleStreamOptions,
  type ToolCall,
  type TranscriptContext,
} from "@earendil-works/pi-ai";
import { transformMessages } from "@earendil-works/pi-ai/api/transform-messages";
import { getSystemMessageText } from "@earendil-works/pi-ai/utils/text";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { LineSplitter } from "@kyr/node-kit/line-splitter.ts";
import { z } from "zod";

/**
 * How long the server may be silent. It reads the whole conversation before its first word, and may have
 * to load the model from a slow disk before.
 */
const SILENCE_LIMIT_MS = 60 * 60_000;

/** One line of a streamed reply. */
const pieceSchema = z.object({
  error: z.string().optional(),
  message: z
    .object({
      content: z.string().default(""),
      thinking: z.string().default(""),
      tool_calls: z
        .array(
          z.object({
            function: z.object({
              name: z.string(),
              // Some servers write "null" for none.
              arguments: z.record(z.string(), z.json()).catch({}),
            }),
          }),
        )
        .default([]),
    })
    .optional(),
  done: z.boolean().default(false),
  done_reason: z.string().optional(),
  prompt_eval_count: z.number().default(0),
  eval_count: z.number().default(0),
});
type Piece = z.infer<typeof pieceSchema>;

/**
 * Ollama's own chat API. Unlike the compatible one, it takes the size of the context with each request:
 * by its own setting, the server may cut off all but the last 4096 tokens, without a word.
 */
export const ollamaChat: ProviderStreams = { stream, streamSimple: stream };

function stream(
  model: Model<Api>,
  context: TranscriptContext,
  options: SimpleStreamOptions = {},
): AssistantMessageEventStream {
  const events = createAssistantMessageEventStream();
  const reply = new ReplyWriter(model, events);
  ask(model, context, options, reply)
    .then(() => reply.finish())
    .catch((error) => reply.fail(describeError(error), options.signal?.aborted === true));
  return events;
}

async function ask(
  model: Model<Api>,
  context: TranscriptContext,
  { signal, reasoning, onResponse }: SimpleStreamOptions,
  reply: ReplyWriter,
): Promise<void> {
  const { messages } = resolveTranscript(context, false);
  const [system] = messages;
  const tools = (system?.role === "system" && system.toolsAdded) || [];
  const effort = reasoning && model.thinkingLevelMap?.[reasoning];
  const response = await post(model, signal, {
    model: model.id,
    messages: transformMessages(messages, model).flatMap(wireMessages),
    tools: tools.map(({ name, description, parameters }) => ({
      type: "function",
      function: { name, description, parameters },
    })),
    options: { num_ctx: model.contextWindow, num_predict: model.maxTokens },
    // The app makes room itself, and keeps what matters.
    truncate: false,
    shift: false,
    ...(model.reasoning && effort && { think: thinkOf(model, effort) }),
  });
  const type = response.headers["content-type"];
  await onResponse?.({ status: 200, headers: type ? { "content-type": type } : {} }, model);
  const lines = new LineSplitter();
  try {
    for await (const bytes of response) {
      for (const line of lines.push(bytes))
        if (line) reply.add(pieceSchema.parse(JSON.parse(line)));
    }
  } catch (error) {
    // When the connection breaks, the reply only lacks its end.
    if ((error as NodeJS.ErrnoException).code !== "ECONNRESET") throw error;
  }
}

/** Some models take a level; for others, thinking is on or off. */
function thinkOf({ thinkingLevelMap }: Model<Api>, effort: string): boolean | string {
  if (effort === "none") return false;
  return thinkingLevelMap?.minimal === "none" ? true : effort;
}

/** Sends a request. Unlike `fetch`, this waits for the first word as long as it takes. */
async function post(
  model: Model<Api>,
  signal: AbortSignal | undefined,
  body: object,
  redirected?: URL,
): Promise<IncomingMessage> {
  const { baseUrl, id } = model;
  const endpoint = baseUrl.replace(/\/v1$/, "");
  const address = redirected ?? new URL(`${endpoint}/api/chat`);
  const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  const send = address.protocol === "https:" ? httpsRequest : httpRequest;
  const request = send(address, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    ...(signal && { signal }),
  });
  request.setTimeout(SILENCE_LIMIT_MS, () => {
    const error = new Error("Ollama has not said a word for an hour, so it was given up.");
    promise.then((response) => response.destroy(error)).catch(() => {});
    request.destroy(error);
  });
  request.on("response", resolve);
  request.on("error", (cause) => {
    const isAway = (cause as NodeJS.ErrnoException).code === "ECONNREFUSED";
    const message = `Ollama could not be reached at ${endpoint}. Check that it is running.`;
    reject(isAway ? new Error(message, { cause }) : cause);
  });
  request.end(JSON.stringify(body));
  const response = await promise;
  if (response.statusCode === 200) return response;
  const answer = await text(response);
  const { location } = response.headers;
  // Servers behind a proxy are often moved on to its secure address.
  if ([307, 308].includes(response.statusCode!) && location && !redirected) {
    return post(model, signal, body, new URL(location, address));
  }
  if (response.statusCode === 404) {
    throw new Error(`Ollama has no model “${id}”. Install it again, or choose another model.`);
  }
  if (answer.includes("more system memory")) {
    throw new Error(
      `“${id}” needs more memory than there is, with the context that documents take. Choose a smaller model.`,
    );
  }
  throw new Error(`${response.statusCode}: ${answer}`);
}

function wireMessages(message: Message, index: number, all: readonly Message[]): object[] {
  if (message.role === "system")
    return [{ role: "system", content: getSystemMessageText(message) }];
  if (message.role === "user") {
    return [{ role: "user", content: contentText(message.content), ...imagesIn([message]) }];
  }
  if (message.role === "assistant") {
    const calls = message.content.filter((block) => block.type === "toolCall");
    const thoughts = message.content.flatMap((block) =>
      block.type === "thinking" ? block.thinking : [],
    );
    return [
      {
        role: "assistant",
        content: contentText(message.content),
        ...(thoughts.length > 0 && { thinking: thoughts.join("\n") }),
        ...(calls.length > 0 && {
          tool_calls: calls.map(({ name, arguments: args }) => ({
            function: { name, arguments: args },
          })),
        }),
      },
    ];
  }
  const result = {
    role: "tool",
    tool_name: message.toolName,
    content: contentText(message.content),
  };
  if (all[index + 1]?.role === "toolResult") return [result];
  // Models look only at the pictures of a person's message.
  const start = all.findLastIndex(({ role }, at) => at < index && role !== "toolResult") + 1;
  const pictures = imagesIn(all.slice(start, index + 1));
  if (!pictures.images) return [result];
  return [result, { role: "user", content: "The pictures of these results:", ...pictures }];
}

type ContentBlock = Exclude<Message["content"], string>[number];

function imagesIn(messages: readonly Message[]): { images?: string[] } {
  const images = messages
    .flatMap(({ content }) => (Array.isArray(content) ? (content as ContentBlock[]) : []))
    .flatMap((block) => (block.type === "image" ? block.data : []));
  return images.length > 0 ? { images } : {};
}

/** Builds the reply, and reports each piece of it. */
class ReplyWriter {
  readonly #events: AssistantMessageEventStream;
  readonly #message: AssistantMessage;
  #isDone = false;

  constructor(model: Model<Api>, events: AssistantMessageEventStream) {
    this.#events = events;
    const none = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
    this.#message = {
      role: "assistant",
      content: [],
      api: model.api,
      provider: model.provider,
      model: model.id,
      usage: { ...none, totalTokens: 0, cost: { ...none, total: 0 } },
      stopReason: "stop",
      timestamp: Date.now(),
    };
    events.push({ type: "start", partial: this.#message });
  }

  add({ error, message, ...piece }: Piece): void {
    // Such as a tool call that the model has misspelt. Before the first word it has this status, and the app
    // asks again.
    if (error !== undefined) throw new Error(`500: ${JSON.stringify({ error })}`);
    if (message?.thinking) this.#addText("thinking", message.thinking);
    if (message?.content) this.#addText("text", message.content);
    for (const call of message?.tool_calls ?? []) this.#addCall(call.function);
    if (!piece.done) return;
    this.#isDone = true;
    const { prompt_eval_count: input, eval_count: output } = piece;
    // Without a count of the request, the app estimates the size of the conversation.
    if (input > 0)
      Object.assign(this.#message.usage, { input, output, totalTokens: input + output });
    const hasCalls = this.#message.content.some(({ type }) => type === "toolCall");
    if (piece.done_reason === "length") this.#message.stopReason = "length";
    else if (hasCalls) this.#message.stopReason = "toolUse";
  }

  finish(): void {
    // The wording makes the app ask again.
    if (!this.#isDone) throw new Error("The reply of Ollama ended without its last part.");
    this.#endBlock();
    const reason = this.#message.stopReason as "stop" | "length" | "toolUse";
    this.#events.push({ type: "done", reason, message: this.#message });
  }

  fail(errorMessage: string, isAborted: boolean): void {
    const reason = isAborted ? "aborted" : "error";
    // By other words, the app doesn't see that it has to make room.
    const isTooLong = errorMessage.includes("exceeds the context length");
    Object.assign(this.#message, {
      stopReason: reason,
      errorMessage: isTooLong ? "The prompt is too long for the model's context." : errorMessage,
    });
    this.#events.push({ type: "error", reason, error: this.#message });
  }

  #addText(type: "text" | "thinking", delta: string): void {
    const { content } = this.#message;
    if (content.at(-1)?.type !== type) {
      this.#endBlock();
      // The signature marks thoughts that go back to the model.
      content.push(
        type === "text"
          ? { type, text: "" }
          : { type, thinking: "", thinkingSignature: "thinking" },
      );
      this.#report(`${type}_start`);
    }
    const block = content.at(-1)!;
    if (block.type === "text") block.text += delta;
    else if (block.type === "thinking") block.thinking += delta;
    this.#events.push({ type: `${type}_delta`, delta, ...this.#place });
  }

  /** Calls come whole. The server's own ids are missing, or the same for several calls. */
  #addCall({ name, arguments: args }: Pick<ToolCall, "name" | "arguments">): void {
    this.#endBlock();
    const id = `call_${crypto.randomUUID().replaceAll("-", "")}`;
    const toolCall = { type: "toolCall" as const, id, name, arguments: args };
    this.#message.content.push(toolCall);
    this.#report("toolcall_start");
    this.#events.push({ type: "toolcall_delta", delta: JSON.stringify(args), ...this.#place });
    this.#events.push({ type: "toolcall_end", toolCall, ...this.#place });
  }

  #endBlock(): void {
    const block = this.#message.content.at(-1);
    if (block?.type === "text") {
      this.#events.push({ type: "text_end", content: block.text, ...this.#place });
    } else if (block?.type === "thinking") {
      this.#events.push({ type: "thinking_end", content: block.thinking, ...this.#place });
    }
  }

  #report(type: "text_start" | "thinking_start" | "toolcall_start"): void {
    this.#events.push({ type, ...this.#place });
  }

  get #place() {
    return { contentIndex: this.#message.content.length - 1, partial: this.#message };
  }
}

import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { zstdDecompressSync } from "node:zlib";
import type { AssistantMessage } from "@earendil-works/pi-ai";
import { modelApiAt } from "./model-apis.ts";
import type { ScriptMessage } from "./scripted-model.ts";

/** A request to a model, whichever API it came by. */
export interface ModelRequest {
  path: string;
  /** The model's name. */
  model: string;
  messages: ScriptMessage[];
  /** The whole request. */
  body: string;
  /** Why the provider would refuse it. */
  fault: string | undefined;
}

export interface ModelAnswers {
  replyTo: (request: ModelRequest) => AssistantMessage;
  /** The longest request that the models take, in tokens. */
  contextWindow?: number;
  /** How many characters a token has: fewer in some languages. */
  tokenLength?: number;
  /** Called before each word of a reply. */
  beforeWord?: (word: string) => Promise<void> | undefined;
}

/**
 * Answers a request to any provider's model as that provider does: refuses what it would refuse, and
 * streams the reply in its form. Returns false for requests to anything else.
 */
export async function answerAsProvider(
  request: IncomingMessage,
  response: ServerResponse,
  { replyTo, contextWindow = Number.POSITIVE_INFINITY, tokenLength = 4, beforeWord }: ModelAnswers,
): Promise<boolean> {
  const api = modelApiAt(request.url);
  if (!api) return false;
  const sent = await buffer(request);
  const isPacked = request.headers["content-encoding"] === "zstd";
  const body = (isPacked ? zstdDecompressSync(sent) : sent).toString();
  const asking = JSON.parse(body) as never;
  const { model } = asking as { model: string };
  const input = Math.ceil(body.length / tokenLength);
  const fault =
    input > contextWindow
      ? `prompt is too long: ${input} tokens > ${contextWindow} maximum`
      : (limitFault(asking) ?? api.faultOf(asking));
  const messages = api.messagesOf(asking);
  const reply = replyTo({ path: request.url!, model, messages, body, fault });
  const refusal = fault ?? (reply.stopReason === "error" ? reply.errorMessage : undefined);
  if (refusal !== undefined) {
    response.writeHead(400, { "content-type": "application/json" });
    response.end(JSON.stringify(api.errorBody(refusal)));
    return true;
  }
  response.writeHead(200, { "content-type": "text/event-stream" });
  const usage = {
    input,
    output: Math.ceil(JSON.stringify(reply.content).length / tokenLength),
  };
  for (const { word, data } of api.piecesOf(reply, usage, model)) {
    if (word !== undefined) await beforeWord?.(word);
    response.write(data);
  }
  response.end();
  return true;
}

function limitFault(asking: Record<string, unknown>): string | undefined {
  const limits = ["max_tokens", "max_completion_tokens", "max_output_tokens"];
  const broken = limits.find((name) => !Number.isInteger(asking[name] ?? 1));
  return broken && `${broken}: Input should be a valid integer`;
}

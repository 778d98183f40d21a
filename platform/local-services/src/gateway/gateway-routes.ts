/*
 * Serves models over HTTP in two wire forms, along with a model list and a judge. A completion is
 * authorized, read and checked, turned into a conversation, answered in full, cut to its token
 * limit and paid for; only then is it written out, whole or as events. The wire form supplies the
 * parts that differ, so both completion routes run the same steps. Refusals on the way become
 * errors that model clients can read.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { Authorize, Caller } from "../account/authorize.ts";
import { PRODUCT_SCOPES } from "../account/scopes.ts";
import { pay } from "../billing/ledger.ts";
import type { Store } from "../data/state.ts";
import { judge } from "../judge/judge.ts";
import { quotingModel } from "../quoting/quoting-model.ts";
import { type Call, json, Refusal, type Reply, type Route, readJson } from "../server/route.ts";
import { CHAT_COMPLETIONS } from "./chat-completions.ts";
import type { Answer, AnswerPart, Conversation, Model, WireForm } from "./conversation.ts";
import { RESPONSES } from "./responses.ts";

/**
 * The keys are the names that a request may ask for, and the model list is built from them, so a
 * model added here is also listed.
 */
const MODELS: ReadonlyMap<string, Model> = new Map([["veltrane-m", quotingModel]]);

/** In millionths of a dollar for each token, which is the same as dollars for a million tokens. */
const PRICE = { input: 0.05, output: 0.2 };

const MAX_OUTPUT_TOKENS = 16_000;
/**
 * Tokens are estimated from the length of a text; limits and prices both rest on this number.
 */
const CHARACTERS_PER_TOKEN = 4;

const MODEL_LIST = {
  data: [...MODELS.keys()].map((id) => ({
    id,
    object: "model",
    owned_by: "local",
    veltrane: {
      api: "responses",
      reasoning_efforts: null,
      input_modalities: ["text"],
      max_output_tokens: MAX_OUTPUT_TOKENS,
      context_window: 200_000,
      usd_per_million_tokens: {
        input: String(PRICE.input),
        cached_input: String(PRICE.input),
        output: String(PRICE.output),
      },
    },
  })),
  models: [{ name: "veltrane-systemone" }],
};

const JudgeRequest = z.object({
  state: z.record(z.string(), z.string()),
  questions: z.record(z.string(), z.object({ type: z.literal("noul"), instructions: z.string() })),
});

/** What a request has in either wire form. */
interface CommonRequest {
  model: string;
  stream?: boolean | null;
  tool_choice?: "auto" | "none" | null;
}

/** The AI gateway: its model list, its chat models in two wire forms, and the judge. */
export function gatewayRoutes(store: Store, authorize: Authorize): Route[] {
  const callerOf = (call: Call) => authorize(call, PRODUCT_SCOPES.ai_gateway);

  // The sum is in millionths of a dollar, rounded up to a whole number: 1000 tokens in and 200 out
  // cost 50 + 40 = 90, and a single token in costs 1, not 0.05.
  const payTokens = ({ account }: Caller, input: number, output: number) =>
    pay(store, account, "ai_gateway", Math.ceil(input * PRICE.input + output * PRICE.output));

  const completion = <Schema extends z.ZodType<CommonRequest>>(
    form: WireForm<Schema>,
  ): Route["handle"] =>
    inModelForm(async (call) => {
      // The caller is checked before the body is read, so a request without the right scope is
      // refused whatever it contains.
      const caller = callerOf(call);
      const request = await readJson(call, form.schema);
      const { messages, tools } = form.conversationOf(request);
      // With "none" the model isn't told of any tools, and so has none to call. The tools also
      // drop out of the input token count.
      const conversation = { messages, tools: request.tool_choice === "none" ? [] : tools };
      // A request without a limit counts as Infinity here, which leaves the service's own maximum;
      // a higher limit is lowered to it.
      const limit = Math.min(form.tokenLimitOf(request) ?? Infinity, MAX_OUTPUT_TOKENS);
      const answer = answerOf(request.model, conversation, limit);
      // Payment comes before the first byte of the reply, since a stream that has begun can't
      // change its status or headers any more.
      const headers = await payTokens(caller, answer.inputTokens, answer.outputTokens);
      if (!request.stream) return json(form.whole(answer), 200, headers);
      return {
        status: 200,
        headers: { "content-type": "text/event-stream", "cache-control": "no-store", ...headers },
        body: form.events(answer, request),
      };
    });

  const systemOne = inModelForm(async (call) => {
    const caller = callerOf(call);
    const { state, questions } = await readJson(call, JudgeRequest);
    const headers = await payTokens(caller, countTokens(JSON.stringify(state)), 0);
    return json({ answers: judge(state, questions) }, 200, headers);
  });

  return [
    {
      method: "GET",
      path: "/ai/v1/models",
      handle: inModelForm((call) => {
        // The list is the same for everyone, but the call must still be authorized; the returned
        // caller isn't needed.
        callerOf(call);
        return json(MODEL_LIST);
      }),
    },
    { method: "POST", path: "/ai/v1/responses", handle: completion(RESPONSES) },
    { method: "POST", path: "/ai/v1/chat/completions", handle: completion(CHAT_COMPLETIONS) },
    { method: "POST", path: "/ai/v1/systemone", handle: systemOne },
    // The judge is also a service of its own, reached without the gateway.
    { method: "POST", path: "/v1/systemone", handle: systemOne },
  ];
}

function answerOf(modelName: string, conversation: Conversation, tokenLimit: number): Answer {
  const model = MODELS.get(modelName);
  if (!model) throw new Refusal(404, "model_not_found", `There is no model "${modelName}".`);
  const { parts, outputTokens, isCutOff } = withinLimit(model(conversation), tokenLimit);
  return {
    id: randomUUID(),
    model: modelName,
    parts: parts.map((part) => ({ ...part, id: randomUUID() })),
    inputTokens: countTokens(JSON.stringify(conversation)),
    outputTokens,
    isCutOff,
  };
}

/** Cuts an answer off at the limit. Half a tool call is of no use, so it is left out. */
function withinLimit(whole: readonly AnswerPart[], limit: number) {
  const parts: AnswerPart[] = [];
  let outputTokens = 0;
  for (const part of whole) {
    const tokens = countTokens(part.kind === "text" ? part.text : JSON.stringify(part));
    if (outputTokens + tokens > limit) {
      // The tokens left over are turned back into characters: with a limit of 10 and 7 tokens
      // used, a text keeps its first 12. The cut can split a surrogate pair, and toWellFormed
      // replaces the lone half, which couldn't be encoded as UTF-8.
      const room = (limit - outputTokens) * CHARACTERS_PER_TOKEN;
      if (part.kind === "text")
        parts.push({ ...part, text: part.text.slice(0, room).toWellFormed() });
      return { parts, outputTokens: limit, isCutOff: true };
    }
    parts.push(part);
    outputTokens += tokens;
  }
  return { parts, outputTokens, isCutOff: false };
}

/**
 * Rounds up, so 9 characters are 3 tokens, and only an empty text has none.
 */
function countTokens(text: string): number {
  return Math.ceil(text.length / CHARACTERS_PER_TOKEN);
}

/** Gives refusals the form in which model clients read errors. */
function inModelForm(handle: Route["handle"]): Route["handle"] {
  return async (call): Promise<Reply> => {
    try {
      return await handle(call);
    } catch (error) {
      // Other errors are passed on unchanged, as they aren't answers meant for the client.
      if (!(error instanceof Refusal)) throw error;
      // The refusal's own headers go along with the new body.
      const { status, code, message, headers } = error;
      const type = status === 429 ? "rate_limit_error" : "invalid_request_error";
      return json({ error: { message, type, code }, code }, status, headers);
    }
  };
}

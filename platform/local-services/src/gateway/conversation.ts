import { setTimeout as sleep } from "node:timers/promises";
import { z } from "zod";

/** A conversation with a model, whatever form the request for its next reply had. */
export interface Conversation {
  messages: readonly Message[];
  /** The names of the tools that the model may call. */
  tools: readonly string[];
}

export type Message =
  | { kind: "instructions" | "person" | "model"; text: string }
  | { kind: "call"; id: string; name: string; arguments: string }
  | { kind: "result"; callId: string; text: string };

/** One piece of a model's answer: text for the person, or a tool to be called. */
export type AnswerPart =
  | { kind: "text"; text: string }
  | { kind: "call"; name: string; arguments: Readonly<Record<string, unknown>> };

/** A model that needs nothing but the conversation. Its answer to the same one is always the same. */
export type Model = (conversation: Conversation) => AnswerPart[];

/** An answer with what its wire form needs beside it. */
export interface Answer {
  id: string;
  model: string;
  parts: readonly (AnswerPart & { id: string })[];
  inputTokens: number;
  outputTokens: number;
  /** The request's token limit ended the answer early. */
  isCutOff: boolean;
}

/** One of the two forms in which model requests and their answers travel. */
export interface WireForm<Schema extends z.ZodType> {
  schema: Schema;
  conversationOf(request: z.infer<Schema>): Conversation;
  /** The most tokens that the answer may have, if the request sets a limit. */
  tokenLimitOf(request: z.infer<Schema>): number | null | undefined;
  /** The reply's body when the whole answer comes at once. */
  whole(answer: Answer): unknown;
  /** The server-sent events of an answer that comes in pieces. */
  events(answer: Answer, request: z.infer<Schema>): AsyncIterable<string>;
}

/** Content as both forms write it: a text, or parts of which some are text. */
export const ContentSchema = z
  .union([
    z.string(),
    z.array(z.object({ type: z.string(), text: z.string().optional() })),
    z.null(),
  ])
  .transform((content) =>
    typeof content === "string"
      ? content
      : (content ?? []).map(({ text }) => text ?? "").join("\n"),
  );

export const TokenLimitSchema = z.int().positive().nullish();

/** A model here decides by itself whether it needs a tool, so it can't be made to call one. */
export const ToolChoiceSchema = z
  .enum(["auto", "none"], { error: 'This model supports only "auto" and "none"' })
  .nullish();

const PIECE = /\s*(?:\S+\s+){0,3}\S+\s*/gy;
const PIECE_INTERVAL_MS = 8;

/** A text in pieces of a few words, at the pace at which one can see it grow. */
export async function* inPieces(text: string): AsyncGenerator<string> {
  for (const [piece] of text.matchAll(PIECE)) {
    yield piece;
    await sleep(PIECE_INTERVAL_MS);
  }
}

import { z } from "zod";
import { PendingUiRequestSchema } from "./domain.ts";
import { describeMismatch } from "./errors.ts";

/**
 * The line protocol between the app and the harness process of one job: requests go to the
 * process's standard input, frames come from its standard output, each a JSON object on a line of
 * its own.
 */

/** The version that a harness process must announce in its hello frame. */
export const PROTOCOL_VERSION = 2;

/** The exit code of a harness that may not run its job now. It says why on standard error. */
export const REFUSED_EXIT_CODE = 75;

/** The kind of the doc frame with the questions to the person. */
export const PROMPTS_DOC_KIND = "tessary.prompts";

/** The kind of the doc frame that names the active conversation. */
export const JOB_DOC_KIND = "tessary.job";

/** Shown for a failed reply that carries no message of its own. */
export const MODEL_CALL_FAILED_MESSAGE = "The model call failed.";

/** Shown for a reply that stopped at the model's output limit. */
export const OUTPUT_LIMIT_REACHED_MESSAGE =
  "The model reached its output limit before finishing this reply. Ask it to continue, or to work in smaller steps.";

export type JsonValue =
  string | number | boolean | null | JsonValue[] | { [member: string]: JsonValue };
export type JsonObject = { [member: string]: JsonValue };

/** Whether a JSON value is an object other than an array. */
export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Accepts anything, because the output of the JSON parser is always a JSON value. */
const jsonValue = z.unknown() as unknown as z.ZodType<JsonValue>;

/** One message of an entry, as the model library writes it. */
const wireMessageSchema = z.looseObject({ role: z.string() });
export type WireMessage = z.infer<typeof wireMessageSchema>;

/** One entry of a conversation's transcript; two entries with one id are copies of one entry. */
export const wireEntrySchema = z.looseObject({
  id: z.number(),
  kind: z.string(),
  model: z.array(wireMessageSchema).optional(),
});
export type WireEntry = z.infer<typeof wireEntrySchema>;

/** The entries without repeated ids; the first copy of each stays. */
export function dedupeEntries(entries: readonly WireEntry[]): WireEntry[] {
  const seen = new Set<number>();
  return entries.filter(({ id }) => !seen.has(id) && seen.add(id));
}

/** What an agent shows of one conversation: its latest entries, and documents such as "pi.live". */
const wireViewSchema = z.object({
  conversation: z.looseObject({ id: z.number() }),
  entries: z.array(wireEntrySchema),
  docs: z.record(z.string(), z.record(z.string(), jsonValue)),
});
export type WireView = z.infer<typeof wireViewSchema>;

/** A change to a view: its name, then its arguments (see `view-patch.ts`). */
const wireOpSchema = z.tuple([z.string()], z.unknown());
export type WireOp = z.infer<typeof wireOpSchema>;

/** A question that the agent puts to the person. Its id is its name in the document. */
const pendingPromptSchema = PendingUiRequestSchema.omit({ id: true }).extend({
  /** The tool call that waits on the answer. */
  toolCallId: z.string().optional(),
  createdAt: z.number(),
});
export type PendingPrompt = z.infer<typeof pendingPromptSchema>;

const modelChoiceSchema = z.object({ provider: z.string(), modelId: z.string() });
export type ModelChoice = z.infer<typeof modelChoiceSchema>;

/** The person's answer to a pending prompt: the first form that fits. */
export const answerSchema = z.union([
  z.object({ value: z.string() }),
  z.object({ confirmed: z.boolean() }),
  z.object({ cancelled: z.literal(true) }),
]);
export type Answer = z.infer<typeof answerSchema>;

/** The conversation in which the agent goes on after a rewind. */
const rewindResultSchema = z.object({ conversationId: z.number() });
export type RewindResult = z.infer<typeof rewindResultSchema>;

/** Each request carries an id of its own and is answered by one response frame with that id. */
const id = z.string();

export const requestSchema = z.discriminatedUnion("type", [
  /** `whenBusy` says how to take the text while a turn is running. */
  z.object({
    id,
    type: z.literal("prompt"),
    text: z.string(),
    whenBusy: z.enum(["steer", "followUp"]).optional(),
    requestId: z.string().optional(),
  }),
  z.object({ id, type: z.literal("abort") }),
  z.object({ id, type: z.literal("set_model"), provider: z.string(), modelId: z.string() }),
  z.object({ id, type: z.literal("set_thinking_level"), level: z.string() }),
  z.object({ id, type: z.literal("refresh_models") }),
  /** Go back to the point before the person's entry with this id. */
  z.object({ id, type: z.literal("rewind"), entryId: z.number() }),
  z.object({ id, type: z.literal("compact"), instructions: z.string().optional() }),
  z.object({ id, type: z.literal("note"), text: z.string(), tag: z.string() }),
  z.object({ id, type: z.literal("answer"), promptId: z.string(), answer: answerSchema }),
  z.object({ id, type: z.literal("attach"), conversationId: z.number() }),
  z.object({ id, type: z.literal("shutdown") }),
]);
export type WireRequest = z.infer<typeof requestSchema>;

const promptsById = z.record(z.string(), pendingPromptSchema);

/** Every frame that a harness process sends, by its type. */
const frameSchemas = {
  /** The first frame of a process. */
  hello: z.object({
    type: z.literal("hello"),
    protocol: z.number(),
    jobId: z.string(),
    conversationId: z.number(),
  }),
  /** The whole state of one conversation; its history may overlap the view's entries. */
  view: z.object({
    type: z.literal("view"),
    conversationId: z.number(),
    value: wireViewSchema,
    history: z.array(wireEntrySchema),
  }),
  /** Changes, in order, to a view that was sent whole before. */
  ops: z.object({
    type: z.literal("ops"),
    conversationId: z.number(),
    ops: z.array(wireOpSchema),
  }),
  /** A document of the process, sent whole each time. */
  doc: z.discriminatedUnion("kind", [
    z.object({
      type: z.literal("doc"),
      kind: z.literal(PROMPTS_DOC_KIND),
      value: z.object({ pending: promptsById, resolved: promptsById }),
    }),
    z.object({
      type: z.literal("doc"),
      kind: z.literal(JOB_DOC_KIND),
      value: z.object({ activeConversationId: z.number().nullable() }),
    }),
  ]),
  /** The model and thinking level in force. */
  agent: z.object({
    type: z.literal("agent"),
    model: modelChoiceSchema.nullable(),
    thinkingLevel: z.string().nullable(),
  }),
  /** The answer to the request with this id. */
  response: z.discriminatedUnion("ok", [
    z.object({
      type: z.literal("response"),
      id,
      ok: z.literal(true),
      data: z.unknown().optional(),
    }),
    z.object({ type: z.literal("response"), id, ok: z.literal(false), error: z.string() }),
  ]),
  /** A problem that no response reports. */
  fault: z.object({ type: z.literal("fault"), message: z.string() }),
};

type FrameType = keyof typeof frameSchemas;
export type FrameOf<T extends FrameType> = z.infer<(typeof frameSchemas)[T]>;
export type Frame = { [T in FrameType]: FrameOf<T> }[FrameType];
/** The value of the latest prompts document. */
export type PromptsDoc = Extract<FrameOf<"doc">, { kind: typeof PROMPTS_DOC_KIND }>["value"];

/**
 * A frame of a type that this app does not know. It is ignored, so that newer harnesses can add
 * types.
 */
export type UnhandledFrame = { type: "unhandled"; raw: JsonValue };

/** A request as it is written to the harness process, line feed included. */
export function serializeRequest(request: WireRequest): string {
  return `${JSON.stringify(request)}\n`;
}

/** Parses one line of a harness process's output; throws when it is not a frame. */
export function parseFrame(line: string): Frame | UnhandledFrame {
  const raw: JsonValue = JSON.parse(line);
  const type = typeOf(raw);
  if (type === undefined) {
    throw new Error(`malformed worker frame (missing string "type"): ${line}`);
  }
  if (!isFrameType(type)) return { type: "unhandled", raw };
  const parsed = frameSchemas[type].safeParse(raw);
  if (!parsed.success) {
    throw new Error(`malformed ${type} frame: ${describeMismatch(parsed.error)}`);
  }
  return parsed.data;
}

function typeOf(value: JsonValue): string | undefined {
  return isJsonObject(value) && typeof value.type === "string" ? value.type : undefined;
}

function isFrameType(type: string): type is FrameType {
  return Object.hasOwn(frameSchemas, type);
}

/** Reads the data of a rewind's response. */
export function parseRewindResult(data: unknown): RewindResult {
  const parsed = rewindResultSchema.safeParse(data);
  if (!parsed.success) {
    throw new Error(`malformed rewind response: ${describeMismatch(parsed.error)}`);
  }
  return parsed.data;
}

import {
  contentText,
  isContextOverflow,
  type Message,
  normalizeContext,
} from "@earendil-works/pi-ai";
import { estimateContextTokens, estimateMessageTokens } from "@earendil-works/pi-ai/utils/estimate";
import type { Entry, SavedSession, Summary } from "../session/saved-session.ts";
import type { UsableModel } from "./models.ts";
import { isWorthRetrying, waitBeforeRetry } from "./retries.ts";

/** How much of the model's context recent messages may fill, word for word, beside a summary. */
const KEPT_SHARE = 0.25;
/** How full the context may get before older messages are summarized. */
const FULL_SHARE = 0.85;
/** Tool results are cut to this length for a summary: the replies to them matter more. */
const MAX_RESULT_LENGTH = 2000;
/** A length, in characters, that is assumed to fit into any model's context. */
const MIN_ROOM = 1000;

const TASK = `You keep the notes of an assistant that works on documents for a person. Sum up the conversation below, so that the assistant can go on from your notes alone. Keep: what the person wants and has decided, what was found in which document, with the link targets of the places that matter, copied exactly, what was changed in which file, and what is still to do. Write no greeting and no comment.`;

export function isNearlyFull(messages: readonly Message[], { model }: UsableModel): boolean {
  return estimateContextTokens(messages).tokens > FULL_SHARE * model.contextWindow;
}

/**
 * Has the model summarize all but the latest part of the conversation; undefined when there is
 * nothing older.
 */
export async function summaryOf(
  session: SavedSession,
  usable: UsableModel,
  signal: AbortSignal,
  instructions = "",
): Promise<Summary | undefined> {
  const { model } = usable;
  const cut = cutOf(session.entries, KEPT_SHARE * model.contextWindow);
  const keptFrom = session.summary?.keptFrom ?? 0;
  const older = session.entries.slice(0, cut).filter(({ id }) => id >= keptFrom);
  if (older.length === 0) return undefined;
  const madeAt = Date.now();
  const transcript = [session.summary?.text ?? "", ...older.map(({ message }) => textOf(message))];
  const text = await summaryOfText(transcript.join("\n\n"), usable, signal, instructions);
  return text === undefined ? undefined : { text, keptFrom: session.entries[cut]!.id, madeAt };
}

/** Summarizes a text. Returns undefined when the request was aborted. */
async function summaryOfText(
  text: string,
  { model, stream }: UsableModel,
  signal: AbortSignal,
  instructions: string,
): Promise<string | undefined> {
  let room = 3 * FULL_SHARE * model.contextWindow;
  for (let failures = 0; ; ) {
    const conversation = `<conversation>\n${text.slice(-Math.floor(room))}\n</conversation>`;
    const content = [TASK, instructions, conversation].join("\n\n");
    const messages = [{ role: "user" as const, content, timestamp: Date.now() }];
    const reply = await (await stream(model, normalizeContext({ messages }), { signal })).result();
    if (reply.stopReason === "aborted") return undefined;
    if (reply.stopReason !== "error") return contentText(reply.content);
    // How much text fits depends on its language.
    if (isContextOverflow(reply) && room > MIN_ROOM) room /= 2;
    else if (isWorthRetrying(reply, ++failures)) await waitBeforeRetry(failures, signal);
    else throw new Error(reply.errorMessage);
  }
}

/** Where the verbatim part of the conversation starts: never between a tool call and its result. */
function cutOf(entries: readonly Entry[], tokens: number): number {
  let cut: number | undefined;
  let kept = 0;
  for (const [index, { kind, message }] of [...entries.entries()].reverse()) {
    kept += estimateMessageTokens(message);
    if (cut !== undefined && kept > tokens) break;
    if (kind !== "pi.tool-result") cut = index;
  }
  return cut ?? 0;
}

function textOf(message: Message): string {
  if (message.role === "toolResult") {
    const text = contentText(message.content);
    return `[result of ${message.toolName}] ${text.slice(0, MAX_RESULT_LENGTH)}`;
  }
  if (message.role !== "assistant") return `[person] ${contentText(message.content)}`;
  const calls = message.content.flatMap((block) =>
    block.type === "toolCall" ? `[calls ${block.name}] ${JSON.stringify(block.arguments)}` : [],
  );
  return [`[assistant] ${contentText(message.content)}`, ...calls].join("\n");
}

import {
  type Api,
  type AssistantMessage,
  isContextOverflow,
  type Message,
  type Model,
  type ToolCall,
  type ToolResultMessage,
  type UserMessage,
} from "@earendil-works/pi-ai";
import type { Entry } from "../session/saved-session.ts";

/** A message of the person or the app. */
export interface Said {
  kind: "said";
  from: number;
  to: number;
  message: UserMessage;
  /** How many requests of this model with this step were refused as too long. Another may take more. */
  overflows: number;
}

/** A reply that counts, with what its tool calls gave. */
export interface Reply {
  kind: "reply";
  /** The ids of its first and last entry. Entries of other steps may lie between them. */
  from: number;
  to: number;
  message: AssistantMessage;
  calls: ToolCall[];
  /** By the positions of their calls; a call that was interrupted has none. */
  results: (ToolResultMessage | undefined)[];
  overflows: number;
}

export type Step = Said | Reply;

/**
 * The steps of a conversation: each reply holds the results of its calls, whatever else was recorded
 * while its tools ran. Failed replies are left out, as are results whose call is not among the entries.
 */
export function stepsOf(entries: readonly Entry[], { provider, id: modelId }: Model<Api>): Step[] {
  const steps: Step[] = [];
  /** The calls without a result, by their ids; some servers give the same id to several. */
  const open = new Map<string, { reply: Reply; position: number }[]>();
  for (const { id, message } of entries) {
    const place = { from: id, to: id, overflows: 0 };
    if (message.role === "user") steps.push({ kind: "said", ...place, message });
    else if (message.role === "toolResult") {
      const call = open.get(message.toolCallId)?.shift();
      if (!call) continue;
      call.reply.results[call.position] = message;
      call.reply.to = id;
    } else if (message.role !== "assistant") continue;
    else if (message.stopReason !== "error") {
      const reply = replyOf(message, place);
      steps.push(reply);
      for (const call of reply.calls) open.delete(call.id);
      for (const [position, call] of reply.calls.entries()) {
        open.getOrInsertComputed(call.id, () => []).push({ reply, position });
      }
    } else if (
      message.provider === provider &&
      message.model === modelId &&
      isContextOverflow(message)
    ) {
      const lastReply = steps.findLastIndex(({ kind }) => kind === "reply");
      for (const step of steps.slice(Math.max(lastReply, 0))) step.overflows++;
    }
  }
  return steps;
}

function replyOf(
  message: AssistantMessage,
  place: Pick<Reply, "from" | "to" | "overflows">,
): Reply {
  // A stopped reply counts with the text that the person saw, and without its calls.
  const isStopped = message.stopReason === "aborted";
  const calls = isStopped ? [] : message.content.filter((block) => block.type === "toolCall");
  return { kind: "reply", ...place, message, calls, results: calls.map(() => undefined) };
}

/** Whether the model ended its turn with words for the person. Some servers say so of tool calls, too. */
export function isAnswer(message: Message): boolean {
  if (message.role !== "assistant" || message.stopReason !== "stop") return false;
  return hasWords(message.content) && !message.content.some(({ type }) => type === "toolCall");
}

/** Some models end their turn without a word now and then, after a tool's result or their thoughts. */
export function hasWords(content: AssistantMessage["content"]): boolean {
  return content.some((block) => block.type === "text" && block.text.trim());
}

/**
 * What the output limit cut off, where that leaves the person nothing to go on with. The agent then goes on
 * by itself.
 */
export function cutPartOf(message: Message): "call" | "thoughts" | undefined {
  if (message.role !== "assistant" || message.stopReason !== "length") return undefined;
  if (message.content.some(({ type }) => type === "toolCall")) return "call";
  return hasWords(message.content) ? undefined : "thoughts";
}

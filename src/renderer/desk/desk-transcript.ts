import { conversationCitations } from "@kyr/agent-ui/chat/markdown/conversation-citations.ts";
import type { ChatMessage, ChatPart } from "@kyr/desktop-protocol/records.ts";
import { chatMessages } from "../shared/selection.ts";
import { derive } from "../shared/store.ts";

/**
 * The selected job's transcript as of its last change that matters to the desk: a message, a tool
 * call, a citation or the end of an answer. A streamed word alone leaves it as it is.
 */
export const deskMessages = derive([chatMessages], (messages) => messages, haveSameOutline);

/** Only the messages that have changed are read, so a word costs the same in a chat of any length. */
function haveSameOutline(before: readonly ChatMessage[], after: readonly ChatMessage[]): boolean {
  if (before.length !== after.length) return false;
  return before.every(
    (old, index) => old === after[index] || outlineOf(old) === outlineOf(after[index]!),
  );
}

function outlineOf(message: ChatMessage): string {
  return JSON.stringify([
    message.id,
    message.parts.map(outlineOfPart),
    conversationCitations([message]).map(({ id, href, quote }) => [id, href, quote]),
  ]);
}

function outlineOfPart(part: ChatPart): unknown {
  if (part.kind !== "tool-call") return part.kind;
  return [part.toolCallId, part.status === "running" ? part.args : part.status];
}

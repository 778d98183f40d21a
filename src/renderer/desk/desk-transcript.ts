import { conversationCitations } from "@kyr/agent-ui/chat/markdown/conversation-citations.ts";
import type { ChatMessage, ChatPart } from "@kyr/desktop-protocol/records.ts";
import { chatMessages } from "../shared/selection.ts";
import { derive } from "../shared/store.ts";

const outlined = derive(
  [chatMessages],
  (messages) => ({ messages, outline: outlineOf(messages) }),
  (a, b) => a.outline === b.outline,
);

/**
 * The selected job's transcript as of its last change that matters to the desk: a message, a tool
 * call, a citation or the end of an answer. A streamed word alone leaves it as it is.
 */
export const deskMessages = derive([outlined], ({ messages }) => messages);

function outlineOf(messages: readonly ChatMessage[]): string {
  return JSON.stringify([
    messages.map(({ id, parts }) => [id, parts.map(outlineOfPart)]),
    conversationCitations(messages).map(({ id, href, quote }) => [id, href, quote]),
  ]);
}

function outlineOfPart(part: ChatPart): unknown {
  if (part.kind !== "tool-call") return part.kind;
  return [part.toolCallId, part.status === "running" ? part.args : part.status];
}

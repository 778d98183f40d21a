import { conversationCitations } from "@kyr/agent-ui/chat/markdown/conversation-citations.ts";
import { hasSameItems } from "@kyr/agent-ui/lib/has-same-items.ts";
import type { ChatMessage, ChatPart } from "@kyr/desktop-protocol/records.ts";
import { derive } from "../shared/store.ts";
import { readMessages } from "./read-messages.ts";

/** In characters; what is longer hardly names a file. */
const LONGEST_PATH = 300;

/**
 * The selected job's transcript as of its last change that matters to the desk: a message, a tool
 * call, a citation or the end of an answer. A streamed word alone leaves it as it is, also in a
 * document that the agent writes.
 */
export const deskMessages = derive([readMessages], (messages) => messages, haveSameOutline);

/** Only the messages that have changed are read, so a word costs the same in a chat of any length. */
function haveSameOutline(before: readonly ChatMessage[], after: readonly ChatMessage[]): boolean {
  if (before.length !== after.length) return false;
  return before.every((old, index) => {
    const message = after[index]!;
    if (old === message || hasSameItems(old.parts, message.parts)) return old.id === message.id;
    return outlineOf(old) === outlineOf(message);
  });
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
  return [part.toolCallId, part.status === "running" ? shortTextsOf(part.args) : part.status];
}

/** Without the long texts that the agent may be writing: they grow with every word. */
function shortTextsOf(args: unknown): string {
  return JSON.stringify(args, (_, value) => (isLongText(value) ? "" : value));
}

function isLongText(value: unknown): boolean {
  return typeof value === "string" && (value.length > LONGEST_PATH || value.includes("\n"));
}

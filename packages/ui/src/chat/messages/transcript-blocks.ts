import type { ChatMessage, ChatPart } from "@kyr/desktop-protocol/records.ts";

/** A step of the agent's work between its answers. */
export type ActivityPart = Extract<ChatPart, { kind: "thinking" | "tool-call" }>;

/**
 * A run of the agent's steps, which may span messages, or consecutive parts of one message. A block
 * keeps its key while it grows.
 */
export type TranscriptBlock =
  | { kind: "activity"; key: string; parts: ActivityPart[] }
  | { kind: "message"; key: string; message: ChatMessage; parts: ChatPart[] };

/** Whether a part is a finished text without anything to show. */
export function isBlank(part: ChatPart): boolean {
  return part.kind === "text" && !part.streaming && !/\S/.test(part.text);
}

/** Whether a part of this message belongs in an activity block. */
export function isActivity(part: ChatPart, { role }: ChatMessage): part is ActivityPart {
  return role === "assistant" && (part.kind === "thinking" || part.kind === "tool-call");
}

/** Groups the parts of the messages into the blocks that the transcript shows. */
export function buildTranscript(messages: readonly ChatMessage[]): TranscriptBlock[] {
  const blocks: TranscriptBlock[] = [];
  for (const message of messages) {
    for (const [index, part] of message.parts.entries()) {
      if (isBlank(part)) continue;
      const last = blocks.at(-1);
      const key = `${message.id}:${index}`;
      if (isActivity(part, message)) {
        if (last?.kind === "activity") last.parts.push(part);
        else blocks.push({ kind: "activity", key, parts: [part] });
      } else if (last?.kind === "message" && last.message === message) last.parts.push(part);
      else blocks.push({ kind: "message", key, message, parts: [part] });
    }
  }
  return blocks;
}

/** The class for the gap above a block: small within a speaker's turn, large between turns. */
export function blockSpacing(
  block: TranscriptBlock,
  previous: TranscriptBlock | undefined,
): string {
  if (!previous) return "";
  return blockRole(block) === blockRole(previous) ? "pt-2" : "pt-5";
}

function blockRole(block: TranscriptBlock): ChatMessage["role"] {
  return block.kind === "activity" ? "assistant" : block.message.role;
}

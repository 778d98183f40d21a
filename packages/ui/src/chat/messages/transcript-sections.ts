import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { hasSameItems } from "../../lib/has-same-items.ts";
import { buildTranscript, isActivity, isBlank, type TranscriptBlock } from "./transcript-blocks.ts";

/** A stretch of the transcript that is built, rendered and laid out apart from the rest. */
export interface TranscriptSection {
  readonly key: string;
  readonly messages: readonly ChatMessage[];
  readonly blocks: readonly TranscriptBlock[];
}

/** Smaller sections make every streamed word visit more of them; larger ones take longer to draw. */
const MIN_SECTION_MESSAGES = 30;

/** Caches the last section built, keyed by its first message. */
const built = new WeakMap<ChatMessage, TranscriptSection>();

/**
 * Cuts the transcript into sections, never inside a block. A section whose messages are unchanged is
 * the same object as before, so a streamed word costs as much in a long chat as in a short one.
 */
export function sectionsOf(messages: readonly ChatMessage[]): TranscriptSection[] {
  const sections: TranscriptSection[] = [];
  let start = 0;
  while (start < messages.length) {
    let end = Math.min(start + MIN_SECTION_MESSAGES, messages.length);
    while (end < messages.length && !startsBlock(messages[end]!)) end++;
    sections.push(sectionOf(messages.slice(start, end)));
    start = end;
  }
  return sections;
}

function startsBlock(message: ChatMessage): boolean {
  const first = message.parts.find((part) => !isBlank(part));
  return first !== undefined && !isActivity(first, message);
}

function sectionOf(messages: readonly ChatMessage[]): TranscriptSection {
  const first = messages[0]!;
  const known = built.get(first);
  if (known && hasSameItems(known.messages, messages)) return known;
  const section = { key: first.id, messages, blocks: buildTranscript(messages) };
  built.set(first, section);
  return section;
}

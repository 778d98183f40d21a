import {
  readCitationsWhenIdle,
  type TextPart,
} from "@kyr/agent-ui/chat/markdown/conversation-citations.ts";
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { chatMessages } from "../shared/selection.ts";
import { createStore, derive } from "../shared/store.ts";

/** In characters: how much more of a growing text is searched for citations at once. */
const READ_AT_ONCE = 5_000;

/** A text in the transcript. Its part is never changed in place, so this is also its state at one time. */
interface PlacedText {
  index: number;
  partIndex: number;
  messageId: string;
  part: TextPart;
}

/** The latest answer's last text, as far as it has been read. */
let lastRead: PlacedText | undefined;

/** Whether a text is being read while the page is idle. */
let isReading = false;

/** Counts what was read while the page was idle. */
const idleReadings = createStore(0);

/**
 * The selected job's transcript as far as its citations have been read. The end of an answer that
 * grows very fast follows when the page has time.
 */
export const readMessages = derive([chatMessages, idleReadings], (messages, _count) =>
  asFarAsRead(messages),
);

/** Whether the end of an answer is still to be read. */
export const isReadingBehind = derive(
  [chatMessages, readMessages],
  (messages, read) => messages !== read,
);

function asFarAsRead(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const text = lastAnswerText(messages);
  if (!text) return messages;
  const { index, partIndex, messageId, part } = text;
  let read = lastRead;
  if (read?.messageId !== messageId || read.partIndex !== partIndex) {
    read = { ...text, part: part.streaming ? { ...part, text: "" } : part };
  }
  const isFarAhead = part.text.length - read.part.text.length > READ_AT_ONCE;
  lastRead = isFarAhead ? read : text;
  if (!isFarAhead) return messages;
  if (!isReading) void readWhenIdle(text);
  const message = messages[index]!;
  return messages.with(index, { ...message, parts: message.parts.with(partIndex, read.part) });
}

function lastAnswerText(messages: readonly ChatMessage[]): PlacedText | undefined {
  const index = messages.findLastIndex(({ role }) => role === "assistant");
  const { id: messageId, parts } = messages[index] ?? { id: "", parts: [] };
  const partIndex = parts.findLastIndex(({ kind }) => kind === "text");
  const part = parts[partIndex];
  return part?.kind === "text" ? { index, partIndex, messageId, part } : undefined;
}

async function readWhenIdle(text: PlacedText): Promise<void> {
  const before = lastRead;
  isReading = true;
  try {
    await readCitationsWhenIdle(text.part);
  } finally {
    isReading = false;
  }
  if (lastRead === before) lastRead = text;
  idleReadings.update((count) => count + 1);
}

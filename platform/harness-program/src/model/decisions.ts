import { contentText, type Message } from "@earendil-works/pi-ai";
import {
  stripViewerContext,
  unframeDeskSelection,
  unframeNotice,
} from "@kyr/agent-protocol/notice-frame.ts";
import type { Entry } from "../session/saved-session.ts";
import { fittingLength, withoutMiddle } from "./context-shares.ts";
import { ASK_TOOL } from "./tool-names.ts";

/** Texts are cut to this length before any of them is left out. */
const MAX_LENGTH = 2000;
const LEFT_OUT = " [… the middle is left out …] ";

/**
 * What the person has asked for and decided, in their own words, as far as it fits: the first things, the
 * latest, and a note of what lies between.
 */
export function decisionsOf(entries: readonly Entry[], room: number): string {
  const whole = decisionsIn(entries);
  const [opening, ...others] = whole;
  if (opening === undefined) return "";
  const instruction = withoutMiddle(
    opening,
    Math.max(room / 2, fittingLength(whole, room)),
    LEFT_OUT,
  );
  const shortest = Math.min(MAX_LENGTH, Math.floor(room / 4));
  const longest = fittingLength(others, room - instruction.length);
  const limit = Math.max(shortest, longest);
  const texts = [instruction, ...others.map((text) => withoutMiddle(text, limit, LEFT_OUT))];
  const first = longest >= shortest ? texts.length : fittingCount(texts, room / 2);
  const latest = fittingCount(texts.slice(first).reverse(), room / 2);
  const left = texts.length - first - latest;
  return [
    ...texts.slice(0, first),
    ...(left > 0 ? [`[${left} more]`] : []),
    ...texts.slice(texts.length - latest),
  ]
    .map((text) => `- ${text}`)
    .join("\n");
}

function decisionsIn(entries: readonly Entry[]): string[] {
  /** By the ids of the calls that asked them. */
  const questions = new Map<string, unknown>();
  return entries.flatMap(({ message }) => {
    if (message.role === "user") {
      const text = personsWords(message);
      return text && !unframeNotice(text) ? [text] : [];
    }
    if (message.role === "assistant") {
      for (const block of message.content) {
        if (block.type !== "toolCall" || block.name !== ASK_TOOL) continue;
        questions.set(block.id, block.arguments.question);
      }
    }
    if (message.role !== "toolResult" || message.toolName !== ASK_TOOL || message.isError)
      return [];
    return [`To “${questions.get(message.toolCallId)}”: ${contentText(message.content)}`];
  });
}

/** A message without what the app has put before it. */
export function personsWords({ content }: Message): string {
  return unframeDeskSelection(stripViewerContext(contentText(content))).text.trim();
}

/** How many of the texts fit, from the first. */
function fittingCount(texts: readonly string[], room: number): number {
  let left = room;
  const end = texts.findIndex((text) => {
    left -= text.length;
    return left < 0;
  });
  return end < 0 ? texts.length : end;
}

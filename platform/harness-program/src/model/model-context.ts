import type { AssistantMessage, ImageContent, Message, TextContent } from "@earendil-works/pi-ai";
import type { Entry, Summary } from "../session/saved-session.ts";

/** How much image data a request holds at most, in characters; providers refuse some 30 million. */
const MAX_IMAGE_DATA = 16_000_000;
const IMAGE_REFUSED = "[This image could not be looked at.]";
const IMAGE_LEFT_OUT = "[This image is no longer here. Read its file again to look at it.]";

/**
 * The transcript as the model gets it: the older part summarized, and failed replies, unfinished tool
 * calls and old images left out.
 */
export function modelMessages(entries: readonly Entry[], summary?: Summary): Message[] {
  const recent = summary ? entries.filter((entry) => entry.id >= summary.keptFrom) : entries;
  const refusal = recent.findLastIndex(({ message }) => isPictureRefusal(message));
  const usable = recent.flatMap(({ message }, index) =>
    usablePart(index < refusal ? withImages(message, () => IMAGE_REFUSED) : message),
  );
  const messages = withLatestImages(inToolOrder(usable));
  return summary ? [summaryMessage(summary), ...messages] : messages;
}

/**
 * A reply that the person stopped counts with the text that they saw, and without its tool calls. The
 * provider's ids go with the thoughts that they belong to.
 */
function usablePart(message: Message): Message | [] {
  if (message.role !== "assistant" || !isUnfinished(message)) return message;
  const seen = message.stopReason === "aborted" ? message.content : [];
  const content = seen.flatMap((block) =>
    block.type === "text" && block.text.trim() ? { type: block.type, text: block.text } : [],
  );
  return content.length > 0 ? { ...message, content, stopReason: "stop" } : [];
}

function isUnfinished({ stopReason }: AssistantMessage): boolean {
  return stopReason === "error" || stopReason === "aborted";
}

/**
 * Moves messages that the person sent while tools were running after the tool results, because
 * providers require the results to follow their calls directly.
 */
function inToolOrder(messages: readonly Message[]): Message[] {
  const ordered: Message[] = [];
  let waiting: Message[] = [];
  let open = new Set<string>();
  for (const message of messages) {
    if (message.role === "toolResult") open.delete(message.toolCallId);
    else if (open.size > 0 && message.role === "user") {
      waiting.push(message);
      continue;
    }
    if (message.role === "assistant") {
      ordered.push(...waiting);
      waiting = [];
      open = new Set(toolCallIds(message));
    }
    ordered.push(message);
    if (open.size > 0) continue;
    ordered.push(...waiting);
    waiting = [];
  }
  return [...ordered, ...waiting];
}

/**
 * Whether a provider has refused a request because of a picture in it, such as one whose file is
 * damaged. It would refuse every later request with that picture, too.
 */
function isPictureRefusal(message: Message): boolean {
  return (
    message.role === "assistant" &&
    message.stopReason === "error" &&
    /\bimages?\b/i.test(message.errorMessage ?? "")
  );
}

function withLatestImages(messages: readonly Message[]): Message[] {
  let left = MAX_IMAGE_DATA;
  const latestFirst = messages.toReversed().map((message) =>
    withImages(message, ({ data }) => {
      left -= data.length;
      return left >= 0 ? undefined : IMAGE_LEFT_OUT;
    }),
  );
  return latestFirst.reverse();
}

/** Puts a text in the place of each image for which the function gives one. */
function withImages(message: Message, replace: (image: ImageContent) => string | undefined) {
  if (message.role !== "toolResult" || message.content.every(isText)) return message;
  const content = message.content.map((block) => {
    const text = isText(block) ? undefined : replace(block);
    return text === undefined ? block : { type: "text" as const, text };
  });
  return { ...message, content };
}

function isText(block: TextContent | ImageContent): block is TextContent {
  return block.type === "text";
}

function toolCallIds({ content }: AssistantMessage): string[] {
  return content.flatMap((block) => (block.type === "toolCall" ? block.id : []));
}

function summaryMessage({ text, madeAt }: Summary): Message {
  const content = `<summary>\nThe conversation so far, summed up to save space:\n${text}\n</summary>`;
  return { role: "user", content, timestamp: madeAt };
}

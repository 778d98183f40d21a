import type { Api, ImageContent, Message, Model, TextContent } from "@earendil-works/pi-ai";
import type { Entry } from "../session/saved-session.ts";
import { isTooWideOrHigh } from "./picture-sides.ts";

/** How much image data a request holds at most, in characters; providers refuse some 30 million. */
const MAX_IMAGE_DATA = 16_000_000;
/** Beyond this number, providers take only small pictures. */
const MAX_IMAGES = 20;
/** How much of a picture is read to find its size, in Base64: more than the metadata before it takes. */
const HEAD_LENGTH = 400_000;
/** How much context there has to be for each picture, in tokens: some five times what one takes. */
const CONTEXT_PER_IMAGE = 6000;

const IMAGE_REFUSED = "[This image could not be looked at.]";
const IMAGE_LEFT_OUT = "[This image is no longer here. Read its file again to look at it.]";

/**
 * Leaves out the pictures that this model can't take, and the oldest when there are too many for the tokens
 * that the conversation may take.
 */
export function withUsablePictures(
  messages: readonly Message[],
  model: Model<Api>,
  context: number,
): Message[] {
  let data = MAX_IMAGE_DATA;
  let count = Math.min(MAX_IMAGES, Math.ceil(context / CONTEXT_PER_IMAGE));
  const latestFirst = messages.toReversed().map((message) =>
    withImages(message, (image) => {
      if (!isTaken(image, model)) return IMAGE_REFUSED;
      data -= image.data.length;
      return data >= 0 && --count >= 0 ? undefined : IMAGE_LEFT_OUT;
    }),
  );
  return latestFirst.reverse();
}

/** Earlier versions let more pictures into the conversation. */
function isTaken({ data, mimeType }: ImageContent, { provider }: Model<Api>): boolean {
  if (provider === "ollama" && mimeType === "image/gif") return false;
  return !isTooWideOrHigh(Buffer.from(data.slice(0, HEAD_LENGTH), "base64"), mimeType);
}

/**
 * Leaves out the pictures for which a provider has refused a request, such as one whose file is damaged:
 * it would refuse every later request with them, too. Those that the model has taken before stay, unless
 * there are no others that could be the cause.
 */
export function withoutPicturesRefused(entries: readonly Entry[]): readonly Entry[] {
  const refused = new Set<number>();
  /** By model: up to where its requests have been answered. */
  const taken = new Map<string, number>();
  for (const [index, { message }] of entries.entries()) {
    if (message.role !== "assistant") continue;
    const model = `${message.provider} ${message.model}`;
    if (!isPictureRefusal(message)) {
      if (message.stopReason !== "error") taken.set(model, index);
      continue;
    }
    const suspects = (from: number) =>
      Array.from({ length: index - from }, (_, offset) => from + offset).filter(
        (at) => !refused.has(at) && hasImages(entries[at]!.message),
      );
    const latest = suspects(taken.get(model) ?? 0);
    for (const at of latest.length > 0 ? latest : suspects(0)) refused.add(at);
  }
  if (refused.size === 0) return entries;
  return entries.map((entry, index) =>
    refused.has(index)
      ? { ...entry, message: withImages(entry.message, () => IMAGE_REFUSED) }
      : entry,
  );
}

/**
 * Whether a provider has refused a request because of a picture in it. The error page of a server on the way
 * has pictures of its own.
 */
export function isPictureRefusal(message: Message): boolean {
  if (message.role !== "assistant" || message.stopReason !== "error") return false;
  const { errorMessage = "" } = message;
  return /\bimages?\b/i.test(errorMessage) && !/<html/i.test(errorMessage);
}

function hasImages(message: Message): boolean {
  return message.role === "toolResult" && !message.content.every(isText);
}

/** Puts a text in the place of each image for which the function gives one. */
function withImages(message: Message, replace: (image: ImageContent) => string | undefined) {
  if (message.role !== "toolResult" || message.content.every(isText)) return message;
  const content = message.content.toReversed().map((block) => {
    const text = isText(block) ? undefined : replace(block);
    return text === undefined ? block : { type: "text" as const, text };
  });
  return { ...message, content: content.reverse() };
}

function isText(block: TextContent | ImageContent): block is TextContent {
  return block.type === "text";
}

import { describeError } from "@kyr/agent-protocol/errors.ts";
import { z } from "zod";
import { pictureOf } from "./pictures.ts";
import { MAX_RESULT_LENGTH, type ResultPart } from "./tool.ts";

/** How many texts and pictures of one result the model gets. */
const MAX_PARTS = 50;
/** Limits a server's answer. The largest picture that providers take fits in. */
export const MAX_ANSWER_BYTES = 8_000_000;
/** The MCP library's codes for requests whose connection was closed, and for those that it gave up. */
export const [CONNECTION_CLOSED, GIVEN_UP] = [-32000, -32001];
/** The codes of errors that leave open whether the server has carried out a call. */
const OPEN_ENDS: unknown[] = [CONNECTION_CLOSED, GIVEN_UP, "ECONNRESET", 502, 504, 524];

/** What an MCP server's tool gives. Its parts are checked one by one, because there may be millions. */
export const resultSchema = z.looseObject({
  content: z.custom<unknown[]>(Array.isArray).default([]),
  /** The same as data. Some servers give nothing else. */
  structuredContent: z.unknown().optional(),
  isError: z.boolean().optional(),
});
export type CallResult = z.infer<typeof resultSchema>;

const partSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("text"), text: z.string() }),
  z.object({ type: z.literal("image"), data: z.string() }),
  z.object({ type: z.literal("resource"), resource: z.object({ text: z.string().optional() }) }),
  z.object({ type: z.literal("resource_link"), uri: z.string() }),
  z.object({ type: z.literal("audio") }),
]);

/** As much of a result as the model can take. Throws what the server reports as an error. */
export function resultContent({ content, structuredContent, isError }: CallResult): ResultPart[] {
  const hasOnlyData = content.length === 0 && structuredContent;
  const parts = fittingParts(
    hasOnlyData ? [{ type: "text", text: JSON.stringify(structuredContent) }] : content,
  );
  if (isError) throw new Error(parts.map(textOf).join("\n"));
  return parts;
}

/** The last text may still be too long. */
function fittingParts(content: readonly unknown[]): ResultPart[] {
  const taken: ResultPart[] = [];
  let room = MAX_RESULT_LENGTH;
  for (const part of content) {
    if (room <= 0 || taken.length === MAX_PARTS) {
      const left = `[${content.length - taken.length} more parts]`;
      return [...taken, { type: "text", text: left }];
    }
    const next = partContent(part);
    if (next.type === "text") room -= next.text.length;
    taken.push(next);
  }
  return taken;
}

function partContent(given: unknown): ResultPart {
  const { data: part } = partSchema.safeParse(given);
  if (!part) return { type: "text", text: "[an unreadable part]" };
  if (part.type === "image") {
    try {
      return pictureOf(Buffer.from(part.data, "base64"), "This picture");
    } catch (error) {
      return { type: "text", text: `[${describeError(error)}]` };
    }
  }
  if (part.type === "text") return { type: "text", text: part.text };
  if (part.type === "resource_link") return { type: "text", text: part.uri };
  const text = part.type === "resource" ? part.resource.text : undefined;
  return { type: "text", text: text ?? `[${part.type}]` };
}

function textOf(part: ResultPart): string {
  return part.type === "text" ? part.text : "[image]";
}

/** Throws the error of a call, with a warning where the call may have been carried out. */
export function withWarning(error: unknown): never {
  if (!OPEN_ENDS.includes((error as { code?: unknown }).code)) throw error;
  throw new Error(
    `The call may have taken effect: look before you make it again. It ended with “${describeError(error)}”.`,
    { cause: error },
  );
}

import {
  type Api,
  type AssistantMessage,
  contentText,
  type Message,
  type Model,
  type ToolResultMessage,
  type UserMessage,
} from "@earendil-works/pi-ai";
import { unframeNotice } from "@kyr/agent-protocol/notice-frame.ts";
import type { Entry, Summary } from "../session/saved-session.ts";
import { contextBeside, fitting, SHARES, textRoom, withoutMiddle } from "./context-shares.ts";
import { decisionsOf } from "./decisions.ts";
import { withoutPicturesRefused, withUsablePictures } from "./request-pictures.ts";
import { isAnswer, type Reply, stepsOf } from "./steps.ts";

/** Providers refuse messages with more than 128 calls. */
const MAX_CALLS = 100;
const MAX_HALVINGS = 4;
/** The first instruction and the question in hand keep so many characters in any context. */
const LEAST_MESSAGE = 2000;
/** What all providers take as a tool's name. */
const MAX_NAME_LENGTH = 64;
/** The ids of calls that all providers take; the second part is that of the item in one API. */
const USABLE_ID = /^[\w-]{1,40}(\|[\w-]{1,64})?$/;

const INTERRUPTED = "This call was interrupted. It has no result, but may have taken effect.";
const NO_TEXT = "(The call gave no text.)";
const CUT =
  "[Cut off here: this was more than you can read at once. Read fewer documents, or smaller parts, at a time.]";
const LEFT_OUT =
  "\n[The middle of this message is left out: it is longer than you can read at once. Tell the person so.]\n";
const SHORTENED = "\n[…]\n";
const OPENING = "(The conversation begins with your message.)";
export const GO_ON = "(Go on.)";

/** The model that gets the request, and the ids that its messages hold so far. */
interface Target {
  model: Model<Api>;
  overhead: number;
  ids: Set<string>;
}

/**
 * The conversation as this model's provider takes it, whatever is stored: each call is followed by its
 * result, thoughts go only to the model that had them, and no step takes more than its share of the
 * context. The overhead is what the instructions and tools take of that, in tokens. Every request is built
 * here.
 */
export function modelMessages(
  entries: readonly Entry[],
  summary: Summary | undefined,
  model: Model<Api>,
  overhead = 0,
): Message[] {
  const recent = summary ? entries.filter(({ id }) => id >= summary.keptFrom) : entries;
  const target: Target = { model, overhead, ids: new Set() };
  const steps = stepsOf(withoutPicturesRefused(recent), model);
  const messages = steps.flatMap((step) =>
    step.kind === "said"
      ? fitted(step.message, roomAfter(step.overflows, target, SHARES.step))
      : repeated(step, target),
  );
  const last = steps.at(-1);
  if (summary) messages.unshift(...summedUp(summary, entries, target, last?.overflows));
  // Providers want the person to have the first word, and the last one or a tool's result.
  const [first] = messages;
  if (first?.role === "assistant") messages.unshift(personSays(OPENING, first));
  // A model that ended its turn without a word would do so again if it were only asked the same.
  if (last?.kind === "reply" && last.calls.length === 0) {
    messages.push(personSays(GO_ON, last.message));
  }
  return withUsablePictures(messages, model, contextBeside(overhead, model));
}

/** What a request holds word for word of the tools' results, and of what the model has given them. */
export function toolTextsIn(messages: readonly Message[]): string[] {
  return messages
    .flatMap(({ role, content }) => {
      if (role === "user" || role === "system" || typeof content === "string") return [];
      return content.flatMap((block): unknown[] => {
        if (block.type === "toolCall") return Object.values(block.arguments);
        return role === "toolResult" && block.type === "text" ? [block.text] : [];
      });
    })
    .filter((text) => typeof text === "string");
}

function personSays(content: string, { timestamp }: Message): Message {
  return { role: "user", content, timestamp };
}

/**
 * Each refusal of a request as too long halves what its steps and the summary may take. What is short stays
 * whole, however often the person has tried.
 */
function roomAfter(
  overflows: number,
  { model, overhead }: Target,
  share: number,
  least = 0,
): number {
  return Math.max(textRoom(model, share, overhead), least) / 2 ** Math.min(overflows, MAX_HALVINGS);
}

function fitted(message: UserMessage, room: number, note = LEFT_OUT): UserMessage {
  const { content } = message;
  if (typeof content !== "string") return message;
  if (!content.trim()) return { ...message, content: GO_ON };
  // The person doesn't know of the app's notices, so nothing is to be told about them.
  const cut = unframeNotice(content) ? SHORTENED : note;
  return { ...message, content: withoutMiddle(content, room, cut) };
}

/** A reply with the results of its calls. One with very many calls becomes several. */
function repeated(step: Reply, target: Target): Message[] {
  const content = repeatable(step, target);
  if (content.length === 0) return [];
  const calls = content.filter((block) => block.type === "toolCall");
  const { message } = step;
  if (calls.length === 0) return [{ ...message, content, stopReason: "stop" }];
  const results = fittingResults(step, roomAfter(step.overflows, target, SHARES.step));
  const messages: Message[] = [];
  for (let start = 0; start < calls.length; start += MAX_CALLS) {
    const some = calls.slice(start, start + MAX_CALLS);
    const rest = start === 0 ? content.filter((block) => block.type !== "toolCall") : [];
    const isWhole = some.length === calls.length;
    messages.push(
      { ...message, content: isWhole ? content : [...rest, ...some], stopReason: "toolUse" },
      ...some.map(({ id, name }, index) => ({
        ...results[start + index]!,
        toolCallId: id,
        toolName: name,
      })),
    );
  }
  return messages;
}

/** What a reply repeats to the model: nothing that its provider would refuse. */
function repeatable({ message, from }: Reply, { model, ids }: Target) {
  const isOwn =
    message.stopReason !== "aborted" &&
    message.provider === model.provider &&
    message.api === model.api &&
    message.model === model.id;
  let calls = 0;
  const content = message.content.flatMap((block): AssistantMessage["content"] => {
    // Its ids and signatures go with the thoughts that they belong to.
    if (block.type === "thinking") return isOwn && block.thinkingSignature ? [block] : [];
    if (block.type === "text") {
      if (isOwn) return [block];
      return block.text.trim() ? [{ type: "text", text: block.text }] : [];
    }
    if (message.stopReason === "aborted") return [];
    const isUsable = isOwn && USABLE_ID.test(block.id) && !ids.has(block.id);
    const id = isUsable ? block.id : `call_${from}_${calls}`;
    calls++;
    ids.add(id);
    const name = block.name.replace(/[^\w-]/g, "_").slice(0, MAX_NAME_LENGTH) || "unnamed";
    return [{ ...block, id, name, arguments: wellFormed(block.arguments) }];
  });
  // Thoughts have to lead to something, but a reply may have ended or been cut off before.
  const end = content.findLastIndex(
    (block) => block.type === "toolCall" || (block.type === "text" && block.text.trim()),
  );
  return content.slice(0, end + 1);
}

/** An object without halves of characters, which providers refuse. */
function wellFormed(args: unknown): Record<string, never> {
  const isObject = typeof args === "object" && args !== null && !Array.isArray(args);
  if (!isObject) return {};
  return JSON.parse(
    JSON.stringify(args, (_, value) => (typeof value === "string" ? value.toWellFormed() : value)),
  );
}

/** A result for each call, without empty texts, cut so that all of them fit into the room together. */
function fittingResults({ message, calls, results }: Reply, room: number): ToolResultMessage[] {
  const { timestamp } = message;
  const given = calls.map(({ id, name }, index): ToolResultMessage => {
    const result = results[index] ?? {
      role: "toolResult",
      toolCallId: id,
      toolName: name,
      content: [{ type: "text", text: INTERRUPTED }],
      isError: true,
      timestamp,
    };
    const content = result.content.filter((block) => block.type !== "text" || block.text.trim());
    return { ...result, content: content.length > 0 ? content : [{ type: "text", text: NO_TEXT }] };
  });
  const texts = given.flatMap(({ content }) =>
    content.flatMap((block) => (block.type === "text" ? block.text : [])),
  );
  const fittingTexts = fitting(texts, room, CUT).values();
  return given.map((result) => ({
    ...result,
    content: result.content.map((block) =>
      block.type === "text" ? { ...block, text: fittingTexts.next().value! } : block,
    ),
  }));
}

/** The summary, and after it what the person said in that part and has got no answer to yet. */
function summedUp(
  { text, keptFrom, madeAt }: Summary,
  entries: readonly Entry[],
  target: Target,
  overflows = 0,
): Message[] {
  const room = (share: number, least = 0) => roomAfter(overflows, target, share, least);
  const questionRoom = room(SHARES.question, LEAST_MESSAGE);
  const questions = unansweredBefore(keptFrom, entries, questionRoom);
  const older = entries.filter((entry) => entry.id < keptFrom && !questions.includes(entry));
  const decisions = decisionsOf(older, room(SHARES.decisions, 2 * LEAST_MESSAGE));
  const sections = [
    `The conversation so far, summed up to save space:\n${withoutMiddle(text, room(1), SHORTENED)}`,
    ...(decisions
      ? [`What the person said in it, from the first message on, word for word:\n${decisions}`]
      : []),
  ];
  const content = `<summary>\n${sections.join("\n\n")}\n</summary>`;
  const summary: Message = { role: "user", content, timestamp: madeAt };
  const asked = questions.map(({ message }) =>
    fitted(message as UserMessage, questionRoom, SHORTENED),
  );
  return [summary, ...asked];
}

/** The person's messages since the last answer: the latest, and those before it that fit beside it. */
function unansweredBefore(keptFrom: number, entries: readonly Entry[], room: number): Entry[] {
  const answered = entries.findLastIndex(({ message }) => isAnswer(message));
  const asked = entries
    .slice(answered + 1)
    .filter(({ id, kind }) => id < keptFrom && kind === "pi.user");
  let left = room;
  const tooLong = asked.findLastIndex(({ message }) => {
    left -= contentText(message.content).length;
    return left < 0;
  });
  return asked.slice(Math.min(tooLong + 1, asked.length - 1));
}

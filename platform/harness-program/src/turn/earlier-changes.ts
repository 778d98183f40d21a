import { resolve } from "node:path";
import { contentText, type ToolCall, type ToolResultMessage } from "@earendil-works/pi-ai";
import {
  EARLIER_CHANGES_TAG,
  frameNotice,
  unframeNotice,
} from "@kyr/agent-protocol/notice-frame.ts";
import { fittingLength, withoutMiddle } from "../model/context-shares.ts";
import { personsWords } from "../model/decisions.ts";
import { quoted } from "../model/quoted-lines.ts";
import { READ_TOOL } from "../model/tool-names.ts";
import {
  type Change,
  callIn,
  type Entry,
  type Place,
  type SavedSession,
} from "../session/saved-session.ts";
import { textsIn } from "../tools/portion.ts";
import { fittingLines } from "../tools/tool.ts";

/** How long the list of calls may be, in characters. */
const ROOM = 5000;
/** How much is told of what the documents said before, in characters. */
const TEXTS_ROOM = 8000;
/** What a text in a call keeps in any case: enough to find the passage. */
const LEAST_TEXT = 60;
const MAX_REQUEST = 200;
const MAX_REST = 500;
const LEFT_OUT = " […] ";

const OWN_WORK = "These calls of yours have changed something, or may have, the oldest first:";
const OTHERS_WORK =
  "Another assistant has worked on these requests, and may have changed documents for them:";
const ADVICE =
  "Read these documents before you change them: the person may have undone or changed some of this since. Where the next message asks for the same again, it wants it done once: finish or improve what is there, and do nothing on top of it. Where it asks for something else than the message that it replaces, start from what the documents said before these changes, and undo what it no longer asks for. Leave what came later as it is, unless the next message is about it.";

/**
 * Going back in a conversation takes back what was said, but not what was done to the documents. This
 * notice tells the agent of the changes that the conversation doesn't know of, if there are any.
 */
export function earlierChangesNotice({
  entries,
  changes,
  importedReplies,
  job,
}: Pick<SavedSession, "entries" | "changes" | "importedReplies" | "job">): string | undefined {
  const known = new Set(entries.map(({ id }) => id));
  // The last notice told of all that had been changed until then.
  const told = entries.findLast(isEarlierChangesNotice)?.id ?? 0;
  const isUntold = ({ replyId }: Place) => replyId > told && !known.has(replyId);
  const untold = changes.filter(isUntold);
  const foreign = importedReplies.filter(isUntold);
  if (untold.length + foreign.length === 0) return undefined;
  const place = lastMessageBefore(entries);
  const text = [
    "The person went back to this point of the conversation. That did not undo what had been done to documents after it.",
    ...(foreign.length > 0 ? [OTHERS_WORK, ...requestsOf(foreign, place)] : []),
    ...(untold.length > 0 ? [OWN_WORK, ...listOf(untold, place)] : []),
    ...textsBefore(untold, known, job.workdir),
    ADVICE,
  ].join("\n\n");
  return frameNotice(EARLIER_CHANGES_TAG, text.toWellFormed());
}

function isEarlierChangesNotice({ kind, message }: Entry): boolean {
  if (kind !== "tessary.notice") return false;
  return unframeNotice(contentText(message.content))?.tag === EARLIER_CHANGES_TAG;
}

/** The id of the last message before a position, by default the end; notices of the app don't count. */
function lastMessageBefore(entries: readonly Entry[], end = entries.length): number | undefined {
  return entries.findLast(({ kind }, index) => index < end && kind !== "tessary.notice")?.id;
}

/** The calls by the messages that asked for them, and what is left out of them. */
function listOf(changes: readonly Change[], place: number | undefined): string[] {
  const longest = Math.max(LEAST_TEXT, Math.floor(ROOM / changes.length / 3));
  const lines = fittingLines(
    changes.map((change) => `- ${describeCall(change, longest)}`),
    ROOM,
  );
  const groups = Map.groupBy(lines.keys(), (index) => requestOf(changes[index]!, place));
  const rest = changes.slice(lines.length);
  return [
    ...Array.from(groups, ([request, indexes]) =>
      [`For ${request}:`, ...indexes.map((index) => lines[index])].join("\n"),
    ),
    ...(rest.length > 0 ? [`And ${rest.length} more: ${countsOf(rest)}`] : []),
  ];
}

function describeCall(change: Change, longest: number): string {
  const { entries, replyId, callId } = change;
  const { name, arguments: args } = callOf(change);
  const result = entries.find(
    ({ id, message }) =>
      id > replyId && message.role === "toolResult" && message.toolCallId === callId,
  )?.message as ToolResultMessage | undefined;
  const given = JSON.stringify(args, (_, value) =>
    typeof value === "string" ? withoutMiddle(value, longest, LEFT_OUT) : value,
  );
  // A call may fail or be interrupted after it has changed something.
  return `${name} ${given}${result?.isError === false ? "" : " (not finished: it may not be there)"}`;
}

/** The person's messages that these replies answered, as many as fit. */
function requestsOf(replies: readonly Place[], place: number | undefined): string[] {
  const requests = new Set(replies.map((reply) => `- ${requestOf(reply, place)}`));
  return [fittingLines(requests, ROOM).join("\n")];
}

/** The message that a reply belongs to, and what has become of it. */
function requestOf({ entries, replyId }: Place, place: number | undefined): string {
  const asked = entries.findLastIndex(({ id, kind }) => id < replyId && kind === "pi.user");
  const request = entries[asked];
  const words = request ? personsWords(request.message).replace(/\s+/g, " ") : "";
  const isReplaced = lastMessageBefore(entries, asked) === place;
  const fate = isReplaced ? "which the next message replaces" : "which came later";
  return `“${withoutMiddle(words, MAX_REQUEST, LEFT_OUT)}”, ${fate}`;
}

/**
 * What the agent had read of each document before it first changed it, where the conversation no longer
 * holds that. Many calls, such as one that writes a whole file, don't say what they replaced.
 */
function textsBefore(
  changes: readonly Change[],
  known: ReadonlySet<number>,
  folder: string,
): string[] {
  const fileOf = (call: ToolCall) => {
    const { path } = call.arguments;
    return typeof path === "string" ? resolve(folder, path) : undefined;
  };
  const byFile = Map.groupBy(changes, (change) => fileOf(callOf(change)));
  byFile.delete(undefined);
  const texts = Array.from(byFile, ([file, [first]]) => {
    const readings = readingsBefore(first!).filter(
      ({ id, call }) => !known.has(id) && fileOf(call) === file,
    );
    const text = [...new Set(readings.map(({ words }) => words))].join("\n");
    return { path: callOf(first!).arguments.path, text };
  }).filter(({ text }) => text);
  const longest = fittingLength(
    texts.map(({ text }) => text),
    TEXTS_ROOM,
  );
  return texts.map(
    ({ path, text }) =>
      `Before these changes, you had read in ${JSON.stringify(path)}:\n${quoted(withoutMiddle(text, longest, LEFT_OUT))}`,
  );
}

/** The readings of documents before the reply with this change, each with its words alone. */
function readingsBefore({ entries, replyId }: Change) {
  return entries.flatMap(({ id, message }) => {
    if (id > replyId || message.role !== "toolResult" || message.isError) return [];
    if (message.toolName !== READ_TOOL) return [];
    const { toolCallId: callId } = message;
    const reply = entries.findLast((entry) => entry.id < id && callIn(entry.message, callId));
    // A damaged file may lack the reply.
    const call = reply && callIn(reply.message, callId);
    return call ? { id, call, words: textsIn(contentText(message.content)) } : [];
  });
}

/** How often each tool was called for each document. */
function countsOf(changes: readonly Change[]): string {
  const calls = changes
    .map(callOf)
    .map(({ name, arguments: { path } }) => (typeof path === "string" ? `${name} ${path}` : name));
  const counts = Array.from(
    Map.groupBy(calls, (call) => call),
    ([call, { length }]) => `${call} (${length})`,
  );
  return withoutMiddle(counts.join(", "), MAX_REST, LEFT_OUT);
}

function callOf({ entries, replyId, callId }: Change): ToolCall {
  return callIn(entries.findLast(({ id }) => id === replyId)!.message, callId)!;
}

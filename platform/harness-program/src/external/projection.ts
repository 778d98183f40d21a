import type { AssistantMessage } from "@earendil-works/pi-ai";
import { IMPORTED, type NewEntry, NO_USAGE } from "../session/saved-session.ts";
import { type Call, type Conversation, filledText, oneLine, type Step } from "./source.ts";

/** "verbatim" keeps each tool call with its result; "narrated" has a line for each run of calls. */
export type Projection = "narrated" | "verbatim";

const NO_RESULT = { text: "The conversation has no result of this call.", isError: true };

/** The most steps of one message. */
const MAX_RUN = 20;

/** The most distinct calls named for a run, and the length limit of each one's argument. */
const MAX_NAMED_CALLS = 5;
const MAX_SUBJECT_LENGTH = 60;

/**
 * Builds the transcript of a job that continues a conversation. `author` is recorded as its model.
 */
export function project(
  { steps, results }: Conversation,
  projection: Projection,
  author: string,
): NewEntry[] {
  const entries: NewEntry[] = [];
  let timestamp = steps.find(({ at }) => at)?.at ?? Date.now();
  const addReply = (content: AssistantMessage["content"]) =>
    entries.push({ kind: "pi.assistant", message: replyOf(content, author, timestamp) });

  for (const run of runsOf(projection === "narrated" ? narrate(steps) : steps)) {
    const first = run[0]!;
    timestamp = first.at ?? timestamp;
    if (first.kind === "person") {
      entries.push({ kind: "pi.user", message: { role: "user", content: first.text, timestamp } });
      continue;
    }
    const text = run.flatMap((step) => (step.kind === "call" ? [] : step.text)).join("\n\n");
    // Providers refuse ids that repeat, and ids and names with other characters than these.
    const calls = run.filter(isCall).map((call, index) => ({
      id: `imported_${entries.length}_${index}`,
      name: call.name.replace(/[^\w-]/g, "_").slice(0, 64) || "tool",
      input: call.input,
      result: results.get(call.id) ?? NO_RESULT,
    }));
    addReply([
      ...(text ? [{ type: "text" as const, text }] : []),
      ...calls.map(({ id, name, input }) => ({
        type: "toolCall" as const,
        id,
        name,
        arguments: input as never,
      })),
    ]);
    for (const { id: toolCallId, name: toolName, result } of calls) {
      const content = [{ type: "text" as const, text: result.text }];
      const { isError } = result;
      entries.push({
        kind: "pi.tool-result",
        message: { role: "toolResult", toolCallId, toolName, content, isError, timestamp },
      });
    }
  }
  return entries;
}

function isCall(step: Step): step is Call {
  return step.kind === "call";
}

/**
 * The steps of each message: a prompt, or the assistant's texts with the calls that follow them. Very many
 * calls become several messages, because the model gets only so much of the results of each.
 */
function runsOf(steps: readonly Step[]): Step[][] {
  return groupAdjacent(
    steps,
    (before, step, count) =>
      before.kind !== "person" &&
      count < MAX_RUN &&
      (isCall(step) || (step.kind === "assistant" && !isCall(before))),
  );
}

/** Replaces each run of calls by a line of the assistant. */
function narrate(steps: readonly Step[]): Step[] {
  return groupAdjacent(steps, (before, step) => isCall(before) && isCall(step)).map((run) => {
    const first = run[0]!;
    if (!isCall(first)) return first;
    const calls = [...new Set(run.filter(isCall).map(describeCall))];
    const others = calls.length - MAX_NAMED_CALLS;
    const named = calls.slice(0, MAX_NAMED_CALLS).join(", ");
    const text = `(Tools used: ${named}${others > 0 ? `, and ${others} more` : ""}.)`;
    return { kind: "assistant", text, at: first.at };
  });
}

/** The tool's name and its first text argument, mostly a path or a command, as Markdown code. */
function describeCall({ name, input }: Call): string {
  const subject = Object.values(input)
    .map((value) => (Array.isArray(value) ? value.filter(filledText).join(" ") : filledText(value)))
    .find(Boolean);
  const line = oneLine(`${name} ${subject ?? ""}`, name.length + MAX_SUBJECT_LENGTH);
  return `\`${line.replaceAll("`", "'")}\``;
}

function groupAdjacent(
  steps: readonly Step[],
  joins: (before: Step, step: Step, count: number) => boolean,
) {
  const groups: Step[][] = [];
  for (const step of steps) {
    const group = groups.at(-1);
    if (group && joins(group.at(-1)!, step, group.length)) group.push(step);
    else groups.push([step]);
  }
  return groups;
}

function replyOf(
  content: AssistantMessage["content"],
  author: string,
  timestamp: number,
): AssistantMessage {
  return {
    role: "assistant",
    content,
    api: "imported",
    provider: IMPORTED,
    model: author,
    usage: NO_USAGE,
    stopReason: content.some(({ type }) => type === "toolCall") ? "toolUse" : "stop",
    timestamp,
  };
}

import { describeError } from "@kyr/agent-protocol/errors.ts";
import { type Stoppable, untilStopped } from "@kyr/node-kit/until-aborted.ts";
import type { Schema, Static } from "./parameters.ts";

/** A tool as the agent calls it. It knows nothing of the library that runs the agent. */
export interface Tool {
  name: string;
  /** Tells the model what the tool does and when to use it. */
  description: string;
  /** The JSON Schema of its arguments, against which they are checked before a call. */
  parameters: Schema;
  /** Whether the tool has side effects. Such calls of one reply run in order, not concurrently. */
  changes: boolean;
  execute: (
    id: string,
    args: object,
    signal?: AbortSignal,
    listeners?: CallListeners,
  ) => Promise<ResultPart[]>;
}

export interface CallListeners {
  /** Gets what the tool has printed so far. */
  show?: (output: string) => void;
  /** Called once, before the tool changes anything outside the conversation. */
  onChange?: () => void;
}

export type ResultPart = TextPart | Picture;

export interface TextPart {
  type: "text";
  text: string;
}

export interface Picture {
  type: "image";
  /** The file's bytes in Base64. */
  data: string;
  mimeType: string;
}

/** What a tool may need besides its arguments. */
export interface Call extends Stoppable {
  /** The id under which the chat shows the call. */
  id: string;
  /** Shows what the tool has printed so far. */
  show: (output: string) => void;
}

export interface ToolDefinition<Parameters extends Schema>
  extends Pick<Tool, "name" | "description">,
    Partial<Pick<Tool, "changes">> {
  parameters: Parameters;
  /** Returns the result for the model. What it throws goes to the model, too, as a failure. */
  run: (args: Static<Parameters>, call: Call) => Promise<string | ResultPart[]>;
}

export function defineTool<Parameters extends Schema>({
  run,
  changes = false,
  ...definition
}: ToolDefinition<Parameters>): Tool {
  return {
    ...definition,
    changes,
    async execute(id, args, signal = new AbortController().signal, listeners = {}) {
      const { show = () => {}, onChange = () => {} } = listeners;
      let hasBegun = !changes;
      // Stopping the agent must not wait for a person, a server or a long document.
      const result = await untilStopped((stoppable) => {
        const beginChange = () => {
          stoppable.beginChange();
          if (!hasBegun) onChange();
          hasBegun = true;
        };
        return run(args as Static<Parameters>, { id, show, ...stoppable, beginChange });
      }, signal).catch((cause) => {
        throw new Error(shortText(describeError(cause)), { cause });
      });
      const parts = typeof result === "string" ? [{ type: "text" as const, text: result }] : result;
      return parts.map(shortened);
    },
  };
}

/** How much text a result holds at most, in characters. */
export const MAX_RESULT_LENGTH = 40_000;
/** The part of that limit that is left for the lines below a heading. */
export const MAX_LINES_LENGTH = MAX_RESULT_LENGTH - 2000;

function shortened(part: ResultPart): ResultPart {
  return part.type === "text" ? { ...part, text: shortText(part.text) } : part;
}

function shortText(text: string): string {
  if (text.length <= MAX_RESULT_LENGTH) return text;
  const left = text.length - MAX_RESULT_LENGTH;
  return `${text.slice(0, MAX_RESULT_LENGTH)}… [${left} more characters]`;
}

/** As many of the lines as fit into a result, at least one; a line that is too long for it is cut. */
export function fittingLines(lines: Iterable<string>, room = MAX_LINES_LENGTH): string[] {
  const fitting: string[] = [];
  let left = room;
  for (const line of lines) {
    left -= line.length + 1;
    if (left < 0 && fitting.length > 0) break;
    fitting.push(line.length > room ? `${line.slice(0, room)}…` : line);
  }
  return fitting;
}

/** As many of the lines as fit into a result, and how many more there are. */
export function listed(lines: readonly string[]): string {
  const shown = fittingLines(lines);
  const left = lines.length - shown.length;
  return [...shown, ...(left > 0 ? [`… and ${left} more`] : [])].join("\n");
}

/** A number with its noun, such as "1 block" or "2 blocks". */
export function counted(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? "" : "s"}`;
}

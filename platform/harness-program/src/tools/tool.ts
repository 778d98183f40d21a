import type { AgentTool } from "@earendil-works/pi-agent-core";
import type { ImageContent, TextContent } from "@earendil-works/pi-ai";
import type { Static } from "@earendil-works/pi-schema";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { type Stoppable, untilStopped } from "@kyr/node-kit/until-aborted.ts";

/** What a tool may need besides its arguments. */
export interface Call extends Stoppable {
  /** The id under which the chat shows the call. */
  id: string;
  /** Shows what the tool has printed so far. */
  show: (output: string) => void;
}

export interface ToolDefinition<Parameters extends object> {
  name: string;
  /** Tells the model what the tool does and when to use it. */
  description: string;
  parameters: Parameters;
  /** Whether the tool has side effects. Such calls of one reply run in order, not concurrently. */
  changes?: boolean;
  /** Returns the result for the model. What it throws goes to the model, too, as a failure. */
  run: (args: Static<Parameters>, call: Call) => Promise<string | (TextContent | ImageContent)[]>;
}

export function defineTool<Parameters extends object>(
  definition: ToolDefinition<Parameters>,
): AgentTool<Parameters> {
  const { name, description, parameters, changes, run } = definition;
  return {
    name,
    label: name,
    description,
    parameters,
    ...(changes && { executionMode: "sequential" }),
    async execute(id, args, signal = new AbortController().signal, onUpdate) {
      const show = (output: string) => onUpdate?.({ content: textContent(output), details: {} });
      // Stopping the agent must not wait for a person, a server or a long document.
      const result = await untilStopped(
        (stoppable) => run(args as Static<Parameters>, { id, show, ...stoppable }),
        signal,
      ).catch((cause) => {
        throw new Error(shortText(describeError(cause)), { cause });
      });
      const content = typeof result === "string" ? textContent(result) : result;
      return { content: content.map(shortened), details: {} };
    },
  };
}

function textContent(text: string): TextContent[] {
  return [{ type: "text", text }];
}

/** How much text a result holds at most, in characters. */
export const MAX_RESULT_LENGTH = 40_000;
/** The part of that limit that is left for the lines below a heading. */
export const MAX_LINES_LENGTH = MAX_RESULT_LENGTH - 2000;

function shortened<Part extends TextContent | ImageContent>(part: Part): Part {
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

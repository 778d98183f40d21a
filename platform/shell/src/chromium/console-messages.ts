import type { Protocol } from "devtools-protocol/types/protocol.js";
import type { ConsoleMessage } from "../page.ts";

type Level = ConsoleMessage["level"];

const CALL_LEVELS: Record<string, Level> = { debug: 0, warning: 2, error: 3, assert: 3 };
const LOG_LEVELS: Record<Protocol.Log.LogEntry["level"], Level> = {
  verbose: 0,
  info: 1,
  warning: 2,
  error: 3,
};

/** What a script wrote to the console. */
export function consoleMessageOf(call: Protocol.Runtime.ConsoleAPICalledEvent): ConsoleMessage {
  const text = call.args.map(textOf).join(" ");
  const place = call.stackTrace?.callFrames[0];
  return { level: CALL_LEVELS[call.type] ?? 1, text, ...placeOf(place?.url, place?.lineNumber) };
}

/** An error that no script caught. */
export function exceptionMessageOf(details: Protocol.Runtime.ExceptionDetails): ConsoleMessage {
  const text = `${details.text} ${details.exception ? textOf(details.exception) : ""}`.trim();
  return { level: 3, text, ...placeOf(details.url, details.lineNumber) };
}

/** What the browser itself has to say about a page, such as a refused request. */
export function logMessageOf(entry: Protocol.Log.LogEntry): ConsoleMessage {
  return {
    level: LOG_LEVELS[entry.level],
    text: entry.text,
    ...placeOf(entry.url, entry.lineNumber),
  };
}

function placeOf(
  source: string | undefined,
  line: number | undefined,
): Pick<ConsoleMessage, "source" | "line"> {
  if (!source) return {};
  return line === undefined ? { source } : { source, line: line + 1 };
}

function textOf(value: Protocol.Runtime.RemoteObject): string {
  if (value.type === "string") return value.value;
  if (value.type === "undefined") return "undefined";
  return value.description ?? JSON.stringify(value.value);
}

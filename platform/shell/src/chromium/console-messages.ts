import type { Protocol } from "devtools-protocol/types/protocol.js";
import type { ConsoleMessage } from "../page.ts";
import type { DevToolsSession } from "./devtools.ts";

type Level = ConsoleMessage["level"];

const CALL_LEVELS: Record<string, Level> = { debug: 0, warning: 2, error: 3, assert: 3 };
const LOG_LEVELS: Record<Protocol.Log.LogEntry["level"], Level> = {
  verbose: 0,
  info: 1,
  warning: 2,
  error: 3,
};

/** Calls the listener once for each console message of a target. */
export function followConsole(
  session: DevToolsSession,
  listener: (message: ConsoleMessage) => void,
): void {
  // After a reload the browser replays earlier messages, in order within each kind.
  const last = { call: 0, exception: 0, entry: 0 };
  const emitOnce = (kind: keyof typeof last, time: number, message: ConsoleMessage) => {
    if (time <= last[kind]) return;
    last[kind] = time;
    listener(message);
  };
  session.on("Runtime.consoleAPICalled", (call) =>
    emitOnce("call", call.timestamp, messageOfCall(call)),
  );
  session.on("Runtime.exceptionThrown", ({ timestamp, exceptionDetails }) =>
    emitOnce("exception", timestamp, messageOfException(exceptionDetails)),
  );
  session.on("Log.entryAdded", ({ entry }) =>
    emitOnce("entry", entry.timestamp, messageOfEntry(entry)),
  );
}

/** What a script wrote to the console. */
function messageOfCall(call: Protocol.Runtime.ConsoleAPICalledEvent): ConsoleMessage {
  const text = call.args.map(textOf).join(" ");
  const place = call.stackTrace?.callFrames[0];
  return { level: CALL_LEVELS[call.type] ?? 1, text, ...placeOf(place?.url, place?.lineNumber) };
}

/** An error that no script caught. */
function messageOfException(details: Protocol.Runtime.ExceptionDetails): ConsoleMessage {
  const text = `${details.text} ${details.exception ? textOf(details.exception) : ""}`.trim();
  return { level: 3, text, ...placeOf(details.url, details.lineNumber) };
}

/** A message of the browser itself, such as a refused request. */
function messageOfEntry(entry: Protocol.Log.LogEntry): ConsoleMessage {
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

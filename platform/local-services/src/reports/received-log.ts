import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { dirname, join } from "node:path";

/** What the services are sent and keep: traces of shared chats, and crash reports. */
export type ReceivedKind = "traces" | "crashes";

/** The file, with one JSON value a line, that holds the newest of what has arrived. */
export function receivedFile(dataFolder: string, kind: ReceivedKind): string {
  return join(dataFolder, "received", `${kind}.jsonl`);
}

/** Appends a value. A file that would grow beyond `maxBytes` first replaces the one before it. */
export function appendBounded(file: string, value: unknown, maxBytes: number): void {
  const line = Buffer.from(`${JSON.stringify(value)}\n`);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (size > 0 && size + line.length > maxBytes) renameSync(file, `${file}.old`);
  appendFileSync(file, line, { mode: 0o600 });
}

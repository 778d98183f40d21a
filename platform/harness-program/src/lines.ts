import type { Readable } from "node:stream";

/**
 * Hands over each line of a stream that is ended by a line feed, and nothing else: the line reader of
 * the runtime also parts lines at characters that may stand in a JSON text.
 */
export function onLine(input: Readable, take: (line: string) => void): void {
  let pieces: string[] = [];
  input.setEncoding("utf8").on("data", (chunk: string) => {
    let start = 0;
    for (let end = chunk.indexOf("\n"); end >= 0; end = chunk.indexOf("\n", start)) {
      pieces.push(chunk.slice(start, end));
      take(pieces.join(""));
      pieces = [];
      start = end + 1;
    }
    if (start < chunk.length) pieces.push(chunk.slice(start));
  });
}

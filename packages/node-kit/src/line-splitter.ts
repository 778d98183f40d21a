import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";

/**
 * The longest line in UTF-16 units: far above any frame, and below the engine's limit for strings.
 */
export const MAX_LINE_LENGTH = 256 * 1024 * 1024;

/** How much of an overlong line is kept, so that a log can identify it. */
const SHORTENED_LENGTH = 1000;

/**
 * Splits a stream of UTF-8 bytes into lines. An overlong line is truncated, so that a runaway
 * process can't fill the memory.
 */
export class LineSplitter {
  readonly #decoder = new StringDecoder("utf8");
  readonly #maxLength: number;
  #rest = "";
  #shortened = false;

  constructor(maxLength = MAX_LINE_LENGTH) {
    this.#maxLength = maxLength;
  }

  /** The lines that these bytes complete, without their line ends. */
  push(bytes: Uint8Array): string[] {
    const [first = "", ...others] = this.#decoder.write(bytes).split("\n");
    const lines: string[] = [];
    this.#extend(first);
    for (const piece of others) {
      lines.push(this.#takeLine());
      this.#extend(piece);
    }
    return lines;
  }

  /** The last line, if it had no line end. */
  end(): string[] {
    this.#extend(this.#decoder.end());
    return this.#rest === "" ? [] : [this.#takeLine()];
  }

  #extend(piece: string) {
    if (this.#shortened) return;
    this.#rest += piece;
    if (this.#rest.length <= this.#maxLength) return;
    this.#rest = this.#rest.slice(0, SHORTENED_LENGTH);
    this.#shortened = true;
  }

  #takeLine(): string {
    const line = this.#rest;
    this.#rest = "";
    this.#shortened = false;
    return line.endsWith("\r") ? line.slice(0, -1) : line;
  }
}

/**
 * Calls the listener with each complete line of a byte stream. Node's `readline` would also split at
 * U+2028 and U+2029, which may stand inside a JSON text.
 */
export function onLine(input: Readable, listener: (line: string) => void): void {
  const splitter = new LineSplitter();
  input.on("data", (bytes: Uint8Array) => {
    for (const line of splitter.push(bytes)) listener(line);
  });
}

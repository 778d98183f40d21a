import type { Readable, Writable } from "node:stream";
import { type Frame, parseFrame, type UnhandledFrame } from "@kyr/agent-protocol/wire.ts";
import { LineSplitter } from "@kyr/node-kit/line-splitter.ts";

export interface FrameHandlers {
  onFrame(frame: Frame | UnhandledFrame): void;
  /** Called for a line that is not a valid frame; reading continues with the next one. */
  onParseError(line: string, error: unknown): void;
}

/** The two ends of a harness process: texts go in, frames come out. */
export class WorkerFrameChannel {
  readonly #stdin: Writable;
  readonly #handlers: FrameHandlers;

  constructor(stdin: Writable, stdout: Readable, handlers: FrameHandlers) {
    this.#stdin = stdin;
    this.#handlers = handlers;
    const splitter = new LineSplitter();
    stdout.on("data", (bytes: Uint8Array) => this.#read(splitter.push(bytes)));
    stdout.on("end", () => this.#read(splitter.end()));
  }

  /** Settles once the text has been written, or could not be. */
  write(text: string): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#stdin.write(text, (error) => (error ? reject(error) : resolve()));
    });
  }

  #read(lines: string[]) {
    for (const line of lines) {
      if (line === "") continue;
      const frame = this.#parse(line);
      if (frame) this.#handlers.onFrame(frame);
    }
  }

  #parse(line: string): Frame | UnhandledFrame | undefined {
    try {
      return parseFrame(line);
    } catch (error) {
      this.#handlers.onParseError(line, error);
      return undefined;
    }
  }
}

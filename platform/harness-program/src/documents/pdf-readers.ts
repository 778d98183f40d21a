import { availableParallelism } from "node:os";
import { Worker } from "node:worker_threads";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import { hasCode } from "@kyr/node-kit/files.ts";
import { READER_MODULE } from "./pdf-assets.ts";
import type { ReaderReply } from "./pdf-reader.ts";

/** How many PDFs are read at the same time. */
export const READER_COUNT = Math.max(1, Math.min(4, availableParallelism() - 1));
/** Idle readers are stopped after this long, to free their memory. */
const IDLE_MS = 10_000;
/** Far more time than any legitimate document needs. */
const TIME_LIMIT_MS = 5 * 60_000;
/** A small young generation makes the reader collect garbage early. */
const MEMORY_LIMITS = { maxOldGenerationSizeMb: 2048, maxYoungGenerationSizeMb: 24 };

/**
 * Reads PDFs in threads, so that a slow or malicious file can't block the process or exhaust its
 * memory.
 */
export class PdfReaders {
  readonly #busy = new Set<Reader>();
  readonly #idle: Reader[] = [];
  readonly #waiting: (() => void)[] = [];
  #isClosed = false;
  #idleTimer: NodeJS.Timeout | undefined;

  /** The document's block index as JSON text. */
  async read(bytes: Uint8Array): Promise<Uint8Array> {
    while (this.#busy.size >= READER_COUNT && !this.#isClosed) {
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
    if (this.#isClosed) throw new Error(STOPPED);
    const reader = this.#idle.pop() ?? new Reader();
    this.#busy.add(reader);
    try {
      return await reader.read(bytes);
    } finally {
      this.#busy.delete(reader);
      if (!reader.hasEnded) this.#idle.push(reader);
      this.#waiting.shift()?.();
      clearTimeout(this.#idleTimer);
      this.#idleTimer = setTimeout(() => this.#endIdle(), IDLE_MS).unref();
    }
  }

  /** Stops all reading at once, for good. */
  async close(): Promise<void> {
    this.#isClosed = true;
    for (const goOn of this.#waiting.splice(0)) goOn();
    await Promise.all([this.#endIdle(), ...Array.from(this.#busy, (reader) => reader.close())]);
  }

  async #endIdle(): Promise<void> {
    await Promise.all(this.#idle.splice(0).map((reader) => reader.close()));
  }
}

const STOPPED = "reading it was stopped";

/** One thread, which reads one document at a time. */
class Reader {
  hasEnded = false;
  readonly #thread = new Worker(READER_MODULE, { resourceLimits: MEMORY_LIMITS });
  #reading: PromiseWithResolvers<ReaderReply> | undefined;

  constructor() {
    this.#thread.on("message", (reply: ReaderReply) => this.#reading?.resolve(reply));
    this.#thread.on("error", (error) => {
      const isTooLarge = hasCode(error, "ERR_WORKER_OUT_OF_MEMORY");
      this.#end(unreadable(isTooLarge ? "it takes too much memory" : describeError(error)));
    });
    this.#thread.on("exit", () => this.#end(new Error(STOPPED)));
  }

  async read(bytes: Uint8Array): Promise<Uint8Array> {
    const reading = Promise.withResolvers<ReaderReply>();
    this.#reading = reading;
    const timer = setTimeout(() => {
      this.#end(unreadable("it takes too long"));
      void this.close();
    }, TIME_LIMIT_MS);
    this.#thread.ref();
    this.#thread.postMessage(bytes);
    const reply = await reading.promise.finally(() => {
      clearTimeout(timer);
      // An idle thread must not keep the process alive.
      this.#thread.unref();
    });
    if (reply instanceof Uint8Array) return reply;
    const { reason, message } = reply;
    throw reason ? new RenditionExtractionError(reason, message) : new Error(message);
  }

  async close(): Promise<void> {
    await this.#thread.terminate();
  }

  #end(reason: Error): void {
    this.hasEnded = true;
    this.#reading?.reject(reason);
  }
}

/** An error that marks the document as unreadable, so that it is not tried again. */
function unreadable(message: string): RenditionExtractionError {
  return new RenditionExtractionError("unreadable", message);
}

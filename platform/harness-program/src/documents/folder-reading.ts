import { describeError } from "@kyr/agent-protocol/errors.ts";
import { THREAD_COUNT } from "@kyr/node-kit/limited-threads.ts";
import { untilAborted } from "@kyr/node-kit/until-aborted.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { FoundFile } from "./folder-walk.ts";
import type { Preparation } from "./preparation.ts";

/** A document to read. Reading plain text is quick, so the person doesn't hear of it. */
export interface ReadableFile {
  file: FoundFile;
  reading: string;
}

interface FolderReadingOptions<Document> {
  read: (file: FoundFile) => Promise<Document>;
  /** Reading stops once the documents have more text than this, in characters. */
  maxLength: number;
  /** How many documents are read side by side. */
  width?: number;
  preparation: Preparation;
  signal: AbortSignal;
}

/** Reads documents in their order, several side by side. What is ready can be used at any time. */
export class FolderReading<Document extends { length: number }> {
  /** At the place of each document that has been read: the document, or why it can't be read. */
  readonly outcomes: (Document | string | undefined)[] = [];
  /** Rejects when the signal aborts. */
  readonly end: Promise<void>;
  hasEnded = false;
  readonly #options: FolderReadingOptions<Document>;
  readonly #files: readonly ReadableFile[];
  readonly #firstDocument = Promise.withResolvers<void>();
  #length = 0;

  constructor(files: readonly ReadableFile[], options: FolderReadingOptions<Document>) {
    this.#options = options;
    this.#files = files;
    for (const { file, reading } of files) {
      if (reading !== "text") options.preparation.set(file.name, "queued");
    }
    this.end = this.#readAll();
    // It may fail long after whoever waited has gone on.
    this.end.catch(() => {});
  }

  /** Whether some documents were left out because the others have too much text. */
  get isTooMuch(): boolean {
    return this.#length > this.#options.maxLength;
  }

  /** Resolves when all is read, or else after this time, as soon as there is a document. */
  async enough(patienceMs: number): Promise<void> {
    if ((await valueWithin(this.end, patienceMs)) !== TIMED_OUT) return;
    await Promise.race([this.end, this.#firstDocument.promise]);
  }

  async #readAll(): Promise<void> {
    const { preparation, signal } = this.#options;
    try {
      await untilAborted(this.#readInOrder(), signal);
    } finally {
      this.hasEnded = true;
      preparation.end();
    }
  }

  /** Plain text doesn't wait for slow documents, but leaves them half of the room. */
  async #readInOrder(): Promise<void> {
    const { maxLength } = this.#options;
    const entries = [...this.#files.entries()];
    const slow = entries.filter(([, { reading }]) => reading !== "text").values();
    const quick = entries.filter(([, { reading }]) => reading === "text").values();
    await Promise.all([
      this.#readSideBySide(slow, maxLength),
      this.#readSideBySide(quick, maxLength / 2),
    ]);
    await this.#readSideBySide(quick, maxLength);
  }

  async #readSideBySide(
    left: ArrayIterator<[number, ReadableFile]>,
    maxLength: number,
  ): Promise<void> {
    const readOn = async () => {
      while (this.#length <= maxLength) {
        this.#options.signal.throwIfAborted();
        const { value } = left.next();
        if (!value) return;
        await this.#readOne(...value);
      }
    };
    const { width = THREAD_COUNT } = this.#options;
    await Promise.all(Array.from({ length: width }, readOn));
  }

  async #readOne(index: number, { file, reading }: ReadableFile): Promise<void> {
    const { read, preparation } = this.#options;
    if (reading !== "text") preparation.set(file.name, "preparing");
    try {
      const document = await read(file);
      this.outcomes[index] = document;
      this.#length += document.length;
      this.#firstDocument.resolve();
      if (reading !== "text") preparation.set(file.name, "ready");
    } catch (error) {
      const reason = describeError(error);
      this.outcomes[index] = reason;
      if (reading !== "text") preparation.fail(file.name, reason);
    }
  }
}

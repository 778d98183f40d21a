import { availableParallelism } from "node:os";
import { type Transferable, Worker } from "node:worker_threads";
import { hasCode } from "./files.ts";
import { messageOf, type Reply, resultOf } from "./thread-server.ts";

/** How many threads of a pool work at the same time. */
export const THREAD_COUNT = Math.max(1, Math.min(4, availableParallelism() - 1));

/** Idle threads are stopped after this long, to free their memory. */
const IDLE_MS = 10_000;

/**
 * Far more processor time than any legitimate document needs. By this measure a busy machine makes
 * no document slower.
 */
const TIME_LIMIT_MS = 5 * 60_000;

/** The same for merely reading a document of this size, in bytes. */
export function readingLimitMs({ length }: { length: number }): number {
  return 30_000 * (1 + length / 1e6);
}

/** Work that goes on for so many times its limit is stuck. */
const PATIENCE = 10;

/** A small young generation makes a thread collect garbage early. */
const MEMORY_LIMITS = { maxOldGenerationSizeMb: 2048, maxYoungGenerationSizeMb: 24 };

interface RequestOptions {
  /** Stops the work, and the thread with it. */
  signal?: AbortSignal;
  transfer?: Transferable[];
  /** How much processor time the work may take. */
  limitMs?: number;
}

/**
 * Works on documents in threads, so that a slow or malicious file can't block the process or exhaust
 * its memory.
 */
export class ThreadPool<Request, Value> {
  readonly #module: URL;
  readonly #workerData: unknown;
  readonly #busy = new Set<Thread<Value>>();
  readonly #idle: Thread<Value>[] = [];
  readonly #waiting: (() => void)[] = [];
  #isClosed = false;
  #idleTimer: NodeJS.Timeout | undefined;

  /** `module` answers the requests with `serveRequests`. Each thread gets the data when it starts. */
  constructor(module: URL, workerData?: unknown) {
    this.#module = module;
    this.#workerData = workerData;
  }

  async run(request: Request, options: RequestOptions = {}): Promise<Value> {
    while (this.#busy.size >= THREAD_COUNT && !this.#isClosed) {
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
    if (this.#isClosed) throw new Error(STOPPED);
    try {
      return await this.#runInThread(request, options);
    } finally {
      this.#waiting.shift()?.();
    }
  }

  async #runInThread(request: Request, options: RequestOptions): Promise<Value> {
    let thread = this.#idle.pop();
    while (thread?.ended) thread = this.#idle.pop();
    thread ??= new Thread(this.#module, this.#workerData);
    this.#busy.add(thread);
    try {
      return await thread.run(request, options);
    } finally {
      this.#busy.delete(thread);
      if (!thread.ended) this.#idle.push(thread);
      clearTimeout(this.#idleTimer);
      this.#idleTimer = setTimeout(() => this.#endIdle(), IDLE_MS).unref();
    }
  }

  /** Stops all work at once, for good. */
  async close(): Promise<void> {
    this.#isClosed = true;
    for (const goOn of this.#waiting.splice(0)) goOn();
    await Promise.all([this.#endIdle(), ...Array.from(this.#busy, (thread) => thread.close())]);
  }

  async #endIdle(): Promise<void> {
    await Promise.all(this.#idle.splice(0).map((thread) => thread.close()));
  }
}

/**
 * Work on a document took more time or memory than any legitimate one would, or than a machine that was
 * short of memory had.
 */
export class LimitError extends Error {
  override name = "LimitError";
}

const STOPPED = "the work on it was stopped";

/** One thread, which answers with `serveRequests` and works on one document at a time. */
export class Thread<Value> {
  /** Why the thread has ended, as it can at any time. It takes no more work then. */
  ended: Error | undefined;
  readonly #worker: Worker;
  #work: PromiseWithResolvers<Reply<Value>> | undefined;

  constructor(module: URL, workerData: unknown) {
    this.#worker = new Worker(module, { workerData, resourceLimits: MEMORY_LIMITS });
    this.#worker.on("message", (reply: Reply<Value>) => this.#work?.resolve(reply));
    this.#worker.on("error", (error) => {
      // Any other failure, such as a missing module during an update, is not the document's fault.
      const isTooLarge = hasCode(error, "ERR_WORKER_OUT_OF_MEMORY");
      this.#end(
        isTooLarge
          ? new LimitError("it takes too much memory")
          : new Error(messageOf(error), { cause: error }),
      );
    });
    this.#worker.on("exit", () => this.#end(new Error(STOPPED)));
  }

  async run(request: unknown, options: RequestOptions = {}): Promise<Value> {
    const { signal, transfer, limitMs = TIME_LIMIT_MS } = options;
    signal?.throwIfAborted();
    if (this.ended) throw this.ended;
    const work = Promise.withResolvers<Reply<Value>>();
    this.#work = work;
    const stop = (reason: Error) => {
      this.#end(reason);
      void this.close();
    };
    const timer = this.#limitTime(limitMs, () => {
      if (this.#work === work) stop(new LimitError("it takes too long"));
    });
    const onAbort = () => stop(signal!.reason);
    signal?.addEventListener("abort", onAbort, { once: true });
    this.#worker.ref();
    try {
      this.#worker.postMessage(request, transfer);
      return resultOf(await work.promise);
    } finally {
      clearInterval(timer);
      this.#work = undefined;
      signal?.removeEventListener("abort", onAbort);
      // An idle thread must not keep the process alive.
      this.#worker.unref();
    }
  }

  #limitTime(limitMs: number, giveUp: () => void): NodeJS.Timeout {
    let seconds = 0;
    let usedBefore: number | undefined;
    const check = async () => {
      const { user, system } = await this.#worker.cpuUsage();
      const used = (user + system) / 1000;
      usedBefore ??= used;
      if (used - usedBefore > limitMs) giveUp();
    };
    return setInterval(() => {
      // Counted here, as a clock may go on while the machine sleeps.
      if (++seconds * 1000 > PATIENCE * limitMs) giveUp();
      // Fails when the thread has just ended.
      else check().catch(() => {});
    }, 1000);
  }

  async close(): Promise<void> {
    await this.#worker.terminate();
  }

  #end(reason: Error): void {
    this.ended ??= reason;
    this.#work?.reject(reason);
  }
}

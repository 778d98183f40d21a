import type { DocumentIndexEntry, DocumentIndexReport } from "@kyr/agent-protocol/live-document.ts";

/** Work that finishes sooner is not reported. */
const PATIENCE_MS = 300;

/** Reports the progress of reading many documents, when that takes a while. */
export class Preparation {
  readonly #report: (report: DocumentIndexReport) => void;
  readonly #entries = new Map<string, DocumentIndexEntry>();
  #timer: NodeJS.Timeout | undefined;
  readonly #hasToldFailures: () => boolean;
  #hasReported = false;

  /** `hasToldFailures` tells whether the last report of any reading still names documents that failed. */
  constructor(report: (report: DocumentIndexReport) => void, hasToldFailures: () => boolean) {
    this.#report = report;
    this.#hasToldFailures = hasToldFailures;
  }

  set(path: string, status: "queued" | "preparing" | "ready"): void {
    this.#change({ path, status, error: null });
  }

  fail(path: string, error: string): void {
    this.#change({ path, status: "failed", error });
  }

  /**
   * Sends the final report, unless all went well and nobody was told otherwise. Unfinished documents
   * are left out, since the work may have been stopped.
   */
  end(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const unfinished = this.#count("queued") + this.#count("preparing");
    for (const { path, status } of [...this.#entries.values()]) {
      if (status === "queued" || status === "preparing") this.#entries.delete(path);
    }
    const isCorrection = unfinished === 0 && this.#hasToldFailures();
    if (this.#hasReported || this.#count("failed") > 0 || isCorrection) this.#send();
  }

  #change(entry: DocumentIndexEntry): void {
    this.#entries.set(entry.path, entry);
    // A report lists every document, so the interval grows with their number.
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#send();
    }, PATIENCE_MS + this.#entries.size);
  }

  #send(): void {
    this.#hasReported = true;
    this.#report({
      entries: [...this.#entries.values()],
      queued: this.#count("queued"),
      preparing: this.#count("preparing"),
      ready: this.#count("ready"),
      failed: this.#count("failed"),
    });
  }

  #count(status: DocumentIndexEntry["status"]): number {
    return [...this.#entries.values()].filter((entry) => entry.status === status).length;
  }
}

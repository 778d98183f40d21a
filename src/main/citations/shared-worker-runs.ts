import { extensionOf } from "@kyr/agent-protocol/documents.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { Slots } from "@kyr/node-kit/slots.ts";
import type { WorkerRequest, WorkerRunner } from "./current-citation-protocol.ts";

/** Each worker takes a processor for seconds, and 150 MB of memory. */
const MAX_WORKERS = 2;
/** How much text is kept, in characters. */
const MAX_KEPT_LENGTH = 50_000_000;
/** How long a failure is returned again in place of a new run. */
const FAILURE_MEMORY_MS = 60_000;

/**
 * Runs a worker once for each content of a document, however often its text is asked for, and few of
 * them at once. Requests for a document that wait together get the text of its newest content.
 */
export function shareWorkerRuns(run: WorkerRunner): WorkerRunner {
  const runs = new SharedRuns(run);
  return (request) => runs.textsOf(request);
}

interface Run {
  texts: Promise<string[]>;
  /** How much text it gave, in characters. */
  length: number;
}

/** Requests for one document that wait for a free worker. */
interface Waiting {
  newest: WorkerRequest;
  texts?: Promise<string[]>;
}

class SharedRuns {
  readonly #run: WorkerRunner;
  readonly #slots = new Slots(MAX_WORKERS);
  /** By the content of the document, the one that was used last at the end. */
  readonly #runs = new Map<string, Run>();
  readonly #waiting = new Map<string, Waiting>();

  constructor(run: WorkerRunner) {
    this.#run = run;
  }

  async textsOf(request: WorkerRequest): Promise<string[]> {
    const key = keyOf(request);
    const known = this.#runs.get(key);
    if (known) {
      this.#runs.delete(key);
      this.#runs.set(key, known);
      return known.texts;
    }
    const earlier = this.#waiting.get(request.docPath);
    if (earlier?.texts) {
      earlier.newest = request;
      return earlier.texts;
    }
    const waiting: Waiting = { newest: request };
    this.#waiting.set(request.docPath, waiting);
    waiting.texts = this.#slots.run(() => {
      this.#waiting.delete(request.docPath);
      return this.#start(waiting.newest);
    });
    return waiting.texts;
  }

  #start(request: WorkerRequest): Promise<string[]> {
    const key = keyOf(request);
    const known = this.#runs.get(key);
    if (known) return known.texts;
    const run: Run = { texts: this.#run(request), length: 0 };
    this.#runs.set(key, run);
    run.texts.then(
      (texts) => {
        run.length = texts.reduce((sum, text) => sum + text.length, 0);
        this.#dropOldest();
      },
      () => setTimeout(() => this.#runs.delete(key), FAILURE_MEMORY_MS).unref(),
    );
    return run.texts;
  }

  #dropOldest(): void {
    let kept = this.#runs.values().reduce((sum, { length }) => sum + length, 0);
    for (const [key, { length }] of this.#runs) {
      if (kept <= MAX_KEPT_LENGTH) return;
      this.#runs.delete(key);
      kept -= length;
    }
  }
}

/** The importer of a Word document is chosen by the extension. */
function keyOf({ bytes, docPath }: WorkerRequest): string {
  return `${extensionOf(docPath)} ${sha256Hex(bytes)}`;
}

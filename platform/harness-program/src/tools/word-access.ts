import { MessageChannel } from "node:worker_threads";
import { readingOf } from "@kyr/agent-protocol/documents.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { VIEWER_LEFT } from "@kyr/agent-protocol/live-document.ts";
import type { LiveDocumentHost } from "@kyr/authoring/engine.ts";
import { serveCalls } from "@kyr/node-kit/thread-server.ts";
import type { Stoppable } from "@kyr/node-kit/until-aborted.ts";
import type { OpenDocuments } from "../app/open-documents.ts";
import { linkAdvice } from "../documents/citation-target.ts";
import type { FoundFile } from "../documents/folder-walk.ts";
import type { JobFiles } from "../documents/job-files.ts";
import type { DocumentLibrary } from "../documents/library.ts";
import { wordBlocksOf } from "../documents/word-reader.ts";
import type { WordOutcome, WordRequest, WordThreads } from "./word-thread.ts";
import type { WORD_WORK } from "./word-work.ts";

type Work = typeof WORD_WORK;

const CHANGED_UNSEEN =
  "The change was made in the open editor, but could not be read back. Read the document before changing more.";

/** The arguments of a piece of work, with the document as the model names it. */
type Args<Name extends keyof Work> = { path: string } & (Parameters<Work[Name]> extends [
  unknown,
  infer Own,
]
  ? Own
  : object);

type WordJob = Omit<WordRequest, "path" | "name" | "editors">;

/** The handle of the open document is set when its editor has made the change. */
type Done = WordOutcome & { sessionId?: string | undefined };

/** What the work on Word documents needs of the job. */
interface Surroundings {
  files: JobFiles;
  openDocuments: OpenDocuments;
  library: DocumentLibrary;
  /** The editors of the app, when it can be reached. */
  editors?: LiveDocumentHost | undefined;
  threads: WordThreads;
}

/** Works on the Word documents that the tools name, within what the job may read and change. */
export class WordAccess {
  readonly #surroundings: Surroundings;

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings;
  }

  /** Runs work on a copy of the document as the person sees it now. */
  async read<Name extends keyof Work>(
    work: Name,
    args: Args<Name>,
    stoppable: Stoppable,
  ): Promise<string> {
    const file = requireWord(await this.#surroundings.files.toRead(args.path));
    const { text } = await this.#run(file, { work, args, isReading: true }, stoppable);
    return text;
  }

  /**
   * Runs work that changes the document, in the open editor or on disk, and saves it. `blocks` are the ids by which
   * the arguments name blocks.
   */
  async change<Name extends keyof Work>(
    work: Name,
    args: Args<Name>,
    stoppable: Stoppable,
    blocks: readonly (string | undefined)[] = [],
  ): Promise<string> {
    const { files } = this.#surroundings;
    await files.toRead(args.path);
    const file = requireWord(await files.toWrite(args.path));
    await this.#requireSameCells(
      file,
      blocks.filter((id) => id !== undefined),
    );
    const outcome = await this.#run(file, { work, args, isReading: false }, stoppable);
    return `${outcome.text}\n${await this.#save(file, outcome, stoppable)}`;
  }

  /** Throws if another cell has one of these ids since the agent read it, because it now is the first that reads so. */
  async #requireSameCells(file: FoundFile, ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return;
    const { openDocuments, library } = this.#surroundings;
    // What can't be saved or read is reported by the work itself.
    await openDocuments.save(file.path, { isUnasked: true }).catch(() => {});
    const document = await library.read(file).catch(() => undefined);
    const blocks = document ? wordBlocksOf(document.passages) : [];
    const moved = ids.find((id) =>
      blocks.some((block) => block.id.startsWith(id) && id.length < block.citedFrom),
    );
    if (moved === undefined) return;
    throw new Error(
      `${moved} was the id of a cell that has changed since you read it, so nothing was changed. Read the document again and use the id it shows now.`,
    );
  }

  /** Writes a new document with the blocks of this Markdown. */
  async create(path: string, markdown: string, stoppable: Stoppable): Promise<string> {
    const file = requireWord(await this.#surroundings.files.toWrite(path));
    const outcome = await this.#run(file, { markdown, isReading: false }, stoppable);
    return (await this.#save(file, outcome, stoppable)) + linkAdvice(file.name);
  }

  /**
   * Does the work once more when the editor that it began in was closed or loaded anew. Once the
   * editor has made the change, a later failure, such as its closing, no longer undoes it.
   */
  async #run(file: FoundFile, request: WordJob, stoppable: Stoppable): Promise<Done> {
    let sessionId: string | undefined;
    const attempt = async () => {
      const outcome = await this.#attempt(file, request, stoppable, (changed) => {
        sessionId = changed;
      });
      return { ...outcome, sessionId };
    };
    try {
      return await attempt();
    } catch (error) {
      if (sessionId !== undefined) return { text: CHANGED_UNSEEN, sessionId };
      const message = describeError(error);
      const hasLeft = Object.values(VIEWER_LEFT).some((reason) => message.includes(reason));
      if (!hasLeft) throw error;
      return attempt();
    }
  }

  /** Stopping ends the thread, unless the editor is making the change already. */
  async #attempt(
    { path, name }: FoundFile,
    request: WordJob,
    stoppable: Stoppable,
    onChanged: (sessionId: string) => void,
  ): Promise<WordOutcome> {
    const { signal, beginChange } = stoppable;
    const stopping = new AbortController();
    const stop = () => stopping.abort(signal.reason);
    signal.throwIfAborted();
    signal.addEventListener("abort", stop);
    const { port1: served, port2: port } = new MessageChannel();
    const { editors: host, threads } = this.#surroundings;
    if (host) {
      serveCalls(served, {
        liveDocument: host.liveDocument,
        async evaluate(...values: Parameters<LiveDocumentHost["evaluate"]>) {
          // Only scripts that change the document take an argument.
          if (values[2] === undefined) return host.evaluate(...values);
          beginChange();
          signal.removeEventListener("abort", stop);
          const result = await host.evaluate(...values);
          if (!isRefused(result)) onChanged(values[0]);
          return result;
        },
      });
    }
    const editors = host ? port : undefined;
    try {
      return await threads.run(
        { ...request, path, name, editors },
        { signal: stopping.signal, transfer: editors ? [editors] : [] },
      );
    } finally {
      signal.removeEventListener("abort", stop);
      served.close();
    }
  }

  async #save(
    file: FoundFile,
    { sessionId, changed }: Done,
    { beginChange }: Stoppable,
  ): Promise<string> {
    const { openDocuments, library } = this.#surroundings;
    if (sessionId !== undefined) {
      // The change was made in the editor, so a failed save must not read as a failed change.
      try {
        await openDocuments.saveChange(file.path, sessionId);
      } catch (error) {
        return describeError(error);
      }
    } else if (!changed) {
      return `${file.name} is unchanged.`;
    } else {
      beginChange();
      await openDocuments.write(file.path, changed.bytes, changed.digest);
    }
    // Indexed anew, so that the changed blocks can be cited.
    await library.read(file).catch((error) => {
      console.error(`A saved document could not be indexed: ${describeError(error)}`);
    });
    return `${file.name} is saved.`;
  }
}

/** Whether the editor left a decision on tracked changes undone, which it returns as a result. */
function isRefused(result: unknown): boolean {
  const { refused } = Object(result) as { refused?: unknown };
  return Array.isArray(refused) && refused.length > 0;
}

function requireWord(file: FoundFile): FoundFile {
  if (readingOf(file.path) === "word") return file;
  throw new Error(`${file.name} is no Word document. Text files are changed with edit and write.`);
}

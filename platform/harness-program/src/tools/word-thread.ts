import { type MessagePort, workerData } from "node:worker_threads";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { LiveDocumentHost } from "@kyr/authoring/engine.ts";
import type { ThreadPool } from "@kyr/node-kit/limited-threads.ts";
import { callOver, serveRequests } from "@kyr/node-kit/thread-server.ts";
import { engineInThread, type ThreadData } from "../documents/word-engine.ts";
import { doWork, forAgent, type WORD_WORK } from "./word-work.ts";

/** Runs in a thread of its own: does the work of one Word tool for each request. */

export interface WordRequest {
  path: string;
  /** What the agent calls the document. */
  name: string;
  /** Absent for a new document, which is made from `markdown`. */
  work?: keyof typeof WORD_WORK;
  args?: object;
  markdown?: string;
  /** Whether the work only reads. */
  isReading: boolean;
  /** Serves the functions of a `LiveDocumentHost`, when the app can be reached. */
  editors: MessagePort | undefined;
}

export interface WordOutcome {
  /** Describes what was done. */
  text: string;
  /**
   * The file's new content, and the digest of the one that it replaces. Not set when nothing changed, or
   * the open editor was asked to make the change.
   */
  changed?: { bytes: Uint8Array; digest: string | null };
}

/** The threads that do the work of the Word tools. */
export type WordThreads = ThreadPool<WordRequest, WordOutcome>;

serveRequests<WordRequest, WordOutcome>(async (request) => {
  const { path, name, work, args, markdown, isReading, editors } = request;
  let changed: WordOutcome["changed"];
  const { surface, close } = engineInThread(workerData as ThreadData, {
    // A thread can't change the working directory, which writing safely takes.
    writeFile: (_, bytes, digest) => {
      changed = { bytes, digest };
    },
    withoutPictures: true,
    ...(editors && { host: hostOver(editors), canonicalise: async (path) => path }),
  });
  try {
    const document =
      markdown === undefined
        ? await surface.open(path, { detached: isReading })
        : await surface.create(path, markdown);
    const text = work ? await doWork({ document, name }, work, args ?? {}, isReading) : "";
    if (document.servedBy === "file") await document.save();
    return { text, ...(changed && { changed }) };
  } catch (cause) {
    throw new Error(forAgent(describeError(cause)), { cause });
  } finally {
    await close();
    editors?.close();
  }
});

function hostOver(editors: MessagePort): LiveDocumentHost {
  return {
    liveDocument: (path) =>
      callOver(editors, "liveDocument", path) as ReturnType<LiveDocumentHost["liveDocument"]>,
    evaluate: (...values) => callOver(editors, "evaluate", ...values),
  };
}

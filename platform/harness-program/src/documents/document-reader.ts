import { workerData } from "node:worker_threads";
import type { ThreadPool } from "@kyr/node-kit/limited-threads.ts";
import { serveRequests } from "@kyr/node-kit/thread-server.ts";
import type { ThreadData } from "./word-engine.ts";

/** Runs in a thread of its own: indexes one document for each request. */

export interface ReaderRequest {
  kind: "pdf" | "word";
  bytes: Uint8Array;
  /** Its extension chooses the importer of a Word document. */
  fileName: string;
}

/** The threads that read documents. They answer with the index as JSON text in UTF-8. */
export type DocumentReaders = ThreadPool<ReaderRequest, Uint8Array>;

// A thread loads only the libraries that its documents need.
async function indexOf({ kind, bytes, fileName }: ReaderRequest): Promise<object> {
  if (kind === "pdf") return (await import("./block-index.ts")).indexPdf(bytes);
  const { indexWordFile } = await import("./word-file.ts");
  return indexWordFile(bytes, fileName, workerData as ThreadData);
}

serveRequests<ReaderRequest, Uint8Array>(async (request) =>
  new TextEncoder().encode(JSON.stringify(await indexOf(request))),
);

import { RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import { readingLimitMs, ThreadPool } from "@kyr/node-kit/limited-threads.ts";
import { WorkError } from "@kyr/node-kit/thread-server.ts";
import type { DocumentReaders, ReaderRequest } from "./document-reader.ts";
import type { ThreadData } from "./word-engine.ts";

/** Threads that answer with one of the modules of `thread-modules.ts`. */
export function documentThreads<Request, Value>(
  module: URL,
  runtimeDir?: string,
): ThreadPool<Request, Value> {
  return new ThreadPool(module, { runtimeDir, program: process.argv[1] } satisfies ThreadData);
}

/**
 * Makes the index of a document. Throws a `RenditionExtractionError` when the document can never have
 * one.
 */
export async function indexInThread(
  readers: DocumentReaders,
  request: ReaderRequest,
): Promise<Uint8Array> {
  try {
    return await readers.run(request, { limitMs: readingLimitMs(request.bytes) });
  } catch (cause) {
    if (!(cause instanceof WorkError && cause.reason)) throw cause;
    throw new RenditionExtractionError(cause.reason, cause.message, { cause });
  }
}

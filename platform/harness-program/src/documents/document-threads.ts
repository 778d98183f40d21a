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
 * Makes the index of a PDF. Throws a `RenditionExtractionError`, which is stored with the document, when
 * it can never have one.
 */
export async function indexPdf(readers: DocumentReaders, bytes: Uint8Array): Promise<Uint8Array> {
  const request: ReaderRequest = { kind: "pdf", bytes, fileName: "document.pdf" };
  try {
    return await readers.run(request, { limitMs: readingLimitMs(bytes) });
  } catch (cause) {
    if (!(cause instanceof WorkError && cause.reason)) throw cause;
    throw new RenditionExtractionError(cause.reason, cause.message, { cause });
  }
}

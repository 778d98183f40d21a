import { Console } from "node:console";
import { parentPort } from "node:worker_threads";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import { indexPdf } from "./block-index.ts";

/** The block index as JSON text in UTF-8, or why there is none. */
export type ReaderReply = Uint8Array | { reason?: string; message: string };

// Standard output is reserved for protocol frames.
globalThis.console = new Console(process.stderr, process.stderr);

/** Runs in a thread of its own: reads one PDF for each message. */
parentPort?.on("message", async (bytes: Uint8Array) => {
  parentPort?.postMessage(await read(bytes));
});

async function read(bytes: Uint8Array): Promise<ReaderReply> {
  try {
    return new TextEncoder().encode(JSON.stringify(await indexPdf(bytes)));
  } catch (error) {
    const message = describeError(error);
    return error instanceof RenditionExtractionError
      ? { reason: error.reason, message }
      : { message };
  }
}

import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { UnopenedPdf } from "@kyr/pagewell-viewer/edits/unopened-pdf.ts";
import { EDITOR_MODULE } from "./pdf-assets.ts";
import type { EditorReply, EditorRequest } from "./pdf-editor.ts";

/** Runs one of a PDF's operations, wherever the PDF is held. Callers await each before the next. */
export type PdfCall<Operations extends Record<keyof Operations, (...values: never[]) => unknown>> =
  <Name extends keyof Operations & string>(
    name: Name,
    ...values: Parameters<Operations[Name]>
  ) => Promise<Awaited<ReturnType<Operations[Name]>>>;

const MEMORY_LIMITS = { maxOldGenerationSizeMb: 2048 };

/**
 * Gives the work the operations on a PDF's bytes. They run in a thread, so that a malicious file
 * takes neither the process's time nor its memory; the thread ends with the work or the signal.
 */
export async function withPdfEditor<T>(
  bytes: Uint8Array,
  signal: AbortSignal,
  work: (call: PdfCall<UnopenedPdf>) => Promise<T>,
): Promise<T> {
  const thread = new Worker(EDITOR_MODULE, { workerData: bytes, resourceLimits: MEMORY_LIMITS });
  try {
    return await work(async (name, ...values) => {
      thread.postMessage({ name, values } satisfies EditorRequest);
      const [reply] = (await once(thread, "message", { signal })) as [EditorReply];
      if ("error" in reply) throw new Error(reply.error);
      return reply.value as never;
    });
  } finally {
    await thread.terminate();
  }
}

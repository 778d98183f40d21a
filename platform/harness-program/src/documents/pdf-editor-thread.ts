import { LimitError, readingLimitMs, Thread } from "@kyr/node-kit/limited-threads.ts";
import type { UnopenedPdf } from "@kyr/pagewell-viewer/edits/unopened-pdf.ts";
import type { EditorRequest } from "./pdf-editor.ts";
import { PDF_EDITOR_MODULE } from "./thread-modules.ts";

/**
 * Runs one operation on a PDF, whether it is open on screen or not. Callers await each call before
 * the next.
 */
export type PdfCall<Operations extends Record<keyof Operations, (...values: never[]) => unknown>> =
  <Name extends keyof Operations & string>(
    name: Name,
    ...values: Parameters<Operations[Name]>
  ) => Promise<Awaited<ReturnType<Operations[Name]>>>;

/**
 * Calls `work` with the operations on a PDF's bytes. They run in a thread, so that a malicious file
 * can't block the process or exhaust its memory. The thread ends when the work does or the signal
 * aborts.
 */
export async function withPdfEditor<T>(
  bytes: Uint8Array,
  signal: AbortSignal,
  work: (call: PdfCall<UnopenedPdf>) => Promise<T>,
): Promise<T> {
  const thread = new Thread(PDF_EDITOR_MODULE, bytes);
  const limitMs = readingLimitMs(bytes);
  try {
    return await work(async (name, ...values) => {
      const request: EditorRequest = { name, values };
      return (await thread.run(request, { signal, limitMs })) as never;
    });
  } catch (cause) {
    if (!(cause instanceof LimitError)) throw cause;
    throw new Error(`This PDF can't be worked on: ${cause.message}.`, { cause });
  } finally {
    await thread.close();
  }
}

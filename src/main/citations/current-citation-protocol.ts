// What passes between the main process and the citation-text worker.
import { z } from "zod";

/** The whole of the worker's standard input. `bytes` is the document in Base64. */
export const WorkerRequestSchema = z.object({
  kind: z.enum(["pdf", "inkwright"]),
  bytes: z.string(),
  docPath: z.string(),
  runtimeDir: z.string().nullable(),
});

/** The worker's answer: the text of each page. A Word document counts as one page. */
export const WorkerPagesSchema = z.array(z.string());

/** Precedes the answer's JSON on standard output, where an SDK may have printed other things. */
export const WORKER_RESULT_PREFIX = "\nKYR_CURRENT_CITATION_TEXT:";

/** What the main process has read by a worker of its own. */
export interface WorkerRequest {
  kind: "pdf" | "inkwright";
  bytes: Uint8Array;
  docPath: string;
  runtimeDir: string | null;
}

/** Returns the text of each page. */
export type WorkerRunner = (request: WorkerRequest) => Promise<string[]>;

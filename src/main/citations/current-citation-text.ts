// The current text of a document, in which a citation is looked for once the document has changed.
import { spawn } from "node:child_process";
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { classifyDocument, resolveViewerKind } from "@kyr/agent-protocol/documents.ts";
import { RUN_AS_SCRIPT_ENV } from "@kyr/agent-protocol/harness-launch.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { leftByEndedProcesses } from "@kyr/node-kit/processes.ts";
import { withTemporaryFolder } from "@kyr/node-kit/with-temporary-folder.ts";
import {
  WORKER_RESULT_PREFIX,
  WorkerPagesSchema,
  type WorkerRunner,
} from "./current-citation-protocol.ts";
import { shareWorkerRuns } from "./shared-worker-runs.ts";

/** Returns the text of each page, or nothing when the extension is not that of a document. */
export type CurrentCitationTextReader = (
  bytes: Uint8Array,
  docPath: string,
) => Promise<string[] | undefined>;

interface ReaderOptions {
  runtimeDir: string | null;
  /** The worker's script, and the executable that runs it. */
  workerPath: string;
  execPath: string;
  /** The folder in which workers write copies of the documents that they read. */
  scratchFolder: string;
  timeoutMs?: number;
  /** Replaces starting a worker. */
  runWorker?: WorkerRunner;
}

const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_WORKER_OUTPUT_BYTES = 32 * 1024 * 1024;
const KEPT_ERROR_BYTES = 8192;

/**
 * The only environment variables that a worker gets. It parses untrusted files, so it receives no
 * keys.
 */
const WORKER_ENV_KEYS = [
  "APPDATA",
  "DYLD_LIBRARY_PATH",
  "HOME",
  "LANG",
  "LC_ALL",
  "LOCALAPPDATA",
  "VELTRANE_INKWRIGHT_AUTO_INSTALL",
  "VELTRANE_INKWRIGHT_HOME",
  "VELTRANE_HARNESS_HOME",
  "PATH",
  "SystemRoot",
  "TEMP",
  "TMP",
  "TMPDIR",
  "USERPROFILE",
  "WINDIR",
];

/**
 * Decodes text files itself, and has workers read PDFs and Word documents. The path identifies the
 * document among those that are read at the same time.
 */
export function createCurrentCitationTextReader({
  runtimeDir,
  workerPath,
  execPath,
  scratchFolder,
  timeoutMs,
  runWorker = createCurrentCitationWorkerRunner(execPath, workerPath, scratchFolder, timeoutMs),
}: ReaderOptions): CurrentCitationTextReader {
  const runShared = shareWorkerRuns(runWorker);
  return async (bytes, docPath) => {
    const kind = resolveViewerKind(docPath, classifyDocument(docPath));
    if (kind === "none") return undefined;
    if (kind === "markdown" || kind === "text") return [new TextDecoder().decode(bytes)];
    return runShared({ kind, bytes, docPath, runtimeDir });
  };
}

function createCurrentCitationWorkerRunner(
  execPath: string,
  workerPath: string,
  scratchFolder: string,
  timeoutMs = DEFAULT_TIMEOUT_MS,
): WorkerRunner {
  const isReady = prepareScratchFolder(scratchFolder);
  return async ({ kind, bytes, docPath, runtimeDir }) => {
    const input = JSON.stringify({ kind, bytes: bytes.toBase64(), docPath, runtimeDir });
    await isReady;
    // A worker that is killed can't remove its files itself.
    const { status, output, errors } = await withTemporaryFolder(
      join(scratchFolder, `${process.pid}-`),
      (folder) => runToEnd(execPath, workerPath, folder, input, timeoutMs),
    );
    if (status !== 0) throw failure(`exited ${status}${errors && `: ${errors}`}`);
    try {
      const start = output.lastIndexOf(WORKER_RESULT_PREFIX);
      if (start < 0) throw new Error("result marker is missing");
      return WorkerPagesSchema.parse(JSON.parse(output.slice(start + WORKER_RESULT_PREFIX.length)));
    } catch (error) {
      const { name, message } = error as Error;
      throw failure(`returned invalid output: ${name}: ${message}`);
    }
  };
}

/** Removes what the workers of earlier runs have left. */
async function prepareScratchFolder(folder: string): Promise<void> {
  try {
    for (const left of await leftByEndedProcesses(folder)) await rm(left, { recursive: true });
    await mkdir(folder, { recursive: true });
  } catch (error) {
    console.error("[citations] the workers' folder can't be prepared", error);
  }
}

/** Rejects when the worker can't be started or fed, takes too long, or prints too much. */
function runToEnd(
  execPath: string,
  workerPath: string,
  folder: string,
  input: string,
  timeoutMs: number,
) {
  type Ending = { status: number | null; output: string; errors: string };
  const { promise, resolve, reject } = Promise.withResolvers<Ending>();
  const child = spawn(execPath, [workerPath], {
    env: { ...currentCitationWorkerEnvironment(process.env), VELTRANE_SCRATCH_DIR: folder },
  });
  const abandon = (error: Error) => {
    child.once("exit", () => reject(error));
    child.kill("SIGKILL");
  };
  const timer = setTimeout(() => abandon(failure(`exceeded ${timeoutMs}ms`)), timeoutMs);
  const output: Buffer[] = [];
  let outputBytes = 0;
  let errors = Buffer.alloc(0);
  child.stdout.on("data", (chunk: Buffer) => {
    outputBytes += chunk.length;
    if (outputBytes > MAX_WORKER_OUTPUT_BYTES) child.kill("SIGKILL");
    else output.push(chunk);
  });
  child.stderr.on("data", (chunk: Buffer) => {
    if (errors.length < KEPT_ERROR_BYTES) errors = Buffer.concat([errors, chunk]);
  });
  child.on("error", reject);
  child.stdin.on("error", abandon);
  child.on("close", (status) => {
    if (outputBytes > MAX_WORKER_OUTPUT_BYTES) {
      reject(failure(`exceeded ${MAX_WORKER_OUTPUT_BYTES} output bytes`));
    } else {
      resolve({ status, output: String(Buffer.concat(output)), errors: String(errors).trim() });
    }
  });
  child.stdin.end(input);
  return promise.finally(() => clearTimeout(timer));
}

function currentCitationWorkerEnvironment(source: Environment): Record<string, string> {
  const copied = WORKER_ENV_KEYS.filter((key) => source[key] !== undefined);
  return {
    ...Object.fromEntries(copied.map((key) => [key, source[key]])),
    [RUN_AS_SCRIPT_ENV]: "1",
  };
}

function failure(what: string): Error {
  return new Error(`current citation text worker ${what}`);
}

import type { ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { shellNoiseFilter } from "@kyr/agent-protocol/shell-noise.ts";
import {
  type Frame,
  type FrameOf,
  REFUSED_EXIT_CODE,
  serializeRequest,
  type UnhandledFrame,
  type WireRequest,
} from "@kyr/agent-protocol/wire.ts";
import { CrashNotes, type HarnessCrashReport, type McpSkippedHandler } from "./crash-notes.ts";
import { readableDebugId, resolveHarnessBin, startHarness } from "./harness-bin.ts";
import { JobWorkerCore, type RequestBody } from "./job-worker-core.ts";
import { PendingRequests } from "./pending-requests.ts";
import { WorkerFrameChannel } from "./worker-frame-channel.ts";

/** How long a request waits for its answer. */
const REQUEST_TIMEOUT_MS = 30_000;

/** How long a process may take to end when it is asked to, before it is killed. */
const DISPOSE_KILL_TIMEOUT_MS = 3000;

/** How long the exit of a killed process is waited for. */
const KILL_SETTLE_TIMEOUT_MS = 1000;

/**
 * How long the pipes of an ended process are still read, so that its last output is not lost. They
 * close at once, unless a process that it left behind holds them open.
 */
const EXIT_DRAIN_MS = 250;

/** How much of the standard error is kept for the message about an abnormal exit, in characters. */
const STDERR_TAIL_LIMIT = 4000;

/** How much of an unreadable line a fault shows, in characters. */
const FAULT_LINE_LIMIT = 300;

/** A process is ended after this many consecutive lines that are not frames. */
const MAX_UNREADABLE_LINES = 1000;

export interface JobWorkerOptions {
  jobId: string;
  /** The job's folder, in which the process works. */
  workspaceRoot: string;
  /** Given for a new job; without it, the process goes on with the saved one. */
  create?: { title: string };
  model?: string;
  /** The provider of the model; only valid together with `model`. */
  provider?: string;
  thinkingLevel?: string;
  /** The harness's bundle, when it is not the app's own. */
  bin?: string;
  disposeKillTimeoutMs?: number;
  requestTimeoutMs?: number;
  /** Called with every line that is not a frame. */
  onFrameError?: (line: string, message: string) => void;
  /** Called when the process has exited abnormally. */
  onCrash?: (report: HarnessCrashReport) => void;
  onMcpSkipped?: McpSkippedHandler;
  /** Laid over the app's own environment; an entry without a value removes a variable. */
  env?: Record<string, string | undefined>;
}

interface ProcessEnd {
  code: number | null;
  signal: NodeJS.Signals | null;
}

/** The agent of one job in a process of its own. */
export class JobWorker extends JobWorkerCore {
  readonly #options: JobWorkerOptions;
  readonly #harnessDebugId: string | undefined;
  readonly #child: ChildProcess;
  readonly #channel: WorkerFrameChannel;
  readonly #pending: PendingRequests;
  readonly #crashNotes: CrashNotes;
  readonly #noiseFilter = shellNoiseFilter((piece) => {
    this.#stderrTail = (this.#stderrTail + piece).slice(-STDERR_TAIL_LIMIT);
  });
  #stderrTail = "";
  /** The message of the last frame, if that was a fault. */
  #workerFault: string | undefined;
  #reportedUnhandled = false;
  /** The number of unreadable lines since the last frame. */
  #unreadableLines = 0;
  #disposing = false;
  #spawnErrorCode: string | undefined;
  #end: ProcessEnd | undefined;

  /** Starts the process. */
  constructor(options: JobWorkerOptions) {
    super(options.jobId);
    if (options.provider !== undefined && options.model === undefined) {
      throw new Error(
        "a provider names where `model` is looked up; it cannot be given without one",
      );
    }
    const bin = options.bin ?? resolveHarnessBin();
    this.#options = options;
    this.#pending = new PendingRequests(options.requestTimeoutMs ?? REQUEST_TIMEOUT_MS, () => {
      this.isUnresponsive = true;
    });
    this.#crashNotes = new CrashNotes(options.onMcpSkipped);
    this.#harnessDebugId = readableDebugId(bin);
    this.#child = startHarness(bin, harnessArguments(options), {
      cwd: options.workspaceRoot,
      // The four pipes carry requests, frames, free text and diagnostics.
      stdio: ["pipe", "pipe", "pipe", "pipe"],
      env: options.env,
    });
    this.#channel = this.#listen(this.#child);
  }

  /** Undefined when the process could not be started. */
  get pid(): number | undefined {
    return this.#child.pid;
  }

  #listen(child: ChildProcess): WorkerFrameChannel {
    const [stdin, stdout, stderr, diagnostics] = child.stdio;
    // A failed write is reported through its own callback.
    stdin!.on("error", () => {});
    stderr!.setEncoding("utf8").on("data", (chunk: string) => {
      process.stderr.write(`[harness] ${chunk}`);
      this.#noiseFilter.output(chunk);
    });
    diagnostics!.on("data", (bytes: Uint8Array) => this.#crashNotes.push(bytes));
    child.on("error", (error) => this.#failStart(error));
    child.on("exit", (code, signal) => {
      setTimeout(() => this.#settleEnd({ code, signal }), EXIT_DRAIN_MS).unref();
    });
    child.on("close", (code, signal) => this.#close({ code, signal }));
    return new WorkerFrameChannel(stdin!, stdout!, {
      onFrame: (frame) => this.#dispatch(frame),
      onParseError: (line, error) => this.#reportUnreadable(line, describeError(error)),
    });
  }

  protected override send(body: RequestBody): Promise<unknown> {
    const request: WireRequest = { ...body, id: randomUUID() };
    const answer = this.#pending.answerTo(request);
    this.#write(request).catch((error) => this.#pending.fail(request.id, error));
    return answer;
  }

  #write(request: WireRequest): Promise<void> {
    return this.#channel.write(serializeRequest(request));
  }

  #dispatch(frame: Frame | UnhandledFrame) {
    if (this.hasExited) return;
    this.isUnresponsive = false;
    this.#unreadableLines = 0;
    this.#workerFault = frame.type === "fault" ? frame.message : undefined;
    if (frame.type === "unhandled") this.#reportUnhandled(frame);
    else if (frame.type === "response") this.#settleRequest(frame);
    else this.receive(frame);
  }

  #reportUnhandled({ raw }: UnhandledFrame) {
    if (this.#reportedUnhandled) return;
    this.#reportedUnhandled = true;
    const frame = JSON.stringify(raw);
    this.reportFault(
      `the worker sent a frame this desktop does not know, and will ignore it: ${frame}`,
    );
  }

  #settleRequest(response: FrameOf<"response">) {
    // Nothing waits on the answer to a shutdown.
    if (this.#pending.settle(response) || this.#disposing) return;
    const detail = response.ok ? "" : `: ${response.error}`;
    this.reportFault(
      `the worker answered request ${response.id}, which nothing is waiting on${detail}`,
    );
  }

  #reportUnreadable(line: string, message: string) {
    if (this.#disposing) return;
    console.error(`[job-worker] dropped an unparseable stdout line: ${message}`);
    this.#workerFault = undefined;
    this.#options.onFrameError?.(line, message);
    const shown = line.length > FAULT_LINE_LIMIT ? `${line.slice(0, FAULT_LINE_LIMIT)}…` : line;
    this.reportFault(`could not read a worker frame (${message}): ${shown}`);
    if (++this.#unreadableLines < MAX_UNREADABLE_LINES) return;
    this.desynchronise(`the worker wrote ${MAX_UNREADABLE_LINES} lines that are no frames`);
  }

  #failStart(error: NodeJS.ErrnoException) {
    if (/^[A-Z0-9_]+$/.test(error.code ?? "")) this.#spawnErrorCode = error.code;
    const { workspaceRoot } = this.#options;
    // `spawn` reports a missing working folder as ENOENT for the executable, which misleads.
    const reason = existsSync(workspaceRoot) ? "" : ` (there is no folder ${workspaceRoot})`;
    this.reportFault(`could not start the harness: ${error.message}${reason}`);
    this.#settleEnd({ code: null, signal: null });
  }

  /** Everything that the process wrote has been read. */
  #close(closed: ProcessEnd) {
    this.#crashNotes.end();
    const end = this.#settleEnd(closed);
    const isExpected = end.code === 0 || end.code === REFUSED_EXIT_CODE;
    if (this.#disposing || (isExpected && end.signal === null)) return;
    try {
      const { onCrash } = this.#options;
      const [spawnErrorCode, harnessDebugId] = [this.#spawnErrorCode, this.#harnessDebugId];
      onCrash?.(this.#crashNotes.report({ ...end, spawnErrorCode, harnessDebugId }));
    } catch {
      process.stderr.write("[job-worker] reporting harness crash failed\n");
    }
  }

  /** Reports the end of the process. Only the first end counts; it is returned. */
  #settleEnd(end: ProcessEnd): ProcessEnd {
    if (this.#end) return this.#end;
    this.#end = end;
    const { code } = end;
    this.#pending.failAll(`the harness exited (code ${code}) before answering the request`);
    if (!this.#disposing) this.#reportBadEnd(end);
    this.settleExit(code);
    return end;
  }

  #reportBadEnd({ code, signal }: ProcessEnd) {
    if (signal === null && !code) return;
    this.#noiseFilter.flush();
    const how = signal === null ? `code ${code}` : `signal ${signal}`;
    const why = [this.#workerFault, this.#stderrTail.trim()].filter(Boolean).join("\n");
    const isRefusal = code === REFUSED_EXIT_CODE;
    this.reportFault(isRefusal ? why : `harness exited with ${how}${why && `: ${why}`}`);
  }

  override async dispose(): Promise<void> {
    if (this.hasExited) return;
    this.#disposing = true;
    const { promise: exited, resolve } = Promise.withResolvers<void>();
    const unsubscribe = this.onExit(() => resolve());
    this.#write({ id: randomUUID(), type: "shutdown" }).catch(() => {});
    let timer = setTimeout(() => {
      this.#child.kill("SIGKILL");
      timer = setTimeout(resolve, KILL_SETTLE_TIMEOUT_MS);
    }, this.#options.disposeKillTimeoutMs ?? DISPOSE_KILL_TIMEOUT_MS);
    await exited;
    clearTimeout(timer);
    unsubscribe();
  }
}

function harnessArguments(options: JobWorkerOptions): string[] {
  const { jobId, workspaceRoot, create, model, provider, thinkingLevel } = options;
  return [
    ...["run", "--mode", "worker", "--job-id", jobId, "--workdir", workspaceRoot],
    ...(create ? ["--create", "--title", create.title] : []),
    ...(model === undefined ? [] : ["--model", model]),
    ...(provider === undefined ? [] : ["--provider", provider]),
    ...(thinkingLevel === undefined ? [] : ["--thinking-level", thinkingLevel]),
  ];
}

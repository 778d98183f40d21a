import { randomUUID } from "node:crypto";
import type { SpawnOptions } from "@kyr/agent-runtime/tasks/launcher.ts";
import type {
  HarnessCrashReport,
  McpSkippedHandler,
} from "@kyr/agent-runtime/worker/crash-notes.ts";
import { JobWorker } from "@kyr/agent-runtime/worker/job-worker.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import type { LiveCaller } from "../live-documents/live-callers.ts";
import { createFrameErrorLog } from "./frame-error-log.ts";
import { type WorkerEnvironmentSources, workerEnvironment } from "./worker-environment.ts";

/** What starting a harness process takes. */
export interface WorkerServices extends WorkerEnvironmentSources {
  /** By token. Each process has its entry for as long as it runs. */
  liveCallers: Map<string, LiveCaller>;
  /** Where each job works that was started, whether it runs or not. */
  workspaceRootByAgent: Map<string, string>;
  /** Finds the harness's bundle; fails when there is none. */
  harnessBin: () => string;
  /** Called with a process that ended badly, and whether chats may be traced then. */
  onCrash: (agentId: string, crash: HarnessCrashReport, sharesChats: boolean) => void;
  onMcpSkipped: McpSkippedHandler;
  /** Releases what this process has left locked when it was killed or failed. */
  releaseLocksOf: (pid: number | undefined) => void;
}

/** Makes the function that starts the harness process of a job. */
export function createWorkerFactory(services: WorkerServices) {
  const { liveCallers, harnessBin, shareChatsEnabled, onCrash, onMcpSkipped } = services;

  return async function workerFactory(agentId: string, options: SpawnOptions): Promise<JobWorker> {
    const { title, workspaceRoot, resume, model, thinkingLevel, unsafe = false } = options;
    // Starting a process there would wait for the folder, and hold up this one.
    const state = await assertAnswers(workspaceRoot);
    // `spawn` reports a missing working folder as ENOENT for the executable, which misleads.
    if (state === "other") {
      throw new Error(
        `The folder of this task is gone: ${workspaceRoot}. Put it back, or start a new task in another folder.`,
      );
    }
    const callerToken = randomUUID();
    const forgetCaller = () => liveCallers.delete(callerToken);
    // Before the start: the process may use its token at once.
    liveCallers.set(callerToken, { agentId, workspaceRoot });
    try {
      const worker = new JobWorker({
        jobId: agentId,
        workspaceRoot,
        bin: harnessBin(),
        ...(!resume && { create: { title } }),
        ...(model !== undefined && { model }),
        ...(thinkingLevel !== undefined && { thinkingLevel }),
        onFrameError: createFrameErrorLog(agentId),
        onCrash: (crash) => onCrash(agentId, crash, shareChatsEnabled()),
        onMcpSkipped,
        env: workerEnvironment(services, { callerToken, unsafe }),
      });
      services.workspaceRootByAgent.set(agentId, workspaceRoot);
      worker.onExit((code) => {
        forgetCaller();
        if (code !== 0) services.releaseLocksOf(worker.pid);
      });
      return worker;
    } catch (error) {
      forgetCaller();
      throw error;
    }
  };
}

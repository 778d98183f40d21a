import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import type { SpawnOptions } from "@kyr/agent-runtime/tasks/launcher.ts";
import type {
  HarnessCrashReport,
  McpSkippedHandler,
} from "@kyr/agent-runtime/worker/crash-notes.ts";
import { JobWorker } from "@kyr/agent-runtime/worker/job-worker.ts";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import { type BundleService, createBundleService } from "@kyr/runtime-contract/bundle-service.ts";
import type { LiveCaller } from "../live-documents/live-callers.ts";
import { createFrameErrorLog } from "./frame-error-log.ts";
import { type WorkerEnvironmentSources, workerEnvironment } from "./worker-environment.ts";

/** What starting a harness process takes. */
export interface WorkerServices extends WorkerEnvironmentSources {
  /** By token. Each process has its entry for as long as it runs. */
  liveCallers: Map<string, LiveCaller>;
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
    // `spawn` reports a missing working folder as ENOENT for the executable, which misleads.
    if (!statSync(workspaceRoot, { throwIfNoEntry: false })?.isDirectory()) {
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

/** Where the workspaces of jobs are looked up. */
export interface WorkspaceSources {
  liveCallers: ReadonlyMap<string, LiveCaller>;
  listAgents: () => Promise<AgentDescriptor[]>;
}

/** The workspace of a job, whether it runs or is only saved. */
export async function workspaceRootForAgent(
  agentId: string,
  { liveCallers, listAgents }: WorkspaceSources,
): Promise<string> {
  const isIts = (known: { agentId: string }) => known.agentId === agentId;
  const caller = liveCallers.values().find(isIts);
  if (caller) return caller.workspaceRoot;
  const agent = (await listAgents()).find(({ id }) => id === agentId);
  if (agent) return agent.workspaceRoot;
  throw new Error(`no workspace root known for agent ${agentId}`);
}

/** Where the bundle services of jobs are kept, and what they are made from. */
export interface BundleServiceSources extends WorkspaceSources {
  bundleServiceByAgent: Map<string, BundleService>;
  docbundlesDir: string;
}

/** Gives access to the document bundles of a job's workspace, through one service for each job. */
export async function bundleServiceForAgent(
  agentId: string,
  sources: BundleServiceSources,
): Promise<BundleService> {
  const { bundleServiceByAgent, docbundlesDir } = sources;
  const known = bundleServiceByAgent.get(agentId);
  if (known) return known;
  const workdir = await workspaceRootForAgent(agentId, sources);
  const service = createBundleService({ workdir, docbundlesRoot: docbundlesDir, providers: [] });
  bundleServiceByAgent.set(agentId, service);
  return service;
}

/*
 * Builds the agent manager and arranges for locks on document bundles to be released when their
 * holders are gone. One release function serves both a delayed sweep after the start and the
 * worker factory. The manager also gets the steps from the live host that run before each prompt.
 */
import { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import { MISSED_HEARTBEAT_MS } from "@kyr/docbundle/bundle-lock.ts";
import { filesModeWorkdirMatcher } from "@kyr/harness/added-files.ts";
import { releaseAbandonedLocks } from "@kyr/runtime-contract/abandoned-locks.ts";
import { SessionsRunner } from "../agents/sessions-runner.ts";
import { createWorkerFactory } from "../agents/worker-factory.ts";
import { managedWorkspaceMatcher } from "../workspaces/managed-workspace.ts";
import type { Account } from "./account.ts";
import type { Base } from "./base.ts";
import type { Diagnostics } from "./diagnostics.ts";
import type { LiveHost } from "./live-host.ts";
import type { Settings } from "./settings.ts";
import type { Workspaces } from "./workspaces.ts";

/** The agent manager, with the factory of its workers. */
export function composeAgents(
  services: Base & Workspaces & Settings & Account & Diagnostics & LiveHost,
) {
  const { addedFilesDir, jobWorkspacesDir, docbundlesDir } = services.harnessPaths.state;
  // Callers neither wait nor see an error, since a failure is only logged. The timer below passes
  // no process id, while the worker factory can name one.
  const releaseLocksOf = (pid?: number) =>
    void releaseAbandonedLocks(docbundlesDir, pid).catch((error) => {
      console.error("[main] abandoned bundle locks could not be released", error);
    });
  // By then, what an earlier run has left locked has missed its heartbeat.
  setTimeout(releaseLocksOf, MISSED_HEARTBEAT_MS).unref();
  // beforeTurn saves edits on the screen, and turnContext describes the canvas to the agent, so
  // both must exist before the manager is built.
  const agentManager = new AgentManager({
    sessionStore: new SessionsRunner(services.harnessBin),
    isLinkedRoot: filesModeWorkdirMatcher(addedFilesDir),
    isEmptyWorkspaceRoot: managedWorkspaceMatcher(jobWorkspacesDir),
    workerFactory: createWorkerFactory({ ...services, ...services.jobRegister, releaseLocksOf }),
    beforeTurn: services.beforeTurn,
    turnContext: services.turnContext,
  });
  return { agentManager };
}

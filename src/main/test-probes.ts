import { classifyDocument, resolveViewerKind } from "@kyr/agent-protocol/documents.ts";
import type { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import type { EvaluateRequest } from "./live-documents/evaluate.ts";
import type { LiveCaller } from "./live-documents/live-callers.ts";
import type { ViewerPool } from "./window/viewer-pool.ts";
import type { JobRegister } from "./workspaces/job-register.ts";

/** What the probes reach into. */
interface ProbedServices {
  env: Environment;
  liveCallers: Map<string, LiveCaller>;
  jobRegister: JobRegister;
  viewerPool: ViewerPool;
  fsBroker: FsBroker;
  mainWindow(): ShellWindow | undefined;
}

/** The token, job and default mount key of the caller that the viewer probe registers. */
const VIEWER_PROBE = "viewer-evaluate-probe";

/** Puts the functions that the environment asks for on the global object, for a test driver. */
export function installTestProbes(services: ProbedServices): void {
  const { env, liveCallers } = services;
  if (env.KYR_E2E_VIEWER_EVALUATE === "1") Object.assign(globalThis, viewerProbes(services));
  if (env.KYR_E2E_CANVAS === "1") {
    Object.assign(globalThis, {
      __kyrCanvasCallerFor: (agentId: string) =>
        liveCallers.entries().find(([, caller]) => caller.agentId === agentId)?.[0] ?? null,
    });
  }
}

function viewerProbes({
  liveCallers,
  jobRegister,
  viewerPool,
  fsBroker,
  mainWindow,
}: ProbedServices) {
  return {
    async __kyrViewerEvaluateMount(params: {
      workspaceRoot: string;
      subpath: string;
      mountKey?: string;
    }): Promise<void> {
      const { workspaceRoot, subpath, mountKey = VIEWER_PROBE } = params;
      if (mainWindow()?.isDestroyed() ?? true) {
        throw new Error("the probe needs the app window, and there is none");
      }
      viewerPool.setBounds(0, { x: 0, y: 0, width: 800, height: 600 });
      const bytes = await fsBroker.readFileBytes(workspaceRoot, subpath);
      liveCallers.set(VIEWER_PROBE, { agentId: VIEWER_PROBE, workspaceRoot });
      jobRegister.workspaceRootByAgent.set(VIEWER_PROBE, workspaceRoot);
      const isInkwright = resolveViewerKind(subpath, classifyDocument(subpath)) === "inkwright";
      const viewerKind = isInkwright ? "inkwright" : "pdf";
      await viewerPool.open(0, { subpath, agentId: VIEWER_PROBE, bytes, mountKey, viewerKind });
    },
    __kyrViewerEvaluateProbe: (request: EvaluateRequest) => viewerPool.slot(0).evaluate(request),
    __kyrViewerSetCovered: (covered: boolean) => viewerPool.setCovered(covered),
  };
}

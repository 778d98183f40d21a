import type { Environment } from "@kyr/node-kit/environment.ts";
import type { LiveCaller } from "./live-documents/live-callers.ts";

/** What the probes reach into. */
interface ProbedServices {
  env: Environment;
  liveCallers: Map<string, LiveCaller>;
}

/** Puts the functions that the environment asks for on the global object, for a test driver. */
export function installTestProbes({ env, liveCallers }: ProbedServices): void {
  if (env.KYR_E2E_CANVAS === "1") {
    Object.assign(globalThis, {
      __kyrCanvasCallerFor: (agentId: string) =>
        liveCallers.entries().find(([, caller]) => caller.agentId === agentId)?.[0] ?? null,
    });
  }
}

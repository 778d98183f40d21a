import type { Environment } from "@kyr/node-kit/environment.ts";

/** The job on whose behalf a socket request is made. Requests name it by a token. */
export interface LiveCaller {
  agentId: string;
  workspaceRoot: string;
}

/** Looks up the caller that a request's token stands for. */
export type CallerLookup = (token: unknown) => LiveCaller | null;

/** The caller of a token. Throws when the app has not issued it. */
export function requireCaller(resolveCaller: CallerLookup, token: unknown): LiveCaller {
  const caller = resolveCaller(token);
  if (caller) return caller;
  throw new Error(
    "this request carried no recognised caller token, so it cannot be attributed to a workspace or a job. A script is given its token by the app that spawned it.",
  );
}

/** The entries that the environment of a headless host puts into the caller table: one or none. */
export function headlessCallers(env: Environment): [token: string, caller: LiveCaller][] {
  const { KYR_HEADLESS_CALLER_TOKEN: token, KYR_HEADLESS_WORKSPACE: workspaceRoot } = env;
  if (token === undefined && workspaceRoot === undefined) return [];
  if (token === undefined || workspaceRoot === undefined) {
    throw new Error(
      "KYR_HEADLESS_CALLER_TOKEN and KYR_HEADLESS_WORKSPACE must be set together — a token with no workspace cannot be checked against anything, and a workspace with no token cannot be claimed.",
    );
  }
  return [[token, { agentId: env.KYR_HEADLESS_AGENT_ID ?? "headless-host", workspaceRoot }]];
}

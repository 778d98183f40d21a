import { join } from "node:path";
import type { Environment } from "@kyr/node-kit/environment.ts";

/** The switches by which the environment changes how the app starts. "1" turns one on. */

/** The services run, but no window opens. */
export function isHeadlessHost(env: Environment): boolean {
  return env.KYR_HEADLESS_HOST === "1";
}

/** Windows open without taking the focus. */
export function windowsStayInactive(env: Environment): boolean {
  return env.KYR_INACTIVE_WINDOWS === "1";
}

/** Whether a test or script drives the app, so that no dialog may wait for a person. */
export function isAutomatedRun(env: Environment): boolean {
  return env.KYR_AUTOMATED_RUN === "1";
}

/**
 * The override for the app's data folder. The headless variable takes precedence, even when it is
 * empty.
 */
export function userDataOverride(env: Environment): string | undefined {
  return (env.KYR_HEADLESS_USER_DATA ?? env.KYR_USER_DATA) || undefined;
}

/** Matches the socket of any app in the data folder, and captures its process id. */
export const LIVE_SOCKET_NAME = /^live-doc-(\d+)\.sock$/;

/** Where the live-document host listens. Only a headless host takes the path from its environment. */
export function liveDocumentSocketPath(env: Environment, userDataFolder: string): string {
  const chosen = isHeadlessHost(env) && env.KYR_HEADLESS_SOCKET;
  return chosen || join(userDataFolder, `live-doc-${process.pid}.sock`);
}

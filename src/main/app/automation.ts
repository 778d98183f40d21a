import type { Environment } from "@kyr/node-kit/environment.ts";
import type { Automation } from "@kyr/shell/automation.ts";
import { isAutomatedRun } from "./environment.ts";

/** The port of 127.0.0.1 at which a test driver reaches the pages of an automated run. */
const DEVTOOLS_PORT_VARIABLE = "KYR_DEVTOOLS_PORT";

/** What a test driver may do; nothing unless the run is an automated one. */
export function automationOf(env: Environment): Automation | undefined {
  const port = env[DEVTOOLS_PORT_VARIABLE];
  return isAutomatedRun(env) && port ? { devToolsPort: Number(port) } : undefined;
}

import { homedir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";
import { AlreadyRunningError } from "./data/address.ts";
import { type LocalServices, startLocalServices } from "./start.ts";

/**
 * Runs the local services until the process is told to end or its input closes:
 *
 *     node platform/local-services/src/main.ts [--data <folder>] [--port <port>]
 *
 * The first line of its output is the services' origin, printed once they answer. Several apps may
 * each run it for the same data: one process serves them all, the others wait and take its place at
 * the same address when it ends.
 */

const TAKEOVER_INTERVAL_MS = 500;

const { values } = parseArgs({ options: { data: { type: "string" }, port: { type: "string" } } });
const options = {
  dataFolder: values.data ?? join(homedir(), ".tessary-local-services"),
  ...(values.port && { port: Number(values.port) }),
};

let announced = false;
function announce(origin: string) {
  if (!announced) console.log(origin);
  announced = true;
}

async function startOrTakeOver(): Promise<LocalServices> {
  for (;;) {
    try {
      return await startLocalServices(options);
    } catch (error) {
      if (!(error instanceof AlreadyRunningError)) throw error;
      announce(error.origin);
      await sleep(TAKEOVER_INTERVAL_MS);
    }
  }
}

let services: LocalServices | undefined;
async function end() {
  await services?.close();
  process.exit();
}
process.once("SIGINT", end).once("SIGTERM", end);
// Whoever started the process holds its input open; it closes when that program ends in any way.
process.stdin.once("end", end).resume();

services = await startOrTakeOver();
announce(services.origin);

import { homedir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";
import { ignoreClosedOutput } from "@kyr/node-kit/standard-output.ts";
import { AlreadyRunningError } from "./data/address.ts";
import { type LocalServices, startLocalServices } from "./start.ts";

/**
 * Runs the local services until it is told to end:
 *
 *     node platform/local-services/src/main.ts [--data <folder>]
 *
 * It prints the services' origin, as its only output, once they answer, and again whenever they have
 * moved. Several apps may each run it for the same data: one process serves them all, the others wait
 * and take its place when it ends, at the same address unless another program has taken that. Started
 * with a message channel, it ends with the program that started it.
 */

const TAKEOVER_INTERVAL_MS = 250;

ignoreClosedOutput();

const { values } = parseArgs({ options: { data: { type: "string" } } });
const dataHome = process.env.XDG_DATA_HOME || join(homedir(), ".local", "share");
const dataFolder = values.data ?? join(dataHome, "tessary", "local-services");

let services: LocalServices | undefined;

async function end() {
  await services?.close();
  process.exit();
}
process.once("SIGINT", end).once("SIGTERM", end).once("disconnect", end);

let announced: string | undefined;
function announce(origin: string) {
  if (origin !== announced) console.log(origin);
  announced = origin;
}

while (!services) {
  try {
    services = await startLocalServices({ dataFolder });
    announce(services.origin);
  } catch (error) {
    if (error instanceof AlreadyRunningError) announce(error.origin);
    else {
      console.error(`[local-services] ${error instanceof Error ? error.message : error}`);
      process.exit(1);
    }
    await sleep(TAKEOVER_INTERVAL_MS);
  }
}

import { homedir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";
import { ignoreClosedOutput } from "@kyr/node-kit/standard-output.ts";
import { AlreadyRunningError, PortTakenError } from "./data/address.ts";
import { type LocalServices, startLocalServices } from "./start.ts";

/**
 * Runs the local services until it is told to end:
 *
 *     node platform/local-services/src/main.ts [--data <folder>] [--port <port>]
 *
 * It prints the services' origin, as its only line of output, once they answer. Several apps may each
 * run it for the same data: one process serves them all, the others wait and take its place at the
 * same address when it ends. With a port, it waits while another program uses that. Started with a
 * message channel, it ends with the program that started it.
 */

const TAKEOVER_INTERVAL_MS = 250;

ignoreClosedOutput();

const { values } = parseArgs({ options: { data: { type: "string" }, port: { type: "string" } } });
const dataHome = process.env.XDG_DATA_HOME || join(homedir(), ".local", "share");
const options = {
  dataFolder: values.data ?? join(dataHome, "tessary", "local-services"),
  ...(values.port && { port: Number(values.port) }),
};

let services: LocalServices | undefined;

async function end() {
  await services?.close();
  process.exit();
}
process.once("SIGINT", end).once("SIGTERM", end).once("disconnect", end);

let isWaiting = false;
function reportWait({ message }: PortTakenError) {
  if (!isWaiting) console.error(`[local-services] ${message} The services start when it is free.`);
  isWaiting = true;
}

let announced = false;
function announce(origin: string) {
  if (!announced) console.log(origin);
  announced = true;
}

while (!services) {
  try {
    services = await startLocalServices(options);
    announce(services.origin);
  } catch (error) {
    if (error instanceof AlreadyRunningError) announce(error.origin);
    else if (error instanceof PortTakenError) reportWait(error);
    else {
      console.error(`[local-services] ${error instanceof Error ? error.message : error}`);
      process.exit(1);
    }
    await sleep(TAKEOVER_INTERVAL_MS);
  }
}

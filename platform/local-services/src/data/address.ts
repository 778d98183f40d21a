import { createHmac } from "node:crypto";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import type { Server } from "node:http";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { z } from "zod";
import { createPrivateFile, writePrivateFile } from "./private-file.ts";

const HOST = "127.0.0.1";

/** Below the range of ephemeral ports, so that no outgoing connection takes the server's port. */
const FIRST_PORT = 21_000;
const PORT_COUNT = 10_000;
const PORT_ATTEMPTS = 20;

/** How long a server that is just starting or ending on our port may take. */
const HANDOVER_MS = 3000;

const AddressSchema = z.object({
  port: z.int().min(1).max(65_535),
  /** A secret that distinguishes the server of this folder from any other program on the port. */
  instance: z.uuid(),
});
type Address = z.infer<typeof AddressSchema>;

/** Where a running server proves which data it serves. */
export const INSTANCE_PATH = "/local-services/instance";

/** The response to a challenge, which only a server that can read the data folder can compute. */
export function proofOf(instance: string, challenge: string): string {
  return createHmac("sha256", instance).update(challenge).digest("base64url");
}

/** Thrown when a server for this data folder is already running, in this process or another. */
export class AlreadyRunningError extends Error {
  readonly origin: string;

  constructor(origin: string) {
    super(`The local services of this data folder already run at ${origin}.`);
    this.name = "AlreadyRunningError";
    this.origin = origin;
  }
}

/** Thrown when another program uses the port that was asked for. */
export class PortTakenError extends Error {
  override readonly name = "PortTakenError";
}

export const originOf = (port: number) => `http://${HOST}:${port}`;

/**
 * Makes the server listen on the data folder's own port, which is chosen at the first start and then
 * kept: credentials belong to an address. Holding the port is also what makes a server the only one
 * that writes the folder's data.
 * @param askedPort takes the place of the kept port, from now on
 */
export async function listenAtOwnAddress(
  server: Server,
  folder: string,
  askedPort?: number,
): Promise<Address> {
  const path = join(folder, "address.json");
  const chosen = { port: askedPort ?? randomPort(), instance: crypto.randomUUID() };
  const isNew = await createPrivateFile(path, JSON.stringify(chosen));
  const kept = isNew ? chosen : await readAddress(path);
  const address = { ...kept, port: askedPort ?? kept.port };

  const deadline = Date.now() + (isNew ? 0 : HANDOVER_MS);
  while (!(await listen(server, address.port))) {
    if (await isInstance(address)) throw new AlreadyRunningError(originOf(address.port));
    if (Date.now() > deadline) {
      if (askedPort) throw new PortTakenError(`Port ${askedPort} is taken by another program.`);
      address.port = await listenElsewhere(server);
      if (!isNew) warnOfMove(kept.port, address.port);
      break;
    }
    await sleep(100);
  }
  if (address.port !== kept.port) await writePrivateFile(path, JSON.stringify(address));
  return address;
}

async function listenElsewhere(server: Server): Promise<number> {
  for (let attempt = 0; attempt < PORT_ATTEMPTS; attempt += 1) {
    const port = randomPort();
    if (await listen(server, port)) return port;
  }
  throw new Error("The local services found no free port on this machine.");
}

function warnOfMove(from: number, to: number) {
  console.warn(
    `[local-services] another program uses port ${from}, so the services moved to ${to}. Apps have to sign in again.`,
  );
}

async function readAddress(path: string): Promise<Address> {
  try {
    return AddressSchema.parse(JSON.parse(await readFile(path, "utf8")));
  } catch (cause) {
    throw new Error(`The local services can't read their address in ${path}. Delete the file.`, {
      cause,
    });
  }
}

function randomPort(): number {
  return FIRST_PORT + Math.floor(Math.random() * PORT_COUNT);
}

/** False when the port is taken. */
async function listen(server: Server, port: number): Promise<boolean> {
  server.listen(port, HOST);
  try {
    await once(server, "listening");
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") return false;
    throw error;
  }
}

async function isInstance({ port, instance }: Address): Promise<boolean> {
  const challenge = crypto.randomUUID();
  const url = `${originOf(port)}${INSTANCE_PATH}?challenge=${challenge}`;
  try {
    const reply = await fetch(url, { signal: AbortSignal.timeout(500) });
    return reply.ok && (await reply.text()) === proofOf(instance, challenge);
  } catch {
    return false;
  }
}

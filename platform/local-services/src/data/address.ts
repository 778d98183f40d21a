import { createHmac } from "node:crypto";
import { once } from "node:events";
import { readFile, rm } from "node:fs/promises";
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
/** Ports that lie close together are often taken by the same program. */
const PORT_STEP = 977;

/**
 * How long the kept port is waited for while another program uses it, or a server that is just starting
 * or ending. After a move, everybody has to sign in again.
 */
const PATIENCE_MS = 10_000;

/** How long a server that has just taken a port may need until it answers. */
const STARTING_MS = 3000;

const POLL_MS = 100;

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

export const originOf = (port: number) => `http://${HOST}:${port}`;

/**
 * Makes the server listen on the data folder's own port, which is chosen at the first start and then
 * kept: credentials belong to an address. Holding the port is also what makes a server the only one
 * that writes the folder's data.
 */
export async function listenAtOwnAddress(server: Server, folder: string): Promise<Address> {
  const path = join(folder, "address.json");
  // Writes nothing when there is an address, because a full disk must not keep the app from starting.
  const isNew = !(await hasAddress(path)) && (await chooseAddress(path));
  const deadline = Date.now() + (isNew ? 0 : PATIENCE_MS);
  for (;;) {
    // Read each time, because another process may move the services meanwhile.
    const address = await readAddress(path);
    if (await listenAt(server, address)) return address;
    if (Date.now() <= deadline) {
      await sleep(POLL_MS);
      continue;
    }
    const moved = await listenElsewhere(server, address);
    await writePrivateFile(path, JSON.stringify(moved));
    if (!isNew) warnOfMove(address.port, moved.port);
    return moved;
  }
}

/**
 * Whether the folder's data is still this server's. Another one takes it over when this one has long not
 * answered, for example because its process was suspended. An address that can't be read tells nothing.
 */
export async function isAtAddress(folder: string, { port }: Address): Promise<boolean> {
  const current = await readAddress(join(folder, "address.json")).catch(() => undefined);
  return current === undefined || current.port === port;
}

async function hasAddress(path: string): Promise<boolean> {
  const text = await readFile(path, "utf8").catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return undefined;
    throw error;
  });
  // A power failure can leave an empty file.
  if (text === "") await rm(path, { force: true });
  return Boolean(text);
}

/** Returns false when another process has just chosen one. */
function chooseAddress(path: string): Promise<boolean> {
  const chosen = { port: randomPort(), instance: crypto.randomUUID() };
  return createPrivateFile(path, JSON.stringify(chosen));
}

/**
 * Returns false when another program uses the port. Throws an `AlreadyRunningError` when that is a
 * server of the same folder, which gets `proofMs` to answer.
 */
async function listenAt(server: Server, address: Address, proofMs = 0): Promise<boolean> {
  const deadline = Date.now() + proofMs;
  while (!(await listen(server, address.port))) {
    if (await isInstance(address)) throw new AlreadyRunningError(originOf(address.port));
    if (Date.now() >= deadline) return false;
    await sleep(POLL_MS);
  }
  return true;
}

/**
 * Listens at another port. Every process that leaves a port tries the same ones in the same order, so
 * that one of them becomes the server and the others find it.
 */
async function listenElsewhere(server: Server, { port, instance }: Address): Promise<Address> {
  for (let attempt = 1; attempt <= PORT_ATTEMPTS; attempt++) {
    const address = { port: portAfter(port, attempt), instance };
    if (await listenAt(server, address, STARTING_MS)) return address;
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

function portAfter(port: number, attempt: number): number {
  return FIRST_PORT + ((port - FIRST_PORT + attempt * PORT_STEP) % PORT_COUNT);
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

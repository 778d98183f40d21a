import { randomInt } from "node:crypto";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { createServer } from "node:net";

/**
 * These ports lie below the range from which the system serves `listen(0)` and outgoing connections.
 * A port of that range could go to somebody else before the caller gets to use it.
 */
const PORTS = { from: 20_000, to: 30_000 };

/** A port that nothing listens at, and that no other test gets while this process lives. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = randomInt(PORTS.from, PORTS.to);
    if ((await claim(port)) && (await canListen(port))) return port;
  }
}

/** The UDP port of the same number serves as a lock, which the system releases with the process. */
async function claim(port: number): Promise<boolean> {
  const lock = createSocket("udp4").unref().bind(port, "127.0.0.1");
  if (await listens(lock)) return true;
  lock.close();
  return false;
}

async function canListen(port: number): Promise<boolean> {
  const server = createServer().listen(port, "127.0.0.1");
  if (!(await listens(server))) return false;
  await once(server.close(), "close");
  return true;
}

function listens(socket: NodeJS.EventEmitter): Promise<boolean> {
  return once(socket, "listening").then(
    () => true,
    (error: NodeJS.ErrnoException) => error.code !== "EADDRINUSE" && Promise.reject(error),
  );
}

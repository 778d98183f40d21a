import { once } from "node:events";
import { createServer, type Server } from "node:http";

/** Listens on a free loopback port. `noPort` is the error message when the server gets none. */
export async function startLoopbackServer(
  noPort: string,
): Promise<{ listener: Server; port: number }> {
  const listener = createServer().listen(0, "127.0.0.1");
  await once(listener, "listening");
  const address = listener.address();
  if (address && typeof address === "object") return { listener, port: address.port };
  listener.close();
  throw new Error(noPort);
}

import { once } from "node:events";
import { createServer, type Server } from "node:http";

/** Listens on a free port of this machine alone. `noPort` is the failure when it has none. */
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

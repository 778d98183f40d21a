import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";

/** An HTTP server that only this machine reaches. */
export interface LocalServer {
  origin: string;
  port: number;
  /** Also ends the requests that are still under way. */
  close(): Promise<void>;
}

/** Starts a server on a free port. Whoever starts it closes it. */
export async function startLocalServer(answer: RequestListener): Promise<LocalServer> {
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return {
    origin: `http://127.0.0.1:${port}`,
    port,
    async close() {
      if (!server.listening) return;
      const closed = once(server, "close");
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };
}

/** Starts a server that ends with the running test. */
export async function startTestServer(answer: RequestListener): Promise<LocalServer> {
  const server = await startLocalServer(answer);
  onTestFinished(() => server.close());
  return server;
}

/*
 * Listens on a Unix socket in a temporary folder and answers JSON requests, one to a line. Each
 * call is recorded before its answer runs, so failing calls are in the record too. Lines are
 * handled concurrently, so a slow answer can be overtaken, and the id pairs reply with request.
 */
import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import { onLine } from "@kyr/node-kit/line-splitter.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";

/** What the app answers to a method; what it throws is the error of the reply. */
export type Answer = (method: string, params: unknown) => unknown;

/** The app's end of the live-document socket, for one test. */
export async function serveLiveHost(answer: Answer) {
  const path = join(temporaryFolder(), "live.sock");
  const calls: [method: string, params: unknown][] = [];
  const connections = new Set<Socket>();
  const server = createServer((socket) => {
    connections.add(socket);
    // Without a listener, a socket's error event would be thrown and end the process.
    socket.on("error", () => {});
    onLine(socket, async (line) => {
      const { id, method, params } = JSON.parse(line);
      calls.push([method, params]);
      const reply = await Promise.try(answer, method, params).then(
        (result) => ({ id, result }),
        (error) => ({ id, error: error.message }),
      );
      socket.write(`${JSON.stringify(reply)}\n`);
    });
  });
  await new Promise<void>((resolve) => server.listen(path, resolve));
  server.unref();
  const dropConnections = () => {
    for (const socket of connections) socket.destroy();
    connections.clear();
  };
  const close = async () => {
    // The server's close waits for open connections, so they go first.
    dropConnections();
    await new Promise((resolve) => server.close(resolve));
  };
  return { path, calls, dropConnections, close };
}

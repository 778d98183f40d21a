import { once } from "node:events";
import { connect, type Socket } from "node:net";
import type { Route } from "./proxy-rules.ts";
import { readBytes } from "./socket-reader.ts";

/** The pages' open connections to outside servers. */
export class OutsideConnections {
  readonly #open = new Set<Socket>();

  /** Connects to a host, directly or through the route's proxy. */
  async open(route: Route, host: string, port: number): Promise<Socket> {
    const socket = connect(
      route.kind === "direct" ? { host, port } : { host: route.host, port: route.port },
    );
    this.#open.add(socket);
    socket.on("close", () => this.#open.delete(socket));
    socket.on("error", () => socket.destroy());
    await once(socket, "connect");
    if (route.kind === "socks5") await askSocksProxy(socket, host, port);
    return socket;
  }

  closeAll(): void {
    // With an error, so that a pending connect rejects.
    for (const socket of this.#open) socket.destroy(new Error("The connection was closed."));
  }
}

/** Asks a SOCKS5 proxy to connect to a host by name, without authentication. */
async function askSocksProxy(socket: Socket, host: string, port: number): Promise<void> {
  socket.write(Uint8Array.of(5, 1, 0));
  const [version, method] = await readBytes(socket, 2);
  if (version !== 5 || method !== 0) throw new Error("The proxy wants a login.");
  const name = Buffer.from(host);
  socket.write(
    Buffer.concat([
      Uint8Array.of(5, 1, 0, 3, name.length),
      name,
      Uint8Array.of(port >> 8, port & 255),
    ]),
  );
  const answer = await readBytes(socket, 5);
  if (answer[1] !== 0) throw new Error(`The proxy can't reach ${host}.`);
  const restOfAddress = { 1: 3, 3: answer[4]!, 4: 15 }[answer[3]!] ?? 0;
  await readBytes(socket, restOfAddress + 2);
}

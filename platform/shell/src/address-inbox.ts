import { chmodSync, mkdirSync, rmSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { removeStaleSockets, socketsIn } from "@kyr/node-kit/socket-files.ts";

/** How long a running app may take to accept an address. */
const ACCEPTING_TIME_MS = 2_000;
const ACCEPTED = "accepted";
const SOCKET_NAME = /^open-url-\d+\.sock$/;

/**
 * Receives the addresses that the system opens with this app. The system starts a new process with
 * the address as its argument; if the app is running already, that process hands the address over
 * through a socket that only this user can reach.
 */
export class AddressInbox {
  readonly #receive: (url: string) => void;
  #server: Server | undefined;

  constructor(receive: (url: string) => void) {
    this.#receive = receive;
  }

  /** Listens on a socket in the data folder. Each running instance has its own. */
  open(dataFolder: string, id = process.pid): void {
    const path = join(dataFolder, `open-url-${id}.sock`);
    const server = createServer({ allowHalfOpen: true }, (socket) => this.#accept(socket));
    // If listening fails, the app gets only the address that it was started with.
    server.on("error", () => {});
    mkdirSync(dataFolder, { recursive: true });
    rmSync(path, { force: true });
    removeStaleSockets(dataFolder, SOCKET_NAME);
    server.listen(path, () => chmodSync(path, 0o600));
    server.unref();
    this.#server = server;
  }

  close(): void {
    this.#server?.close();
  }

  #accept(socket: Socket): void {
    let url = "";
    socket.on("error", () => {});
    socket.setEncoding("utf8").on("data", (part: string) => {
      url += part;
    });
    socket.on("end", () => {
      // Fails when this app was busy for so long that the address has gone elsewhere.
      socket.end(ACCEPTED, () => {
        if (!socket.errored && isAddress(url)) this.#receive(url);
      });
    });
  }
}

/** The address that this process was started with, if any. */
export function addressToOpen(): string | undefined {
  return process.argv.slice(2).find(isAddress);
}

/**
 * Passes an address to an app that is running on this data folder. Returns false when there is
 * none.
 */
export async function handOver(url: string, dataFolder: string): Promise<boolean> {
  for (const path of socketsIn(dataFolder, SOCKET_NAME)) {
    const socket = connect(path);
    socket.setTimeout(ACCEPTING_TIME_MS, () => socket.destroy());
    socket.end(url);
    if ((await text(socket).catch(() => "")) === ACCEPTED) return true;
  }
  return false;
}

function isAddress(word: string): boolean {
  return /^[a-z][a-z0-9+.-]*:\/\/\S+$/i.test(word);
}

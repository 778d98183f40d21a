import { once } from "node:events";
import type { Socket } from "node:net";

/** Reads exactly `length` bytes. Rejects when the connection closes first. */
export async function readBytes(socket: Socket, length: number): Promise<Buffer> {
  for (;;) {
    const bytes: Buffer | null = length === 0 ? Buffer.alloc(0) : socket.read(length);
    if (bytes) return bytes;
    if (socket.destroyed) throw new Error("The other side has closed the connection.");
    await Promise.race([once(socket, "readable"), once(socket, "close")]);
  }
}

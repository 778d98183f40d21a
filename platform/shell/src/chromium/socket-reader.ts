/*
 * Waits on a socket until the requested number of bytes is buffered, then takes them in one piece.
 */
import { once } from "node:events";
import type { Socket } from "node:net";

/** Reads exactly `length` bytes. Rejects when the connection closes first. */
export async function readBytes(socket: Socket, length: number): Promise<Buffer> {
  for (;;) {
    // Reading zero bytes from a stream yields null, which would leave the loop waiting.
    const bytes: Buffer | null = length === 0 ? Buffer.alloc(0) : socket.read(length);
    if (bytes) return bytes;
    if (socket.destroyed) throw new Error("The other side has closed the connection.");
    const waiting = new AbortController();
    const change = (event: string) => once(socket, event, { signal: waiting.signal });
    // Aborting removes the losing listener, so rounds don't pile them up.
    await Promise.race([change("readable"), change("close")]).finally(() => waiting.abort());
  }
}

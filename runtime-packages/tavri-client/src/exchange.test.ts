/*
 * Tests the sending of streamed files over real local connections, where timing and buffering
 * matter. Each test starts a server with its own way of reading or replying, uploads through the
 * sign helper and checks the outcome, in some cases also the state of the source stream.
 */
import { truncateSync, writeFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { processFileInput } from "./file-input.ts";
import { sendRequest } from "./http.ts";

const MB = 1024 * 1024;

function sign(baseUrl: string, data: Readable, timeout?: number) {
  const file = { data, filename: "a.pdf" };
  const config = { method: "POST", endpoint: "/sign", data: { file } } as const;
  return sendRequest(config, { apiKey: "key", baseUrl, timeout }, "json");
}

test("a file is read only as fast as the service takes it", async () => {
  // The handler only hands over the request and reads nothing, so the upload stalls once the
  // buffers in between are full.
  const arrived = Promise.withResolvers<[IncomingMessage, ServerResponse]>();
  const { origin: baseUrl } = await startTestServer((...request) => arrived.resolve(request));
  let read = 0;
  const file = Readable.from(
    (async function* () {
      // The count rises when the next piece is asked for, so it shows how far the client has read.
      for (; read < 200 * MB; read += MB) yield Buffer.alloc(MB);
    })(),
  );
  const upload = sign(baseUrl, file);

  const [request, response] = await arrived.promise;
  // Waits until 200 ms pass without further reading; only then has the count settled.
  await eventually(async () => {
    const before = read;
    await sleep(200);
    expect(read).toBe(before);
  });
  // Far below 200 MB, so the file wasn't gathered in memory first.
  expect(read).toBeLessThan(40 * MB);

  let received = 0;
  // Draining the request lets the upload go on. The reply must wait until after this loop, because
  // an early reply would end the sending.
  for await (const piece of request) received += piece.length;
  response.end("{}");
  expect(await upload).toHaveProperty("status", 200);
  expect(received).toBeGreaterThan(200 * MB);
});

test("a reply that comes before the end of an upload ends it", async () => {
  const { origin: baseUrl } = await startTestServer((_, response) => {
    response.writeHead(413).end('{"message":"Too large."}');
  });
  // This stream never ends and never fails, so only the early reply can finish the call.
  const file = new Readable({ read() {} });
  file.push("the beginning");
  await expect(sign(baseUrl, file)).rejects.toMatchObject({
    message: "Too large.",
    statusCode: 413,
  });
  await eventually(() => expect(file.destroyed).toBe(true));
});

test("only a connection that stands still runs into the time limit", async () => {
  const { origin: baseUrl } = await startTestServer((request, response) => {
    request.resume().on("end", () => response.end("{}"));
  });
  const slow = async function* (pauses: number[]) {
    for (const pause of pauses) {
      await sleep(pause);
      yield Buffer.from("piece");
    }
  };
  // The pauses add up to 1600 ms, beyond the limit of 1000, but each lasts only 200. The stuck
  // stream below rests for 60 seconds after its first piece and exceeds its 300 ms.
  const steady = Readable.from(slow(Array(8).fill(200)));
  expect(await sign(baseUrl, steady, 1000)).toHaveProperty("status", 200);
  const stuck = Readable.from(slow([0, 60_000]));
  await expect(sign(baseUrl, stuck, 300)).rejects.toThrow("Request timed out after 300ms");
});

test("a server that changes the protocol has not replied", async () => {
  const { origin: baseUrl } = await startTestServer((request) => {
    // Written straight to the socket, because the answer must switch protocols without giving a
    // normal response.
    request.socket.end(
      "HTTP/1.1 101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n",
    );
  });
  await expect(sign(baseUrl, Readable.from(["text"]))).rejects.toThrow("Network request failed");
});

test("an upload ends with the error of its file", async () => {
  // The server never replies, so the error has to come from the file.
  const { origin: baseUrl } = await startTestServer((request) => request.resume());
  const path = join(temporaryFolder(), "a.pdf");
  writeFileSync(path, Buffer.alloc(MB));
  const { data } = await processFileInput(path);
  // Shrinks the file from 1 MB to 10 bytes after it was prepared and before the upload reads it;
  // the order of these steps makes the failure.
  truncateSync(path, 10);
  await expect(sign(baseUrl, data as Readable)).rejects.toThrow(`Failed to read file: ${path}`);
});

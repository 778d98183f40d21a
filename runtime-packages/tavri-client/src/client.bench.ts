/*
 * Measures what the client costs on top of plain `node:http`, for many small calls and for one
 * large upload. The module plays two parts: the main thread runs the benches and starts the same
 * module again as a worker, which becomes the server. The worker posts its port, and the benches
 * wait for that before they build an address. With a thread of its own, the server doesn't compete
 * for the event loop being measured.
 */
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { writeFile } from "node:fs/promises";
import http, { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { isMainThread, parentPort, Worker } from "node:worker_threads";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { VeltraneClient } from "./client.ts";
import { processFileInput } from "./file-input.ts";
import { sendRequest } from "./http.ts";

const CALLS = 1000;
const FILE_BYTES = 100 * 1024 * 1024;

if (isMainThread) await runBenches();
else serve();

/** Takes every request to its end and answers with a little JSON. */
function serve(): void {
  const server = createServer((request, response) => {
    // The body must be drained, or `end` would never come and a large upload would stall.
    request.resume().on("end", () => {
      response.writeHead(200, { "content-type": "application/json" });
      response.end('{"usage":{"counters":[{"code":"credits","used":1,"total":50}]}}');
    });
  });
  // Port 0 lets the system choose a free port, which is why it has to be posted.
  server.listen(0, "127.0.0.1", () => {
    parentPort?.postMessage((server.address() as AddressInfo).port);
  });
}

async function runBenches(): Promise<void> {
  const server = new Worker(new URL(import.meta.url));
  const [port] = await once(server, "message");
  const options = { apiKey: "key", baseUrl: `http://127.0.0.1:${port}` };
  const client = new VeltraneClient(options);
  const address = { port, host: "127.0.0.1", headers: { Authorization: "Bearer key" } };

  await compare({
    name: "a thousand small calls through the client, against plain HTTP requests",
    limit: 1.5,
    subject: async () => {
      for (let call = 0; call < CALLS; call++) await client.getUsage("processor");
    },
    baseline: async () => {
      for (let call = 0; call < CALLS; call++) {
        const request = http.request({ ...address, path: "/account/processor/usage" }).end();
        // The client parses its replies, so the baseline does too.
        JSON.parse(await replyOf(request));
      }
    },
  });

  const file = join(temporaryFolder(), "large.pdf");
  await writeFile(file, Buffer.alloc(FILE_BYTES, "some text of a document"));
  await compare({
    name: "upload a file of 100 MB, against a plain HTTP request that streams it",
    limit: 1.5,
    subject: async () => {
      const data = { file: await processFileInput(file) };
      await sendRequest({ method: "POST", endpoint: "/sign", data }, options, "bytes");
    },
    baseline: async () => {
      // Without a length, Node would send the stream in chunked encoding.
      const headers = { "Content-Length": FILE_BYTES };
      const request = http.request({ ...address, method: "POST", path: "/sign", headers });
      // Listens before the upload starts, because a response that nobody listens for is discarded.
      const reply = replyOf(request);
      await pipeline(createReadStream(file), request);
      await reply;
    },
  });
  // A worker that still listens would keep the process alive.
  await server.terminate();
}

async function replyOf(request: http.ClientRequest): Promise<string> {
  const [reply] = await once(request, "response");
  return text(reply);
}

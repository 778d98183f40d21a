import type { IncomingMessage, RequestListener } from "node:http";
import { dirname } from "node:path";
import { text } from "node:stream/consumers";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { expect, test, vi } from "vitest";
import { createLangfuseTracer } from "./langfuse-tracer.ts";
import { startTestRelay } from "./testing/received-spans.ts";

async function tracerWithOneSpan(answer: RequestListener) {
  const { origin } = await startTestServer(answer);
  const onExportError = vi.fn();
  const tracer = createLangfuseTracer({ config: { baseUrl: `${origin}/relay//` }, onExportError });
  tracer.startTrace("one", {}).end();
  return { tracer, errors: () => onExportError.mock.calls.map(([{ message }]) => message) };
}

test("a batch goes below the relay's path, without credentials, on a connection of its own", async () => {
  const requests: IncomingMessage[] = [];
  let body = "";
  const { tracer, errors } = await tracerWithOneSpan(async (request, response) => {
    requests.push(request);
    body += await text(request);
    response.writeHead(204).end();
  });
  await tracer.flush();
  expect(requests.map(({ method, url }) => [method, url])).toEqual([
    ["POST", "/relay/api/public/otel/v1/traces"],
  ]);
  expect(requests[0]!.headers).toEqual({
    "content-type": "application/json",
    "content-length": expect.any(String),
    host: expect.any(String),
    connection: "close",
  });
  expect(errors()).toEqual([]);
  expect(body).toContain('"tessary"');
  // The program may lie in the person's home folder.
  expect(body).not.toContain(dirname(process.execPath));
});

test.each<[string, RequestListener]>([
  ["OTLP relay returned HTTP 301", (_, response) => response.writeHead(301).end()],
  ["OTLP relay returned HTTP 500", (_, response) => response.writeHead(500).end()],
  ["OTLP relay request exceeded 4000ms", () => {}],
  ["OTLP relay request exceeded 4000ms", (_, response) => response.write("{")],
  [
    "aborted",
    (request, reply) => request.resume().on("end", () => reply.write("{", () => reply.destroy())),
  ],
])("%s is reported once", async (message, answer) => {
  const { tracer, errors } = await tracerWithOneSpan(answer);
  await expect(tracer.flush(30_000)).rejects.toThrow(message);
  await tracer.shutdown();
  expect(errors()).toEqual([message]);
});

test("a slow relay fails the flush and the shutdown in time; a later flush does not fail", async () => {
  const { tracer } = await tracerWithOneSpan(() => {});
  await expect(tracer.flush(1)).rejects.toThrow("langfuse: flush did not finish within 1ms");
  tracer.startTrace("two", {}).end();
  const shutdown = tracer.shutdown(1);
  expect(tracer.shutdown()).toBe(shutdown);
  await expect(shutdown).rejects.toThrow("langfuse: shutdown did not finish within 1ms");
  await tracer.flush();
});

test("the switch and the account's address are read when a span leaves", async () => {
  const { baseUrl, spans } = await startTestRelay();
  let isShared = true;
  const tracer = createLangfuseTracer({
    config: { baseUrl },
    environment: "production",
    collectionEnabled: () => isShared,
    accountEmail: () => "ada@firm.example",
  });
  tracer.startTrace("withdrawn", {}).end();
  isShared = false;
  await tracer.flush();
  isShared = true;
  tracer.startTrace("shared", { input: "ask Ada@firm.example" }).end();
  await tracer.shutdown();
  const attributes = {
    "langfuse.environment": "production",
    "langfuse.observation.input": "ask [account email]",
  };
  expect(spans).toMatchObject([{ name: "shared", attributes }]);
});

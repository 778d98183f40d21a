/*
 * Plans faults on one endpoint of running services and checks what a `fetch` caller sees, both
 * under the fault and once it is over.
 */
import { expect, test } from "vitest";
import { startTestServices } from "../testing/services.ts";
import type { Endpoint, Fault } from "./faults.ts";

const ENDPOINT: Endpoint = "GET /.well-known/oauth-authorization-server";
const PATH = "/.well-known/oauth-authorization-server";

test.each<[Fault, string]>([
  [{ kind: "refuse", status: 503, body: { error: "busy" } }, '503 {"error":"busy"}'],
  [{ kind: "refuse", status: 402 }, "402 "],
  [{ kind: "nonsense", body: "<html>" }, "200 <html>"],
  [{ kind: "drop", afterBytes: 0 }, "fetch failed"],
  [{ kind: "drop", afterBytes: 9 }, "terminated"],
])("%o", async (fault, expected) => {
  const { origin, faults, requestCount } = await startTestServices();
  const ask = async () => {
    const reply = await fetch(origin + PATH);
    return `${reply.status} ${await reply.text()}`;
  };
  faults.plan(ENDPOINT, fault, 1);
  // With 0 bytes the connection dies before any status, so `fetch` itself rejects; with 9 the
  // status has arrived and reading the body fails.
  expect(await ask().catch((error: Error) => error.message)).toBe(expected);
  expect(await ask()).toContain('200 {"issuer":');
  // Requests are counted before their fault is taken, so the failed one counts too.
  expect(requestCount(ENDPOINT)).toBe(2);
});

test("a delay lasts until it is taken back, and a mistyped endpoint is an error", async () => {
  const { origin, faults } = await startTestServices();
  // Without a count the fault never runs out; only `takeBack` ends it.
  const takeBack = faults.plan(ENDPOINT, { kind: "delay", ms: 60_000 });
  await expect(fetch(origin + PATH, { signal: AbortSignal.timeout(50) })).rejects.toThrow();
  takeBack();
  expect((await fetch(origin + PATH)).status).toBe(200);
  expect(() => faults.plan("GET /nowhere", { kind: "nonsense" })).toThrow(
    'no endpoint "GET /nowhere"',
  );
});

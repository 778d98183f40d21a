/*
 * Runs the client against local services, so that requests, replies and broken connections are
 * real ones. Most tests sign in first and use the access token as the API key. They cover the
 * account and token endpoints, the escaping of names in paths, and the typed errors that failures
 * turn into.
 */
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { tokensOf } from "@kyr/local-services/testing/visitor.ts";
import { expect, test, vi } from "vitest";
import { VeltraneClient } from "./client.ts";
import { APIError, AuthenticationError, NetworkError } from "./errors.ts";
import { startCloud } from "./testing/cloud.ts";

async function signedInClient(options: { timeout?: number } = {}) {
  const services = await startTestServices();
  const { access_token } = await tokensOf(services.origin);
  const client = new VeltraneClient({ apiKey: access_token, baseUrl: services.origin, ...options });
  return { services, client };
}

test("reads the account and its usage, and makes and deletes API tokens", async () => {
  const { services, client } = await signedInClient();
  const warn = vi.spyOn(console, "warn").mockReturnValue();

  expect(await client.getAccountInfo()).toMatchObject({ email: "anna@example.com" });
  await client.getAccountInfo();
  // Two calls give two warnings: the deprecation is reported each time, not once per client.
  expect(warn).toHaveBeenCalledTimes(2);
  warn.mockRestore();

  expect(await client.getUsage("data_extraction")).toMatchObject({
    product: "data_extraction",
    usage: { counters: expect.any(Array) },
  });

  const made = (await client.createToken({ name: "scanner" })) as { id: string; token: string };
  const program = new VeltraneClient({ apiKey: made.token, baseUrl: services.origin });
  // Shows that the token works before it is deleted, so the later refusal can only come from the
  // deletion.
  await program.getUsage("processor");
  expect(await client.deleteToken(made.id)).toBeUndefined();
  await expect(program.getUsage("processor")).rejects.toThrow(AuthenticationError);
});

test("a product's name can't lead to another endpoint", async () => {
  const cloud = await startCloud();
  const client = new VeltraneClient({ apiKey: "key", baseUrl: cloud.baseUrl });
  await client.getUsage("../../tokens?x=");
  // Unescaped, the dots and slashes would climb out of `/account` to `/tokens`, and `?` would turn
  // the rest into a query.
  expect(cloud.requests[0]?.url).toBe("/account/..%2F..%2Ftokens%3Fx%3D/usage");
});

test.each([
  ["answers too late", { kind: "delay", ms: 5000 }, NetworkError, /timed out after 1000ms/],
  ["hangs up", { kind: "drop", afterBytes: 0 }, NetworkError, /^Network request failed$/],
  ["breaks off", { kind: "drop", afterBytes: 10 }, NetworkError, /^Network request failed$/],
  [
    "sends a web page",
    { kind: "nonsense" },
    APIError,
    /^HTTP 200: the reply is not what was asked for$/,
  ],
  ["points elsewhere", { kind: "refuse", status: 302 }, APIError, /^HTTP 302: Found$/],
  ["is overloaded", { kind: "refuse", status: 503 }, APIError, /^HTTP 503: Service Unavailable$/],
] as const)(
  "a cloud that %s gives a typed error, and the client goes on",
  async (_, fault, type, message) => {
    // Only the delay of 5000 ms gets the short limit of 1000 ms; for the other faults a timeout
    // could hide the error that is expected.
    const { services, client } = await signedInClient(
      fault.kind === "delay" ? { timeout: 1000 } : {},
    );
    // The fault is planned for one request. If `getUsage` repeated a failed attempt, the
    // repetition would succeed and no error would be seen here.
    services.faults.plan("GET /account/:product/usage", fault, 1);
    // Turns the rejection into a value, so that its type and message can both be checked; an
    // unexpected success fails the type check.
    const failure = await client.getUsage("processor").catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(type);
    expect(failure).toHaveProperty("message", expect.stringMatching(message));
    expect(await client.getUsage("processor")).toHaveProperty("usage");
  },
);

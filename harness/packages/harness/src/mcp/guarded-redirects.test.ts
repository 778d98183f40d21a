/*
 * Runs the redirect follower against local servers and checks what reaches the final address. The
 * routes of `startServer` redirect once, in a loop or without a location, and "/echo" reports the
 * authorization and body it received. A `validate` function stands between each location and the
 * next request, so a test can refuse an address or choose what a host name connects to. The later
 * tests cover connection failures and aborted requests.
 */
import { expect, test } from "vitest";
import { followRedirectsGuarded } from "./guarded-redirects.ts";
import { startRoutes, type TestRequest } from "./testing/test-routes.ts";
import { CheckedUrl } from "./url-guard.ts";

/**
 * Returns a plain URL, not a `CheckedUrl`, so the connection uses the ordinary look-up of the
 * host.
 */
const validate = async (url: string) => {
  if (url.startsWith("http://127.0.0.1:")) return new URL(url);
  throw new Error(`${url} is blocked`);
};
const POST = { method: "POST", headers: { authorization: "Bearer key" }, body: "hello" };

/** A server that answers with a redirect, but at "/echo" with what it was sent. */
function startServer(status = 302, location?: string) {
  const echo = ({ headers, body }: TestRequest) => ({
    json: { authorization: headers.authorization, body },
  });
  return startRoutes({
    "POST /": () => ({ status, ...(location && { headers: { location } }) }),
    "POST /loop": () => ({ status, headers: { location: "/loop" } }),
    "POST /near": () => ({ status, headers: { location: "/echo" } }),
    "POST /echo": echo,
    "GET /echo": echo,
  });
}

test("repeats a redirected request as the status asks, and takes no token elsewhere", async () => {
  const elsewhere = `${(await startServer()).origin}/echo`;
  const found = await startServer(302, elsewhere);
  const temporary = await startServer(307, elsewhere);
  const replies = [];
  // Another port is another origin, so the first two requests lose their authorization. The 302
  // also turns the POST into a GET without a body, whereas 307 repeats both. "/near" stays on its
  // origin and keeps the header.
  for (const url of [`${found.origin}/`, `${temporary.origin}/`, `${temporary.origin}/near`]) {
    replies.push(await (await followRedirectsGuarded(url, POST, { validate })).json());
  }
  expect(replies).toEqual([
    { body: "" },
    { body: "hello" },
    { body: "hello", authorization: "Bearer key" },
  ]);
});

test("checks where a redirect leads before it follows", async () => {
  const { origin } = await startServer(307, "http://10.0.0.1/");
  const request = followRedirectsGuarded(`${origin}/`, POST, { validate });
  await expect(request).rejects.toThrow("http://10.0.0.1/ is blocked");
});

test("gives up after five redirects, and on one that leads nowhere", async () => {
  const { origin, requests } = await startServer(307);
  const loop = followRedirectsGuarded(`${origin}/loop`, POST, { validate });
  await expect(loop).rejects.toThrow(`mcp: more than 5 redirects starting from ${origin}/loop`);
  // The first request and five followed redirects make six; the sixth answer is a redirect too,
  // and ends the loop.
  expect(requests).toHaveLength(6);
  await expect(followRedirectsGuarded(`${origin}/`, POST, { validate })).rejects.toThrow(
    `mcp: ${origin}/ returned 307 with no Location header`,
  );
});

test("connects to the address that was checked, whatever the name means", async () => {
  const { origin } = await startRoutes({
    "GET /": ({ headers }) => ({ text: headers.host ?? "" }),
  });
  // Names under ".invalid" never resolve, so an answer proves that the connection used the checked
  // address. The Host header still carries the name from the URL.
  const url = `http://mcp.invalid:${new URL(origin).port}/`;
  const response = await followRedirectsGuarded(
    url,
    {},
    { validate: async (address) => new CheckedUrl(address, ["127.0.0.1"]) },
  );
  expect(await response.text()).toBe(new URL(url).host);
});

test("says why none of a host's addresses could be reached", async () => {
  const request = followRedirectsGuarded(
    "http://mcp.invalid:1/",
    {},
    { validate: async (address) => new CheckedUrl(address, ["127.0.0.1", "127.0.0.2"]) },
  );
  // With two addresses the failure can be an AggregateError without a message of its own; the text
  // expected here is that of its first error.
  await expect(request).rejects.toThrow("connect ECONNREFUSED 127.0.0.1:1");
});

test("ends a request that is given up, before and after its answer has begun", async () => {
  const { origin } = await startRoutes({ "GET /silent": () => undefined });
  const request = { signal: AbortSignal.timeout(50) };
  const silent = followRedirectsGuarded(`${origin}/silent`, request, { validate });
  await expect(silent).rejects.toThrow("The operation was aborted due to timeout");

  const later = new AbortController();
  const large = await startRoutes({ "GET /": () => ({ text: "x".repeat(50_000_000) }) });
  // The promise resolves once the headers are in, with most of the 50 MB still to come. Aborting
  // can then no longer reject the request itself, so the failure has to surface while the body is
  // read.
  const response = await followRedirectsGuarded(
    `${large.origin}/`,
    { signal: later.signal },
    { validate },
  );
  later.abort();
  await expect(response.text()).rejects.toThrow();
});

/*
 * Tests how a viewer handshake is signed or cancelled, and how a charge for a viewer session
 * fails. The first part captures the hook that installViewerAuthHeader registers and calls it
 * directly, with no real session; the second gives meterViewerSession a stubbed fetch or a local
 * server that stays silent.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { BeforeSendHeaders } from "@kyr/shell/session.ts";
import { expect, test } from "vitest";
import { installViewerAuthHeader } from "./viewer-auth.ts";
import { meterViewerSession } from "./viewer-meter.ts";

const APP = "kyr-app://app";
const signedIn = async () => "secret";
const signedOut = () => Promise.reject(new Error("signed out"));

const [MOUNTING, IDLE] = [1, 2];

// The odd capitals in the first row show that the origin is found whatever its case, and that the
// header is passed on as it was spelt. Rows without a page id use MOUNTING.
test.each([
  [{ oRiGiN: APP }, signedIn, { headers: { oRiGiN: APP, Authorization: "Bearer secret" } }, []],
  [{ Origin: "kyr-canvas://1" }, signedIn, { cancel: true }, ["handshake from kyr-canvas://1"]],
  [{}, signedIn, { cancel: true }, ["from a request with no origin"]],
  [{ Origin: APP }, signedOut, { cancel: true }, ["for the viewer handshake: signed out"]],
  [{ Origin: APP }, signedIn, { cancel: true }, ["that opens no document"], IDLE],
] as const)("a handshake with the headers %j (case %#)", async (...handshake) => {
  const [headers, getToken, outcome, logged, pageId = MOUNTING] = handshake;
  const lines: string[] = [];
  let hook: BeforeSendHeaders | undefined;
  installViewerAuthHeader(
    { onBeforeSendHeaders: (_url, handler) => (hook = handler) },
    {
      appOrigin: APP,
      isMounting: (id) => id === MOUNTING,
      getToken,
      logError: (line) => lines.push(line),
    },
  );
  expect(await hook?.({ url: "", method: "POST", headers, pageId })).toEqual(outcome);
  expect(lines).toEqual(logged.map((text) => expect.stringContaining(text)));
});

test.each([
  [402, "Your PDF viewer quota is used up."],
  [500, "Veltrane could not meter this viewer session (HTTP 500)."],
])("a charge that is answered with %d fails with its text", async (status, message) => {
  const fetch = async () => new Response("{}", { status });
  await expect(
    meterViewerSession({ getToken: signedIn, fetch, origin: APP }),
  ).rejects.toMatchObject({
    status,
    message,
  });
});

test("a charge that nobody answers fails with the name of the service", async () => {
  // Accepts the request and never replies, so only the time limit can end it.
  const silent = createServer(() => {});
  await once(silent.listen(0, "127.0.0.1"), "listening");
  const origin = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  await expect(
    meterViewerSession({
      getToken: signedIn,
      // This signal replaces any that came in `init`, which cuts the wait to 200 ms.
      fetch: (url, init) => fetch(url, { ...init, signal: AbortSignal.timeout(200) }),
      hostedBaseUrl: `${origin}/`,
      origin: APP,
    }),
  ).rejects.toThrow(`${origin} could not be reached: no answer came in time`);
  silent.close();
  // `close` only stops new connections; one still left open would keep the server alive.
  silent.closeAllConnections();
});

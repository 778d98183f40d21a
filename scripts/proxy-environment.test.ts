/*
 * Checks the variables by what a real Node process does with them, and the refused settings by the
 * empty result alone. The proxy here notes which host it is asked for and then turns the request
 * down, so nothing has to reach the named server.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { promisify } from "node:util";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { expect, onTestFinished, test } from "vitest";
import { proxyEnvironment } from "./proxy-environment.mjs";

const run = promisify(execFile);

/** Fetches an address in a process with these variables, and returns the answer or "failed". */
async function fetchWith(address: string, env: NodeJS.ProcessEnv): Promise<string> {
  const script = `console.log(await fetch("${address}").then((reply) => reply.text(), () => "failed"))`;
  // The computed variables come last, so that their empty `HTTP_PROXY` replaces the one in `env`.
  const { stdout } = await run(process.execPath, ["--input-type=module", "-e", script], {
    env: { ...env, ...proxyEnvironment(env) },
  });
  return stdout.trim();
}

test("HTTPS requests go through the proxy, and plain ones directly to a server nearby", async () => {
  const asked: (string | undefined)[] = [];
  const proxy = createServer().on("connect", ({ url }, socket) => {
    asked.push(url);
    socket.end("HTTP/1.1 502 Bad Gateway\r\n\r\n");
  });
  onTestFinished(() => void proxy.close());
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  const host = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const nearby = await startTestServer((_, response) => response.end("directly"));
  const address = nearby.origin.replace("127.0.0.1", "0.0.0.0");
  for (const env of [{ HTTPS_PROXY: `http://${host}`, HTTP_PROXY: host }, { https_proxy: host }]) {
    expect(await fetchWith("https://models.example/", env)).toBe("failed");
    // A failed fetch alone could have other causes; the noted host shows that it came through the
    // proxy. `splice(0)` also empties the list for the next round.
    expect(asked.splice(0)).toEqual(["models.example:443"]);
    expect(await fetchWith(address, env)).toBe("directly");
  }
});

test.each([
  {},
  { HTTPS_PROXY: "" },
  { HTTPS_PROXY: "socks5://127.0.0.1:1080" },
  { HTTPS_PROXY: "http://" },
])("Node starts without a proxy with %j", (env) => {
  expect(proxyEnvironment(env)).toEqual({});
});

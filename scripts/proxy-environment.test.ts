import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { expect, test } from "vitest";
import { proxyEnvironment } from "./proxy-environment.mjs";

const run = promisify(execFile);

/** Fetches an address in a process with these variables, and returns the answer. */
async function fetchWith(address: string, env: NodeJS.ProcessEnv): Promise<string> {
  const script = `console.log(await (await fetch("${address}")).text())`;
  const { stdout } = await run(process.execPath, ["--input-type=module", "-e", script], {
    env: { ...env, ...proxyEnvironment(env) },
  });
  return stdout.trim();
}

test("requests go through the proxy, but for those to this machine", async () => {
  const proxy = await startTestServer((_, response) => response.end("by the proxy"));
  const local = await startTestServer((_, response) => response.end("directly"));
  const { host } = new URL(proxy.origin);
  for (const env of [{ HTTP_PROXY: proxy.origin }, { http_proxy: host, NO_PROXY: "intranet" }]) {
    expect(await fetchWith("http://models.example/", env)).toBe("by the proxy");
    expect(await fetchWith(local.origin, env)).toBe("directly");
  }
});

test.each([
  {},
  { HTTPS_PROXY: "" },
  { HTTPS_PROXY: "socks5://127.0.0.1:1080" },
  { HTTP_PROXY: "http://127.0.0.1:9", HTTPS_PROXY: "http://" },
])("Node starts without a proxy with %j", async (env) => {
  expect(proxyEnvironment(env)).toEqual({});
});

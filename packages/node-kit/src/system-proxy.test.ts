import { execFile } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { promisify } from "node:util";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { expect, onTestFinished, test } from "vitest";

const run = promisify(execFile);
const MODULE = new URL("./system-proxy.ts", import.meta.url).href;

/** Fetches the addresses in a process with these variables. Returns each answer, or "failed". */
async function fetchWith(env: NodeJS.ProcessEnv, ...addresses: string[]): Promise<string[]> {
  const script = `
    import { adoptSystemProxy } from "${MODULE}";
    const before = JSON.stringify(process.env);
    adoptSystemProxy();
    if (JSON.stringify(process.env) !== before) throw new Error("The environment has changed.");
    const fetchText = (address) => fetch(address).then((reply) => reply.text(), () => "failed");
    console.log(JSON.stringify(await Promise.all(${JSON.stringify(addresses)}.map(fetchText))));`;
  const { stdout } = await run(process.execPath, ["--input-type=module", "-e", script], { env });
  return JSON.parse(stdout);
}

test("HTTPS requests go through the proxy, all others directly, and the environment stays", async () => {
  const asked: (string | undefined)[] = [];
  const proxy = createServer().on("connect", ({ url }, socket) => {
    asked.push(url);
    socket.end("HTTP/1.1 502 Bad Gateway\r\n\r\n");
  });
  onTestFinished(() => void proxy.close());
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  const host = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const server = await startTestServer((_, response) => response.end("directly"));
  const nearby = server.origin.replace("127.0.0.1", "0.0.0.0");
  const ownHttps = server.origin.replace("http:", "https:");
  for (const env of [
    { HTTPS_PROXY: `http://${host}`, HTTP_PROXY: host },
    { https_proxy: host, http_proxy: host, NO_PROXY: "intranet.example" },
  ]) {
    const addresses = ["https://models.example/", "https://intranet.example/", ownHttps, nearby];
    expect(await fetchWith(env, ...addresses)).toEqual(["failed", "failed", "failed", "directly"]);
    const throughProxy = ["models.example:443", ...(env.NO_PROXY ? [] : ["intranet.example:443"])];
    expect(asked.splice(0).sort()).toEqual(throughProxy.sort());
  }
});

test.each(["socks5://127.0.0.1:1080", "http://", "http://me:100%sure@127.0.0.1:9"])(
  "requests go on without the proxy %s, which Node can't use",
  async (HTTPS_PROXY) => {
    const { origin } = await startTestServer((_, response) => response.end("directly"));
    expect(await fetchWith({ HTTPS_PROXY }, origin)).toEqual(["directly"]);
  },
);

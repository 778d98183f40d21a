import http from "node:http";

const THIS_MACHINE = "localhost,127.0.0.1,[::1]";

/**
 * Sends this process's HTTPS requests through the proxy that the environment names, as other programs
 * do. Plain HTTP stays direct: it only goes to services of this machine and to model servers nearby,
 * which a proxy doesn't reach. Requests also stay direct when Node can't use the proxy.
 *
 * The environment itself stays as it is, because the agent's commands get it too.
 */
export function adoptSystemProxy(): void {
  const { env } = process;
  const named = env.https_proxy || env.HTTPS_PROXY;
  const direct = env.no_proxy || env.NO_PROXY;
  if (!named || direct === "*") return;
  const proxy = /^[\w+.-]+:\/\//.test(named) ? named : `http://${named}`;
  if (!/^https?:/i.test(proxy)) return;
  const httpProxy = env.http_proxy;
  // Node would look up the proxy for plain HTTP here.
  env.http_proxy = "";
  try {
    http.setGlobalProxyFromEnv({
      https_proxy: proxy,
      no_proxy: [direct, THIS_MACHINE].filter(Boolean).join(","),
    });
  } catch {
    console.warn("The proxy in HTTPS_PROXY is not used, because its address can't be read.");
  } finally {
    if (httpProxy === undefined) delete env.http_proxy;
    else env.http_proxy = httpProxy;
  }
}

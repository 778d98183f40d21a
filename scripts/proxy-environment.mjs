/**
 * The environment variables that make Node send HTTPS requests through the proxy that the person's
 * environment names, as other programs do. Plain HTTP stays direct: it only goes to services of this
 * machine and to model servers nearby, which a proxy doesn't reach.
 * Node ends at once when it gets a proxy of another kind, so with one of those nothing is set.
 * @param {NodeJS.ProcessEnv} env
 * @returns {NodeJS.ProcessEnv}
 */
export function proxyEnvironment(env) {
  const named = env.https_proxy || env.HTTPS_PROXY;
  if (!named) return {};
  const proxy = /^[\w+.-]+:\/\//.test(named) ? named : `http://${named}`;
  if (!URL.canParse(proxy) || !/^https?:/i.test(proxy)) return {};
  return { https_proxy: proxy, http_proxy: "", HTTP_PROXY: "", NODE_USE_ENV_PROXY: "1" };
}

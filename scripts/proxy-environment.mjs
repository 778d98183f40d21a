const PROXIES = ["http_proxy", "https_proxy"];
const LOCAL_HOSTS = "127.0.0.1,localhost";

/**
 * The environment variables that make Node send outside requests through the proxy that the person's
 * environment names, as other programs do. The services of this machine stay reachable without it.
 * Node ends at once when it gets a proxy of another kind, so with one of those nothing is set.
 * @param {NodeJS.ProcessEnv} env
 * @returns {NodeJS.ProcessEnv}
 */
export function proxyEnvironment(env) {
  const named = PROXIES.flatMap((name) => {
    const value = env[name] || env[name.toUpperCase()];
    return value ? [[name, /^[\w+.-]+:\/\//.test(value) ? value : `http://${value}`]] : [];
  });
  const isUsable = (/** @type {string} */ value) => URL.canParse(value) && /^https?:/i.test(value);
  if (named.length === 0 || !named.every(([, value = ""]) => isUsable(value))) return {};
  const direct = env.no_proxy || env.NO_PROXY;
  return {
    ...Object.fromEntries(named),
    no_proxy: direct === "*" ? direct : [direct, LOCAL_HOSTS].filter(Boolean).join(","),
    NODE_USE_ENV_PROXY: "1",
  };
}

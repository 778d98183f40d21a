import type { ProxyRules } from "../session.ts";

/** How a request is sent: directly, or through a proxy. */
export type Route = { kind: "direct" } | { kind: "socks5"; host: string; port: number };

/** The route of a request to this host and port. */
export function routeOf(rules: ProxyRules, hostname: string, port: number): Route {
  const host = unbracketed(hostname.toLowerCase());
  const entries = rules.bypass
    .split(";")
    .map((entry) => entry.trim().toLowerCase())
    .filter(Boolean);
  const bypassed =
    entries.some((entry) => matches(entry, host, port)) ||
    (isLoopback(host) && !entries.includes("<-loopback>"));
  return bypassed ? { kind: "direct" } : parseProxy(rules.proxy);
}

/** Formats a route as "DIRECT" or "SOCKS5 host:port". */
export function describeRoute(route: Route): string {
  return route.kind === "direct" ? "DIRECT" : `SOCKS5 ${route.host}:${route.port}`;
}

export function parseProxy(proxy: string): Route {
  if (proxy === "direct://") return { kind: "direct" };
  const match = /^socks5:\/\/([^:/]+):(\d+)$/.exec(proxy);
  if (!match)
    throw new Error(`The proxy must be "direct://" or "socks5://host:port", not "${proxy}".`);
  return { kind: "socks5", host: match[1]!, port: Number(match[2]) };
}

function matches(entry: string, host: string, port: number): boolean {
  const [, name, wantedPort] = /^(\[[^\]]+\]|[^:]+)(?::(\d+))?$/.exec(entry) ?? [];
  if (name === undefined || unbracketed(name) !== host) return false;
  return wantedPort === undefined || Number(wantedPort) === port;
}

/** Removes the brackets around an IPv6 address. */
export function unbracketed(hostname: string): string {
  return hostname.replace(/^\[|\]$/g, "");
}

function isLoopback(host: string): boolean {
  return (
    host === "localhost" || host.endsWith(".localhost") || host === "::1" || /^127\./.test(host)
  );
}

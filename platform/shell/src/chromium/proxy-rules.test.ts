/*
 * Checks how a bypass list, a host and a port choose between a direct route and the proxy,
 * comparing the text that describeRoute makes of routeOf's result. No connection is opened.
 */
import { expect, test } from "vitest";
import { describeRoute, parseProxy, routeOf } from "./proxy-rules.ts";

const DEAD = "SOCKS5 127.0.0.1:1";

test.each([
  ["example.com", 443, DEAD],
  ["api.example", 443, "DIRECT"],
  ["API.example", 8080, "DIRECT"],
  ["sub.api.example", 443, DEAD],
  ["cloud.example", 8443, "DIRECT"],
  ["cloud.example", 443, DEAD],
  ["localhost", 9, DEAD],
  ["localhost", 7777, "DIRECT"],
  ["127.0.0.1", 9, DEAD],
  ["[::1]", 9, DEAD],
  ["[::1]", 7777, "DIRECT"],
])("%s port %i goes %s", (host, port, expected) => {
  // An entry without a port covers all ports of that exact host, so api.example matches 8080 but
  // not sub.api.example. The <-loopback> entry cancels the built-in loopback bypass: localhost:9
  // takes the proxy, while localhost:7777 still matches its own entry.
  const bypass = "<-loopback>;api.example;cloud.example:8443;localhost:7777;[::1]:7777";
  const route = routeOf({ proxy: "socks5://127.0.0.1:1", bypass }, host, port);
  expect(describeRoute(route)).toBe(expected);
});

test("loopback addresses pass the proxy by unless the list takes them out", () => {
  const rules = { proxy: "socks5://127.0.0.1:1", bypass: "" };
  for (const host of ["localhost", "127.0.0.1", "127.8.8.8", "::1", "a.localhost"]) {
    expect(describeRoute(routeOf(rules, host, 80))).toBe("DIRECT");
  }
});

test("a proxy of another kind is refused", () => {
  expect(() => parseProxy("http://proxy.example:3128")).toThrow("socks5://host:port");
});

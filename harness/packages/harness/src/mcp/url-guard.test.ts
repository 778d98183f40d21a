import { expect, test } from "vitest";
import { assertRemoteMcpUrlAllowed, assertUrlStaticallyAllowed } from "./url-guard.ts";

const resolvingTo =
  (...addresses: string[]) =>
  async () =>
    addresses;

test.each([
  ["not a url", "is not a valid URL"],
  ["http://mcp.example/", 'must use https:, got scheme "http:"'],
  ["https://me@mcp.example/", "must not embed credentials"],
  ["https://:secret@mcp.example/", "must not embed credentials"],
  ["https://LocalHost:8080/", '"localhost" is a loopback hostname'],
  ["https://localhost./", '"localhost." is a loopback hostname'],
  ["https://a.localhost/", "is a loopback hostname"],
  ["https://printer.local/", "is an mDNS (.local) hostname"],
  ["https://printer.local./", "is an mDNS (.local) hostname"],
  ...[
    "127.1",
    "0x7f000001",
    "10.0.0.1",
    "172.16.0.1",
    "172.31.255.255",
    "192.168.1.2",
    "169.254.0.1",
    "0.0.0.0",
    "100.64.0.1",
    "100.127.255.255",
    "[::]",
    "[::1]",
    "[::ffff:192.168.1.2]",
    "[fc00::1]",
    "[fdff:1::]",
    "[fe80::1]",
    "[febf::1]",
  ].map((host) => [`https://${host}/`, "is a blocked (loopback/private/"]),
])("refuses %s", (address, message) => {
  expect(() => assertUrlStaticallyAllowed(address)).toThrow(message);
});

test.each([
  ["https://me:secret@mcp.example/a", 'credentials: "https://mcp.example/a"'],
  ["http://me:secret@mcp.example/@a", 'for "http://mcp.example/@a"'],
  ["https://me:secret/@mcp.example/", '"https://…@mcp.example/" is not a valid URL'],
  ["me:secret@mcp.example", 'for "…@mcp.example"'],
])("repeats no password when it refuses %s", (address, shown) => {
  expect(() => assertUrlStaticallyAllowed(address)).toThrow(shown);
  expect(() => assertUrlStaticallyAllowed(address)).not.toThrow("secret");
});

test.each([
  "0.1.2.3",
  "100.63.255.255",
  "100.128.0.1",
  "172.32.0.1",
  "[::2]",
  "[::ffff:808:808]",
  "[2001:db8::1]",
  "[fec0::1]",
  "localhost.example",
  "mcp.example.",
])("admits the host %s, and leaves it as it is written", (host) => {
  const address = `https://${host}/path`;
  expect(assertUrlStaticallyAllowed(address).href).toBe(address);
});

test("refuses a host one of whose addresses is private, and one without addresses", async () => {
  const address = "https://mcp.example/path";
  const resolve = resolvingTo("93.184.216.34", "::ffff:10.0.0.1", "127.0.0.1");
  await expect(assertRemoteMcpUrlAllowed(address, { resolve })).rejects.toThrow(
    'mcp: "mcp.example" resolves to blocked address "::ffff:10.0.0.1", refusing to connect',
  );
  await expect(assertRemoteMcpUrlAllowed(address, { resolve: resolvingTo() })).rejects.toThrow(
    'mcp: "mcp.example" resolved to zero addresses',
  );
  const checked = await assertRemoteMcpUrlAllowed(address, { resolve: resolvingTo("8.8.8.8") });
  expect([checked.href, checked.addresses]).toEqual([address, ["8.8.8.8"]]);
});

test("looks a host up with the system's resolver", async () => {
  const { addresses } = await assertRemoteMcpUrlAllowed("https://[2001:db8::1]:8443/");
  expect(addresses).toEqual(["2001:db8::1"]);
});

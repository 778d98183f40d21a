/*
 * Checks both ways the settings travel: resolved into addresses, and written into a page's
 * element. The tests pass their own settings objects, but importing the module already resolves
 * those of the running process, so a malformed variable there fails the whole file.
 */
import { expect, test } from "vitest";
import { resolveServiceAddresses, serviceAddressesTag } from "./service-addresses.ts";

test.each([
  { set: undefined, cloudApi: "https://api.tavri.example" },
  { set: "", cloudApi: "https://api.tavri.example" },
  { set: " http://127.0.0.1:4100/ ", cloudApi: "http://127.0.0.1:4100" },
])("an address comes from its setting or its default: $set", ({ set, cloudApi }) => {
  expect(resolveServiceAddresses({ TESSARY_CLOUD_API_URL: set }).cloudApi).toBe(cloudApi);
});

test("an empty setting turns off what may be off", () => {
  expect(resolveServiceAddresses({ TESSARY_TRACE_RELAY_URL: "" }).traceRelay).toBe("");
});

// The first value has no scheme and does not parse as a URL; the second parses, but its protocol
// is `file:`.
test.each(["api.tavri.example", "file:///etc/passwd"])("%s is refused as an address", (value) => {
  expect(() => resolveServiceAddresses({ TESSARY_JUDGE_URL: value })).toThrow(
    `TESSARY_JUDGE_URL must be an http or https address, got "${value}"`,
  );
});

// `HOME` is no service setting, so alone it yields no element. Ampersands are escaped before
// quotes, or the entities written for the quotes would be escaped again.
test("the page's element carries the changed settings alone, safe inside its attribute", () => {
  expect(serviceAddressesTag({ HOME: "/home/ada" })).toBe("");
  expect(
    serviceAddressesTag({ HOME: "/home/ada", TESSARY_WEBSITE_URL: 'http://a.example/"><b>&amp;' }),
  ).toBe(
    '<meta name="service-addresses" content="{&quot;TESSARY_WEBSITE_URL&quot;:&quot;http://a.example/\\&quot;><b>&amp;amp;&quot;}">',
  );
});

/*
 * Checks the texts that the settings derive from plain values: names for servers, allowances and
 * the details for a report. The functions run without a browser or a desktop.
 */
import { expect, test } from "vitest";
import { describeAppInfo } from "./app-info.ts";
import { describeAllowance } from "./describe-allowance.ts";
import { serverNameFor } from "./server-name.ts";

// "mcp.files.acme.com" loses "com", and the last label that isn't generic is "acme". "api.com"
// leaves only the generic "api", so the whole host becomes "api-com". "mailto:anna" parses but has
// an empty host, hence "server".
test.each([
  ["https://mcp.files.acme.com/mcp", "acme"],
  ["https://Notes.API.example./", "notes"],
  ["https://api.com", "api-com"],
  ["https://taken.example", "taken-3"],
  ["https://_my_tools_.example", "my-tools"],
  ["https://192.0.2.7:8443", "192-0-2-7"],
  ["https://[2001:db8::1]/", "2001-db8-1"],
  ["mailto:anna", "server"],
  ["acme.com/mcp", undefined],
])("the server at %s is named %s", (url, name) => {
  expect(serverNameFor(url, new Set(["taken", "taken-2"]))).toBe(name);
});

// The third row counts as used up although 0.4 credits remain, since 4,999.6 would read as 5,000.
test.each([
  [1200, 5000, "credits", "1,200 of 5,000 credits", false],
  [3.5, 10, "USD", "$3.50 of $10.00", false],
  [4999.6, 5000, "credits", "All 5,000 credits used", true],
  [12, 10, undefined, "All 10 used", true],
  [0, 0, "USD", "No plan allowance", true],
])("%d of %d %s reads %s", (used, total, unit, value, walletPays) => {
  expect(describeAllowance(used, total, unit)).toEqual({ value, walletPays });
});

test("an allowance without both numbers has no text", () => {
  expect([describeAllowance(1), describeAllowance(1, Infinity)]).toEqual([undefined, undefined]);
});

// "freebsd" stands for a platform without a display name, so it appears as it is.
test("the details for a report are four lines, also on an unknown system", () => {
  const text = describeAppInfo({
    name: "Tessary",
    version: "1.2.0",
    packaged: true,
    platform: "freebsd",
    osVersion: "14",
    arch: "x64",
    shellVersion: "1",
    chromiumVersion: "2",
    runtimeVersion: "3",
    harnessHome: "/data",
  });
  expect(text.split("\n")).toEqual([
    "Tessary 1.2.0 (packaged build)",
    "System: freebsd 14 — freebsd x64",
    "Runtime: Tessary shell 1, Chromium 2, Node.js 3",
    "Data folder: /data",
  ]);
});

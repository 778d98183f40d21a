/*
 * Exercises the record schemas at the edges of what they accept. Refusals go through `safeParse`,
 * so that a test can read the issues instead of catching an exception. Several tests compare the
 * messages too, which shows which rule refused the value.
 */
import { expect, test } from "vitest";
import {
  CanvasContextSchema,
  CitationTargetSchema,
  DiskRevisionSchema,
  developerEndpointSchema,
  TavriEndpointSettingsSchema,
} from "./records.ts";

const passage = { pageIndex: 0, rects: [] };

// Index 1 is the last of two citations; 2 equals the length, so `activeIndex < citations.length`
// fails.
test.each([
  { activeIndex: 1, ok: true },
  { activeIndex: 2, ok: false },
])("of two marked citations, number $activeIndex can be active: $ok", ({ activeIndex, ok }) => {
  const target = { ...passage, marks: { citations: [passage, passage], activeIndex } };
  const { success, error } = CitationTargetSchema.safeParse(target);
  expect(success).toBe(ok);
  if (!ok) expect(error?.issues[0]?.message).toBe("active citation must be in the collection");
});

test("marks without a citation are refused", () => {
  const target = { ...passage, marks: { citations: [], activeIndex: 0 } };
  expect(CitationTargetSchema.safeParse(target).success).toBe(false);
});

// Upper case, 63 digits, a trailing newline and a number each give exactly one issue; the number
// fails the type check, which has the same message.
test.each(["A".repeat(64), "a".repeat(63), `${"a".repeat(64)}\n`, 7])(
  "%j is no disk revision",
  (value) => {
    const messages = DiskRevisionSchema.safeParse(value).error?.issues.map((i) => i.message);
    expect(messages).toEqual(["a disk revision is a sha256 hex digest"]);
  },
);

// Spaces are trimmed, the host is lowercased, and 443 is dropped as the default port of https;
// 8080 is not http's default, so it stays.
test.each([
  ["  https://Api.Example:443/ ", "https://api.example"],
  ["http://localhost:8080", "http://localhost:8080"],
])("the server %j is kept as %s", (given, origin) => {
  expect(developerEndpointSchema.parse(given)).toBe(origin);
});

// These all parse as URLs, so the refusal comes from the origin rule, not from the URL check.
test.each([
  "ftp://api.example",
  "https://api.example/v1",
  "https://api.example?x",
  "https://api.example#x",
  "https://ada@api.example",
  "https://*.example",
])("%s is refused as a server", (given) => {
  expect(developerEndpointSchema.safeParse(given).error?.issues[0]?.message).toBe(
    "Use an HTTP or HTTPS server URL without a path, credentials, query, or fragment.",
  );
});

test("a server that is no URL at all is refused for that alone", () => {
  const messages = developerEndpointSchema.safeParse("api").error?.issues.map((i) => i.message);
  // `abort` on the URL check keeps the later refinement from adding its own message.
  expect(messages).toEqual(["Invalid URL"]);
});

test("endpoint settings refuse a third member", () => {
  const servers = { tavriApiBaseUrl: "http://a.example", authServerUrl: "http://a.example" };
  expect(TavriEndpointSettingsSchema.safeParse(servers).success).toBe(true);
  expect(TavriEndpointSettingsSchema.safeParse({ ...servers, x: 1 }).success).toBe(false);
});

test("an empty canvas has no tabs, and a page keeps its viewers", () => {
  const shared = { agentId: "a", visibility: { state: "visible" } };
  const tab = { id: "t", shows: { kind: "page", title: "Costs" } };
  expect(CanvasContextSchema.safeParse({ kind: "empty", ...shared, tabs: [] }).success).toBe(true);
  expect(CanvasContextSchema.safeParse({ kind: "empty", ...shared, tabs: [tab] }).success).toBe(
    false,
  );
  const page = {
    kind: "page",
    ...shared,
    tabs: [tab],
    activeTabId: "t",
    title: "Costs",
    viewers: [{ docPath: "a.pdf", kind: "pdf" }],
  };
  // Parsing drops undeclared members, so equality shows that `viewers` is declared for a page.
  expect(CanvasContextSchema.parse(page)).toEqual(page);
});

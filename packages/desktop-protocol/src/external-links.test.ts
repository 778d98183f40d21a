import { isExternalProtocolLinkTarget } from "@kyr/node-kit/external-addresses.ts";
import { expect, test } from "vitest";
import { isExternalFileLinkTarget } from "./external-links.ts";

test.each([
  ["//a.example/x", "program"],
  ["MAILTO:ada@a.example", "program"],
  ["slack://channel", "program"],
  ["ftp://a.example", "inside"],
  ["notes/a.md", "inside"],
  ["FILE:///a.pdf", "file"],
  ["/home/a.pdf", "file"],
  ["c:\\a.pdf", "file"],
])("%s leads to: %s", (target, where) => {
  expect(isExternalProtocolLinkTarget(target)).toBe(where === "program");
  expect(isExternalFileLinkTarget(target)).toBe(where === "file");
});

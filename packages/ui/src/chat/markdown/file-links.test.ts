/*
 * Checks whether file targets count as local on a given platform, and which icon their path
 * yields, malformed URLs included.
 */
import { expect, test } from "vitest";
import { fileLinkIconKind, isNonlocalExternalFileTarget } from "./file-links.ts";

test.each([
  ["/Users/me/Report.pdf", false, false],
  ["file://localhost/tmp/a.pdf", false, false],
  ["C:\\Docs\\a.pdf", true, false],
  ["FILE:///C%3A/Docs/a.pdf", true, false],
  ["file://server/share/a.pdf", true, true],
  ["file:///tmp/%E0.pdf", true, true],
  ["file://[", true, true],
])("%s is off the machine: %s on a Mac, %s on Windows", (target, onMac, onWindows) => {
  // The platform is passed in, so the result does not depend on the machine running the test. A
  // pathname that can't be decoded, such as %E0, counts as nonlocal on both.
  expect(isNonlocalExternalFileTarget(target, "Darwin")).toBe(onMac);
  expect(isNonlocalExternalFileTarget(target, "Win32")).toBe(onWindows);
});

test.each([
  ["file:///Users/me/My%20Notes.md?x=a.pdf", "markdown"],
  ["/Users/me/My%20Notes.md#page=1&lines=2-3", "markdown"],
  ["photo.JPG", "image"],
  ["letter.docx", "word"],
  ["a.pdf", "pdf"],
  ["data.csv", "text"],
  ["archive.zip", "generic"],
  [".profile", "generic"],
  ["file://[/a.pdf", "generic"],
])("%s has the icon %s", (target, kind) => {
  // Queries and cited places must not reach the extension check.
  expect(fileLinkIconKind(target)).toBe(kind);
});

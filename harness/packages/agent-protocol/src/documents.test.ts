import { expect, test } from "vitest";
import {
  classifyDocument,
  expectsZipPackage,
  extensionOf,
  isZipPackage,
  resolveViewerKind,
} from "./documents.ts";

test.each([
  ["a/b.DOCX", "docx", "inkwright", "inkwright"],
  ["c:\\notes.md", "md", "inkwright", "markdown"],
  ["notes.txt", "txt", "inkwright", "text"],
  ["scan.png", "png", "inkwright", "inkwright"],
  ["report.PDF", "pdf", "pdf", "pdf"],
  ["main.rs", "rs", "unrecognized", "text"],
  ["archive.zip", "zip", "unrecognized", "none"],
  ["a.b/.env", "", "unrecognized", "none"],
  ["a.constructor", "constructor", "unrecognized", "none"],
  ["notes.", "", "unrecognized", "none"],
])("%s has the extension %j, is %s and opens as %s", (path, extension, kind, viewer) => {
  expect(extensionOf(path)).toBe(extension);
  expect(classifyDocument(path)).toBe(kind);
  expect(resolveViewerKind(path, classifyDocument(path))).toBe(viewer);
});

test("packages are known by name and by their first bytes", () => {
  expect(["a.odt", "a.docx", "a.rtf", "a.zip"].map(expectsZipPackage)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(isZipPackage(new Uint8Array([80, 75, 3, 4, 20]))).toBe(true);
  expect(isZipPackage(new Uint8Array([80, 75, 3]))).toBe(false);
});

/*
 * Checks the answers that the extension table gives about a file name, and the separate test of a
 * file's leading bytes. Kind, viewer, reading, icon and storage vary independently, so each row
 * states several of them.
 */
import { expect, test } from "vitest";
import {
  classifyDocument,
  expectsZipPackage,
  extensionOf,
  fileIconOf,
  isDocumentPath,
  isZipPackage,
  readingOf,
  resolveViewerKind,
} from "./documents.ts";

// `main.rs` opens as text although its kind is unrecognized. A leading dot starts no extension, so
// `.env` misses the table's `env` entry. `constructor` must not find an inherited property.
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

// Being stored doesn't imply being readable: `table.xlsx` is stored without a reader, while
// `letter.odt` is readable but not stored. In `x.pdf/y` the dot belongs to the folder.
test.each([
  ["a.PDF", "pdf", "pdf", true],
  ["a.b/plan.docx", "word", "word", true],
  ["letter.odt", "word", "word", false],
  ["notes.md", "text", "markdown", false],
  ["data.csv", "text", "text", false],
  ["scan.jpeg", "image", "image", true],
  ["table.xlsx", "unsupported", "generic", true],
  ["old.doc", "unsupported", "generic", false],
  ["archive.zip", "none", "generic", false],
  ["x.pdf/y", "none", "generic", false],
  ["pdf", "none", "generic", false],
])(
  "%s is read as %s, has the %s icon, and the store holds it: %s",
  (path, reading, icon, stored) => {
    expect(readingOf(path)).toBe(reading);
    expect(fileIconOf(path)).toBe(icon);
    expect(isDocumentPath(path)).toBe(stored);
  },
);

test("packages are known by name and by their first bytes", () => {
  expect(["a.odt", "a.docx", "a.rtf", "a.zip"].map(expectsZipPackage)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(isZipPackage(new Uint8Array([80, 75, 3, 4, 20]))).toBe(true);
  // The missing fourth byte reads as undefined and fails the comparison.
  expect(isZipPackage(new Uint8Array([80, 75, 3]))).toBe(false);
});

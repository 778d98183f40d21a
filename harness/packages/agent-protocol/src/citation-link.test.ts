import { expect, test } from "vitest";
import {
  isWorkspaceCitationHref,
  pageLinkTurnsToPage,
  parseDocumentLink,
  parseLineRange,
  parseWorkspaceCitation,
} from "./citation-link.ts";

const target = (documentId: string, page: number, more: object = {}) => ({
  document: { documentId },
  page,
  pageIndex: page - 1,
  rects: [],
  ...more,
});

// Without a usable page, the block is dropped too. `lines=5-2` runs backwards and counts as
// absent, so the block beside it survives, while a valid `1-2` makes the pair ambiguous and drops
// both. Page 1000000 has seven significant digits, one more than the pattern takes.
test.each([
  ["report.pdf", target("report.pdf", 1)],
  ["a.docx#page=3&block=9f3a", target("a.docx", 3, { block: "9f3a" })],
  ["a.txt#page=3&lines=2-4", target("a.txt", 3, { lines: { start: 2, end: 4 } })],
  ["a.pdf#page=3&block=9f3a&lines=1-2", target("a.pdf", 3)],
  ["a.pdf#page=3&block=9f3a&lines=5-2", target("a.pdf", 3, { block: "9f3a" })],
  ["a.pdf#block=9f3a", target("a.pdf", 1)],
  ["a.pdf#page=0007", target("a.pdf", 7)],
  ["a.pdf#page=0", target("a.pdf", 1)],
  ["a.pdf#page=1000000", target("a.pdf", 1)],
  ["notes%20draft.md#page=1", target("notes draft.md", 1)],
  ["100%.pdf#page=2", target("100%.pdf", 2)],
])("reads %s", (href, expected) => {
  expect(parseWorkspaceCitation(href)).toEqual(expected);
});

test.each(["", "https://example.test/a", "mailto:a@example.test", "/a.pdf", "//host/a", "#page=2"])(
  "%j is no workspace link",
  (href) => {
    expect(isWorkspaceCitationHref(href)).toBe(false);
    expect(() => parseWorkspaceCitation(href)).toThrow("not a workspace-relative link");
  },
);

// In `-2` the empty start converts to 0, which is below 1. Hexadecimal is refused before `Number`
// could accept it.
test.each([
  ["2-2", { start: 2, end: 2 }],
  ["5-3", undefined],
  ["0-2", undefined],
  ["-2", undefined],
  ["3", undefined],
  ["1.5-2", undefined],
  ["0x1-0x2", undefined],
  [null, undefined],
])("the lines %j are %j", (raw, lines) => {
  expect(parseLineRange(raw)).toEqual(lines);
});

const listed = (...items: unknown[]) => `document://${encodeURIComponent(JSON.stringify(items))}`;
const document = { documentId: "a.pdf" };
const rect = { left: 1, top: 2, width: 3, height: 4 };

// `pageIndex: 2` becomes page 3, but a given `page` wins over `pageIndex: 9`. Malformed `rects`
// and `lines` are dropped without failing their entry, and a listed `block` isn't carried over.
test.each([
  ["document://report.pdf", [target("report.pdf", 1)]],
  ["document://my%20a.pdf#page=4&lines=1-2", [target("my a.pdf", 4)]],
  ["document://a.pdf#page=x", [target("a.pdf", 1)]],
  ["document://[]", []],
  [
    listed(
      { document, pageIndex: 2, block: "x" },
      { document, page: 2, pageIndex: 9, rects: [rect] },
    ),
    [target("a.pdf", 3), target("a.pdf", 2, { rects: [rect] })],
  ],
  [listed({ document, page: 1, rects: "?", lines: { start: "1" } }), [target("a.pdf", 1)]],
])("reads %s", (href, expected) => {
  expect(parseDocumentLink(href)).toEqual(expected);
});

// A payload starting with `[` or `{` is parsed as JSON, so `{}` fails as a non-array instead of
// naming a document. A null `page` counts as missing.
test.each([
  ["https://a.pdf", "not a document:// link"],
  ["document://#page=2", "link names no document"],
  ["document://a.pdf#page=0", "page must be a positive 1-based integer"],
  ["document://[", "malformed JSON payload"],
  ["document://{}", "payload is not a JSON array"],
  [listed({ page: 1 }), "item missing document.documentId"],
  [listed(null), "item missing document.documentId"],
  [listed({ document, page: null }), 'item has neither "page" nor "pageIndex"'],
])("refuses %s", (href, message) => {
  expect(() => parseDocumentLink(href)).toThrow(`parseDocumentLink: ${message}`);
});

// The name is decoded before its extension is read, so `a%2Epdf` counts as a PDF.
test("only a page of a PDF can be turned to", () => {
  expect(
    ["a.pdf#page=2", "a%2Epdf#page=2", "a.pdf", "a.docx#page=2"].map(pageLinkTurnsToPage),
  ).toEqual([true, true, false, false]);
});

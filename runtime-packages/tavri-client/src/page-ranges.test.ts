/*
 * Checks the page arithmetic on its own, without a service: which ranges stay after a deletion,
 * which redaction ranges are refused, and when an error reveals a page count.
 */
import { expect, test } from "vitest";
import { APIError, ValidationError } from "./errors.ts";
import {
  keepRangesInDocument,
  keepRangesWithoutPageCount,
  type PageRange,
  pageCountFromOutOfRangeRejection,
  redactionSearchRange,
} from "./page-ranges.ts";

const written = (ranges: PageRange[]) =>
  ranges.map(({ start, end }) => `${start}:${end}`).join(" ");

// For [5, 2, 2] the duplicate drops out, the gaps before 2 and 5 give 0:1 and 3:4, and the rest is
// 6:-1.
test.each([
  [[0], "1:-1"],
  [[5, 2, 2], "0:1 3:4 6:-1"],
  [[-1], "0:-2"],
  [[-3], "0:-4 -2:-1"],
  [[-3, -1], "0:-4 -2:-2"],
  [[1, -3], "0:0 2:-4 -2:-1"],
  [[0, 1, 2], "3:-1"],
])("deleting %j from a document of unknown length keeps %s", (indices, kept) => {
  expect(written(keepRangesWithoutPageCount(indices))).toBe(kept);
});

// With a known count, -1 of 4 pages resolves to 3. Deleting the only page leaves no range.
test.each([
  [[0, -1], 4, "1:2"],
  [[1, 1], 3, "0:0 2:2"],
  [[0], 1, ""],
])("deleting %j from %i pages keeps '%s'", (indices, count, kept) => {
  expect(written(keepRangesInDocument(indices, count))).toBe(kept);
});

test.each([
  [{ start: -1 }, "needs a pages.start of 0 or greater"],
  [{ end: -2 }, "Negative end indices other than -1"],
  [{ start: 3, end: 1 }, "pages.end 1 is before pages.start 3"],
])("a redaction refuses the range %j", (pages, message) => {
  expect(() => redactionSearchRange(pages)).toThrow(message);
});

const rejection = (count: number) => ({
  detail: `7 is out of range in document with ${count} pages`,
});

// JSON can't hold `1n`, so such details count as no text. An `APIError` is ignored even with the
// right words.
test.each([
  [new ValidationError("", rejection(5)), 5],
  [new ValidationError("", Buffer.from(JSON.stringify(rejection(5)))), 5],
  [new ValidationError("", rejection(0)), undefined],
  [new ValidationError("", { asset: 1n }), undefined],
  [new ValidationError(""), undefined],
  [new APIError("", 500, rejection(5)), undefined],
])("only the service's rejection of a page names a page count (%#)", (error, count) => {
  expect(pageCountFromOutOfRangeRejection(error)).toBe(count);
});

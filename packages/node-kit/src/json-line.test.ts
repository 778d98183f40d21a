import { expect, test, vi } from "vitest";
import { jsonLine } from "./json-line.ts";
import { MAX_LINE_LENGTH } from "./line-splitter.ts";

test("byte arrays are written as lists of numbers, wherever they stand", () => {
  const slowConversion = vi.spyOn(Buffer.prototype, "toJSON");
  const every = Uint8Array.from({ length: 256 }, (_, byte) => byte);
  const message = { id: "7", result: { bytes: every, list: [Buffer.from([9, 10, 100]), "é\n"] } };
  const line = jsonLine({ ...message, none: new Uint8Array(), absent: undefined });
  expect(line.endsWith("}\n")).toBe(true);
  expect(line.indexOf("\n")).toBe(line.length - 1);
  expect(JSON.parse(line)).toEqual({
    id: "7",
    result: { bytes: [...every], list: [[9, 10, 100], "é\n"] },
    none: [],
  });
  expect(slowConversion).not.toHaveBeenCalled();
});

test("a line that its reader would cut off is refused", () => {
  const text = "x".repeat(MAX_LINE_LENGTH - 2);
  expect(() => jsonLine([text])).toThrow("too large");
});

import { expect, test } from "vitest";
import {
  createTextLiveOps,
  decodeForDisplay,
  decodeSource,
  encodeSource,
  NotUtf8Error,
} from "./source-encoding.ts";

const utf8 = (text: string) => new TextEncoder().encode(text);

test.each([
  ["", "", false, "\n", false, ""],
  ["\uFEFF", "", true, "\n", false, "\uFEFF"],
  ["a\r", "a\n", false, "\r", false, "a\r"],
  ["\uFEFFä😀\r\nb\r\n", "ä😀\nb\n", true, "\r\n", false, "\uFEFFä😀\r\nb\r\n"],
  ["a\r\nb\nc\r\n", "a\nb\nc\n", false, "\r\n", true, "a\r\nb\r\nc\r\n"],
  ["a\nb\r\n", "a\nb\n", false, "\n", true, "a\nb\n"],
  ["a\r\r\n", "a\n\n", false, "\r\n", true, "a\r\n\r\n"],
  ["\uFEFF\uFEFFa", "a", true, "\n", false, "\uFEFFa"],
])("the file %j is edited as %j", (file, text, bom, newline, mixed, saved) => {
  const decoded = decodeSource(utf8(file));
  expect(decoded).toEqual({ text, encoding: { bom, newline, mixed } });
  expect(encodeSource(decoded.text, decoded.encoding)).toEqual(utf8(saved));
});

test.each([
  ["Latin-1 after a mark", [0xef, 0xbb, 0xbf, 0x61, 0xe9, 0x0d, 0x0a], "a\uFFFD\n"],
  ["a truncated sequence", [0x61, 0xe2, 0x82], "a\uFFFD"],
  ["an overlong slash", [0xc0, 0xaf], "\uFFFD\uFFFD"],
  ["UTF-16", [0xff, 0xfe, 0xe4, 0, 0x0d, 0, 0x0a, 0, 0x62, 0], "ä\nb"],
  ["big-endian UTF-16", [0xfe, 0xff, 0, 0xe4, 0, 0x0d, 0, 0x0a, 0, 0x62], "ä\nb"],
])("%s is refused for editing, but can be shown", (_, bytes, shown) => {
  expect(() => decodeSource(Uint8Array.from(bytes))).toThrow(NotUtf8Error);
  expect(decodeForDisplay(Uint8Array.from(bytes))).toBe(shown);
});

test("a document exports the file's own bytes until it is edited", async () => {
  let edits = 0;
  const live = createTextLiveOps({
    readOriginal: async () => utf8("a\r\nb\n"),
    encoding: () => ({ bom: false, newline: "\r\n", mixed: true }),
    currentText: () => "a\nb\nc",
    changeCount: () => edits,
  });
  expect(await live.readBytes()).toEqual({ bytes: utf8("a\r\nb\n"), version: 0 });
  edits = 1;
  expect(await live.readBytes()).toEqual({ bytes: utf8("a\r\nb\r\nc"), version: 1 });
  edits = 2;
  live.markSaved(1);
  expect(live.isDirty()).toBe(true);
  expect(() => live.markSaved(2)).toThrow(/^text document: /);
});

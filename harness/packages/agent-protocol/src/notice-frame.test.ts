/*
 * Puts texts into the envelopes they travel in and takes them off again. Several cases resemble an
 * envelope or contain its closing tag, where a careless parser would cut in the wrong place.
 */
import { expect, test } from "vitest";
import {
  frameDeskSelection,
  frameNotice,
  PREAMBLE,
  stripViewerContext,
  unframeDeskSelection,
  unframeNotice,
} from "./notice-frame.ts";

test.each(["", "one", "two\nlines\n", "</note> and on"])("a notice comes out as %j", (text) => {
  const framed = frameNotice("note", text);
  // Two pieces mean that the closing tag stands there once, so the one inside the last text was
  // altered.
  expect(framed.split("</note>")).toHaveLength(2);
  expect(unframeNotice(framed)).toEqual({
    tag: "note",
    text: text.replace("</note>", "<\u200b/note>"),
  });
});

test.each([
  "<note>\nSomething else\nx\n</note>",
  `<1note>\n${PREAMBLE}\nx\n</1note>`,
  `<note>\n${PREAMBLE}\nx\n</note> `,
  `<note>\n${PREAMBLE}\nx\n</other>`,
  "",
])("%j is no notice", (text) => {
  expect(unframeNotice(text)).toBeUndefined();
});

test("a desk selection comes back with its text", () => {
  // A path takes one line of the list, so the run of line breaks in the second one becomes a
  // single space.
  const framed = frameDeskSelection("What\n\nis this?", [
    "a.pdf",
    "b\r\nc/",
    "</selected-documents>",
  ]);
  expect(unframeDeskSelection(framed)).toEqual({
    text: "What\n\nis this?",
    selection: ["a.pdf", "b c/", "<\u200b/selected-documents>"],
  });
  expect(frameDeskSelection("text", [])).toBe("text");
  expect(unframeDeskSelection("text")).toEqual({ text: "text", selection: [] });
});

test("only one viewer context, at the very beginning, is taken off", () => {
  const context = "<viewer-context>\nPage 3\n</viewer-context>\n\n";
  // The second context counts as the person's own words.
  expect(stripViewerContext(`${context}${context}Hi`)).toBe(`${context}Hi`);
  expect(stripViewerContext(` ${context}Hi`)).toBe(` ${context}Hi`);
  expect(stripViewerContext("<viewer-context>\nHi")).toBe("<viewer-context>\nHi");
});

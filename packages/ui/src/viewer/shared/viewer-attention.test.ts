import { expect, test } from "vitest";
import {
  sampleInkwrightAttention,
  samplePdfAttention,
  sampleSourceAttention,
} from "./viewer-attention.ts";

function pdfViewer(text: string, annotation: object, interactionMode: string | null) {
  return {
    getTextSelection: () => ({ getText: async () => text, startPageIndex: 1, endPageIndex: 2 }),
    getSelectedAnnotations: () => ({ toArray: () => [annotation] }),
    viewState: { interactionMode },
  };
}

/**
 * An own `constructor` property shadows the inherited one, so a plain object can carry the
 * `readableName` that the sampler looks up.
 */
const constructedAs = { constructor: { readableName: "Highlight" } };

test("a PDF sample has the selection within its budget, the annotation and the tool", async () => {
  const annotation = { ...constructedAs, pageIndex: 4, text: { value: "Check this" } };
  // The text is one character over the budget: of 601 characters 600 remain, and `truncated` turns
  // true.
  expect(await samplePdfAttention(pdfViewer("a".repeat(601), annotation, "INK"))).toEqual({
    selection: { text: "a".repeat(600), truncated: true, startPageIndex: 1, endPageIndex: 2 },
    annotation: {
      kind: "highlight",
      pageIndex: 4,
      contents: { text: "Check this", truncated: false },
    },
    tool: "drawing",
  });
});

// The first annotation has a name but no page index; the second has a page index, but its
// constructor is `Object`, which has no `readableName`. The empty text and the unlisted mode "PAN"
// add nothing either, so the sample is empty.
test.each([constructedAs, { pageIndex: 0 }])("incomplete parts are left out", async (partial) => {
  expect(await samplePdfAttention(pdfViewer("", partial, "PAN"))).toEqual({});
});

test("the Word editor names its mode unless it is plain editing", () => {
  expect(sampleInkwrightAttention({ getSelectionContent: () => null }, "edit")).toEqual({});
  expect(sampleInkwrightAttention({ getSelectionContent: () => "Term" }, "review")).toEqual({
    selection: { text: "Term", truncated: false },
    tool: "editing with tracked changes on",
  });
});

test("the rendered view hides the source's selection and cursor", () => {
  const editor = { selectedText: () => "Term", cursor: () => ({ line: 2, column: 5 }) };
  expect(Object.keys(sampleSourceAttention(editor, false))).toEqual(["selection", "cursor"]);
  expect(Object.keys(sampleSourceAttention(editor, true))).toEqual(["tool"]);
});

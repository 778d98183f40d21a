/*
 * Checks the bookkeeping that decides whether a viewer has unsaved edits. The watermark reads a
 * running change count through a callback, `issue` records the count that an export covers, and
 * `markSaved` accepts only counts within what was issued.
 */
import { expect, test } from "vitest";
import { createSaveWatermark } from "./viewer-handle.ts";

test("nothing counts as saved before an export", () => {
  const watermark = createSaveWatermark("PdfViewer", () => 1);
  expect(() => watermark.markSaved(0)).toThrow(/^PdfViewer: .* before any readBytes\(\)/);
  expect(watermark.isDirty()).toBe(true);
});

// The values lie above the newest issued version, below zero and between whole numbers.
test.each([4, -1, 2.5])("version %d was never handed out", (version) => {
  const watermark = createSaveWatermark("PdfViewer", () => 3);
  watermark.issue(3);
  // A lower number issued later does not lower the limit: the error still names 3.
  watermark.issue(1);
  expect(() => watermark.markSaved(version)).toThrow("the newest readBytes() returned, 3.");
  expect(watermark.isDirty()).toBe(true);
});

test("edits count as unsaved, and from a version on only those after it", () => {
  let changes = 0;
  const watermark = createSaveWatermark("Test", () => changes);
  watermark.noteUnsaved();
  // With the count still at 0, the noted edit shows only in the call without a version.
  expect([watermark.isDirty(), watermark.isDirty(0)]).toEqual([true, false]);
  changes = 2;
  expect([0, 1, 2].map((since) => watermark.isDirty(since))).toEqual([true, true, false]);
});

test("edits after the saved export keep the document dirty", () => {
  let changes = 5;
  const watermark = createSaveWatermark("PdfViewer", () => changes);
  const first = watermark.issue(changes);
  changes = 7;
  watermark.markSaved(first);
  expect(watermark.isDirty()).toBe(true);
  watermark.markSaved(watermark.issue(changes));
  expect(watermark.isDirty()).toBe(false);
  // Marking the older export moves the saved point back from 7 to 5, so the document is dirty
  // again.
  watermark.markSaved(first);
  expect(watermark.isDirty()).toBe(true);
});
